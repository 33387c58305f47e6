// Creates and destroys the web API client, and sends its requests.

#include "os/network/os_cosusbhttpimpl.h"

#include <algorithm>

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_tidy.h"
#include "os/network/os_pcid.h"

static constexpr unsigned s_defaultButtonCount = 9;

std::string OsHidePin(std::string a_text)
{
    constexpr std::string_view name = "\"SecurityPin\"";
    for (size_t at = 0; (at = a_text.find(name, at)) != a_text.npos;) {
        at = std::min(a_text.find(':', at + name.size()), a_text.size() - 1) + 1;
        size_t end = at;
        bool isQuoted = false;
        for (; end < a_text.size() && (isQuoted || (a_text[end] != ',' && a_text[end] != '}'));
             ++end) {
            if (a_text[end] == '"') {
                isQuoted = !isQuoted;
            } else if (a_text[end] == '\\') {
                ++end;
            }
        }
        a_text.replace(at, std::min(end, a_text.size()) - at, "\"***\"");
    }
    return a_text;
}

// Returns the path of a file in the test folder, and creates the folder if necessary.
static std::string TestFile(const std::string& a_folder, const char* a_name)
{
    OsCreateFolderIfMissing(a_folder);
    return a_folder + "/" + a_name;
}

std::string COsUsbHttpImpl::ReadComputerId(const std::string& a_testFolder)
{
    const std::string id =
        a_testFolder.empty() ? OsComputerId() : OsComputerId(TestFile(a_testFolder, "pcid.txt"));
    OS_LOG_DEBUG("pcid is: <%s>", id.c_str());
    return id;
}

COsUsbHttpImpl::COsUsbHttpImpl(unsigned a_maxButtons, const std::string& a_testFolder,
                               Trace a_trace)
    : m_maxButtons(a_maxButtons == ~0U ? s_defaultButtonCount : a_maxButtons),
      m_testFolder(a_testFolder),
      m_hadTestFolder(!a_testFolder.empty() && OsPathExists(a_testFolder)), m_trace(a_trace),
      m_computerId(ReadComputerId(a_testFolder))
{
    OS_LOG_DEBUG("event>>> maxbuttons=%u", m_maxButtons);
}

COsUsbHttpImpl::~COsUsbHttpImpl() { MonitorStop(true); }

std::string COsUsbHttpImpl::GetModelFileInFilterFolder(const char* a_extension)
{
    return OsScannerServiceFilePath("filters", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                                                   std::string(a_extension));
}

std::string COsUsbHttpImpl::GetModelFilePath(const char* a_folder, const char* a_extension) const
{
    return m_testFolder.empty()
               ? OsScannerServiceFilePath(a_folder,
                                          COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                                              std::string(a_extension))
               : TestFile(m_testFolder, ("test" + std::string(a_extension)).c_str());
}

std::string COsUsbHttpImpl::GetBaseUrl()
{
    const OsGuard guard(m_lock);
    return m_baseUrl;
}

std::string COsUsbHttpImpl::GetLoggedInUserName()
{
    const OsGuard guard(m_lock);
    return m_userName;
}

void COsUsbHttpImpl::PassToTraceCallback(const char* a_title,
                                         const std::vector<std::string>& a_texts) const
{
    if (m_trace == nullptr) {
        return;
    }
    const auto tell = [&](std::string a_text) { std::ignore = m_trace(a_text.data()); };
    tell(std::string("\n>>> ") + a_title + " BEGIN");
    for (const std::string& text : a_texts) {
        if (!text.empty()) {
            tell(text);
        }
    }
    tell(std::string(">>> ") + a_title + " END");
}

OsWebReply COsUsbHttpImpl::SendRequest(const char* a_method, const std::string& a_urlPath,
                                       const std::string& a_body, int a_timeoutMs)
{
    const std::string base = GetBaseUrl();
    if (base.empty()) {
        return {};
    }
    const std::string url = base + "/" + a_urlPath;
    const std::string shown = OsHidePin(a_body);
    OS_LOG_DEBUG("event>>> req <%s> <%s> <%d>%s", a_method, url.c_str(), a_timeoutMs,
                 shown.empty() ? "" : (" <" + shown + ">").c_str());
    if (base == ms_usbUrl) {
        return LogUsbRequestWithoutSending(a_method, url, a_body);
    }
    PassToTraceCallback("REQUEST", {a_method, url, shown});
    if (std::string_view(a_method) == "DELETE") {
        // A DELETE request ends the registration of this computer. So also end the request with
        // which the monitor thread waits for events.
        m_socket.HttpCancel(false);
    }
    OsWebReply reply = OsSendWebRequest(m_socket, a_method, url, a_timeoutMs, a_body);
    if (reply.status == OS_STS_SUCCESS) {
        const std::string answer = OsHidePin(reply.text);
        PassToTraceCallback("RESPONSE", {answer});
        OS_LOG_DEBUG("event>>> rsp <%d> <%s>", 0, answer.c_str());
    }
    return reply;
}
