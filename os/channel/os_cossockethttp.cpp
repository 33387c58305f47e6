// The HTTP client. It loads libcurl when needed instead of linking it, because libcurl may not be
// installed on the users' computers.

#include "os/channel/os_cossockethttp.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <functional>
#include <memory>
#include <string>
#include <strings.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/os_object.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_cossync.h"

namespace {

constexpr size_t s_largestReply = 2 * 1024 * 1024;
constexpr unsigned s_leastMilliseconds = 5000;

// The constants of libcurl's interface that are used here.
enum CurlOption : int {
    CURL_TIMEOUT = 13,
    CURL_NOPROGRESS = 43,
    CURL_FOLLOWLOCATION = 52,
    CURL_POSTFIELDSIZE = 60,
    CURL_NOSIGNAL = 99,
    CURL_WRITEDATA = 10001,
    CURL_URL = 10002,
    CURL_POSTFIELDS = 10015,
    CURL_HTTPHEADER = 10023,
    CURL_CUSTOMREQUEST = 10036,
    CURL_XFERINFODATA = 10057,
    CURL_NOPROXY = 10177,
    CURL_WRITEFUNCTION = 20011,
    CURL_XFERINFOFUNCTION = 20219,
};
constexpr long s_curlGlobalAll = 3;
constexpr int s_responseCode = 0x200002;

struct CurlFunctions {
    int (*global_init)(long);
    void* (*easy_init)();
    const char* (*easy_strerror)(int);
    int (*easy_setopt)(void*, int, ...);
    int (*easy_perform)(void*);
    int (*easy_getinfo)(void*, int, ...);
    void (*easy_cleanup)(void*);
    void* (*slist_append)(void*, const char*);
    void (*slist_free_all)(void*);
};

bool FindCurlFunctions(void* a_library, CurlFunctions* a_functions)
{
    const auto find = [&](auto& a_function, const char* a_name) {
        a_function = reinterpret_cast<std::decay_t<decltype(a_function)>>(dlsym(a_library, a_name));
        return a_function != nullptr;
    };
    return find(a_functions->global_init, "curl_global_init") &&
           find(a_functions->easy_init, "curl_easy_init") &&
           find(a_functions->easy_strerror, "curl_easy_strerror") &&
           find(a_functions->easy_setopt, "curl_easy_setopt") &&
           find(a_functions->easy_perform, "curl_easy_perform") &&
           find(a_functions->easy_getinfo, "curl_easy_getinfo") &&
           find(a_functions->easy_cleanup, "curl_easy_cleanup") &&
           find(a_functions->slist_append, "curl_slist_append") &&
           find(a_functions->slist_free_all, "curl_slist_free_all");
}

// Loads the configured library. If none is configured, loads the first of `names` that can be
// loaded. If a name contains no path, the system searches for the library.
void* LoadCurlLibrary(std::string* a_libraryName)
{
    static constexpr const char* names[] = {
        "/usr/lib/i386-linux-gnu/libcurl.so",
        "/usr/lib/libcurl.so",
        "/usr/lib/libcurl.so.7",
        "/usr/lib/libcurl.so.6",
        "/usr/lib/libcurl.so.5",
        "/usr/lib/libcurl.so.4",
        "/usr/lib/libcurl.so.3",
        "libcurl.so.4",
    };
    *a_libraryName = COsCfg::GetText(OS_CFGTAG_FORCE_LIBCURL);
    if (!a_libraryName->empty()) {
        return dlopen(a_libraryName->c_str(), RTLD_LAZY);
    }
    void* library = nullptr;
    for (const char* name : names) {
        *a_libraryName = name;
        library = dlopen(name, RTLD_LAZY);
        if (library != nullptr) {
            break;
        }
    }
    return library;
}

// Returns null if libcurl can't be loaded. The next request tries again. Once libcurl is in use, it
// stays loaded, because other threads and its own exit handlers may still use it.
const CurlFunctions* LoadCurl()
{
    static OsMutex s_lock; // also makes other threads wait until libcurl is loaded
    static CurlFunctions s_curl;
    static bool s_isLoaded OS_GUARDED_BY(s_lock) = false;
    const OsGuard guard(s_lock);
    if (s_isLoaded) {
        return &s_curl;
    }
    std::string name;
    void* library = LoadCurlLibrary(&name);
    if (library == nullptr) {
        OS_LOG_ERROR("libcurl is not installed...<%s>", name.c_str());
        return nullptr;
    }
    if (!FindCurlFunctions(library, &s_curl)) {
        OS_LOG_ERROR("libcurl can't load all functions...<%s>", name.c_str());
        dlclose(library);
        return nullptr;
    }
    if (const int error = s_curl.global_init(s_curlGlobalAll); error != 0) {
        OS_LOG_ERROR("m_pfncurlglobalinit failed...<%s>", s_curl.easy_strerror(error));
        return nullptr;
    }
    s_isLoaded = true;
    return &s_curl;
}

// libcurl calls this function, so it must not throw.
size_t AppendToReply(const char* a_data, size_t a_itemSize, size_t a_itemCount, void* a_reply)
try {
    std::string& reply = *static_cast<std::string*>(a_reply);
    const size_t length = a_itemSize * a_itemCount;
    if (length > s_largestReply - reply.size()) {
        OS_LOG_ERROR("the reply is larger than %zu bytes...", s_largestReply);
        return 0;
    }
    reply.append(a_data, length);
    return length;
}
OS_CATCH(0)

struct Method {
    const char* name;
    const char* header;
};

Method GetHttpMethod(const char* a_name)
{
    static constexpr Method methods[] = {
        {"DELETE", "Accept: text / html, */*; q=0.01"},
        {"POST", "Content-Type: application/json"},
    };
    const auto isNamed = [&](const Method& a_method) {
        return a_name != nullptr && strcasecmp(a_method.name, a_name) == 0;
    };
    const auto found = std::ranges::find_if(methods, isNamed);
    return found == std::end(methods) ? Method{"GET", nullptr} : *found;
}

EOSSTS CopyReplyToCaller(const std::string& a_reply, const OsHttpRequest& a_request)
{
    OsBuffer<char> block;
    if (!block.Alloc(a_reply.size() + 1, OS_SOURCE, __LINE__)) {
        OS_LOG_ERROR("OsMemAlloc failed...<%s>", a_request.url);
        return OS_STS_FAILED;
    }
    std::memcpy(block.Get(), a_reply.data(), a_reply.size());
    *a_request.replySize = static_cast<unsigned>(a_reply.size());
    *a_request.reply = block.Release();
    return OS_STS_SUCCESS;
}

// libcurl calls this regularly during a transfer. If the result isn't 0, libcurl cancels the
// transfer.
int IsTransferCancelled(void* a_isCancelled, int64_t, int64_t, int64_t, int64_t)
{
    return (*static_cast<std::function<bool()>*>(a_isCancelled))();
}

} // namespace

EOSSTS COsSocketHttp::SendRequest(const OsHttpRequest& a_request)
{
    if (a_request.reply != nullptr) {
        *a_request.reply = nullptr;
    }
    if (a_request.replySize != nullptr) {
        *a_request.replySize = 0;
    }
    {
        const OsGuard guard(m_lock);
        if (m_isClosing) {
            return OS_STS_CANCELLED;
        }
        ++m_runningRequests;
    }
    const unsigned cancels = m_cancelCount;
    std::function<bool()> isOver = [&] { return m_isClosing || m_cancelCount != cancels; };
    EOSSTS status = SendRequestWithCurl(a_request, &isOver);
    if (status != OS_STS_SUCCESS && isOver()) {
        status = m_isClosing ? OS_STS_CANCELLED : OS_STS_DISCONNECTED;
    }
    const OsGuard guard(m_lock);
    --m_runningRequests;
    m_requestEnded.NotifyAll();
    return status;
}

COsSocketHttp::~COsSocketHttp()
{
    const OsGuard guard(m_lock);
    m_isClosing = true;
    while (m_runningRequests != 0) {
        m_requestEnded.Wait(m_lock);
    }
}

EOSSTS COsSocketHttp::SendRequestWithCurl(const OsHttpRequest& a_request,
                                          std::function<bool()>* a_isCancelled)
{
    const CurlFunctions* curl = LoadCurl();
    if (curl == nullptr) {
        return OS_STS_FAILED;
    }
    const std::unique_ptr<void, void (*)(void*)> handle(curl->easy_init(), curl->easy_cleanup);
    if (handle == nullptr) {
        OS_LOG_ERROR("curl_easy_init failed...");
        return OS_STS_FAILED;
    }
    const auto set = [&](CurlOption a_option, auto a_value) {
        curl->easy_setopt(handle.get(), a_option, a_value);
    };
    const Method method = GetHttpMethod(a_request.method);
    const std::unique_ptr<void, void (*)(void*)> headers(
        method.header == nullptr ? nullptr : curl->slist_append(nullptr, method.header),
        curl->slist_free_all);
    std::string reply;

    set(CURL_NOSIGNAL, 1L);
    set(CURL_TIMEOUT,
        static_cast<long>(std::max(a_request.milliseconds, s_leastMilliseconds) / 1000));
    set(CURL_URL, a_request.url);
    set(CURL_FOLLOWLOCATION, 1L);
    // Scanners are in the local network, so never send a request, which may contain a PIN, to the
    // proxy for web pages.
    set(CURL_NOPROXY, "*");
    set(CURL_XFERINFOFUNCTION, IsTransferCancelled);
    set(CURL_XFERINFODATA, a_isCancelled);
    set(CURL_NOPROGRESS, 0L);
    set(CURL_WRITEFUNCTION, AppendToReply);
    set(CURL_WRITEDATA, &reply);
    if (a_request.body != nullptr && a_request.bodySize > 0) {
        OS_LOG_DEBUG("sending data...");
        set(CURL_POSTFIELDSIZE, static_cast<long>(a_request.bodySize));
        set(CURL_POSTFIELDS, a_request.body);
    } else if (std::string_view(method.name) == "POST") {
        set(CURL_POSTFIELDS, ""); // sends the length 0, which a POST requires
    }
    set(CURL_CUSTOMREQUEST, method.name);
    set(CURL_HTTPHEADER, headers.get());

    const int error = curl->easy_perform(handle.get());
    if (a_request.httpStatus != nullptr) {
        long code = 0;
        curl->easy_getinfo(handle.get(), s_responseCode, &code);
        *a_request.httpStatus = static_cast<int>(code);
    }
    if (error != 0) {
        OS_LOG((*a_isCancelled)() ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR,
               "curl_easy_perform failed...<%s>", curl->easy_strerror(error));
        return OS_STS_FAILED;
    }
    const bool isWanted = a_request.reply != nullptr && a_request.replySize != nullptr;
    return isWanted ? CopyReplyToCaller(reply, a_request) : OS_STS_SUCCESS;
}
