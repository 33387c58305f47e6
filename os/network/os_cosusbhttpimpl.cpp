// Creates and destroys the web API client, and sends its requests.

#include "os/network/os_cosusbhttpimpl.h"

#include <algorithm>

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_tidy.h"
#include "os/network/os_pcid.h"

static constexpr unsigned s_usualButtons = 9;

std::string OsWithoutPin(std::string a_text)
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
    OsNeedFolder(a_folder);
    return a_folder + "/" + a_name;
}

std::string COsUsbHttpImpl::ReadPcId(const std::string& a_testFolder)
{
    const std::string id =
        a_testFolder.empty() ? OsPcId() : OsPcId(TestFile(a_testFolder, "pcid.txt"));
    OS_LOG_DEBUG("pcid is: <%s>", id.c_str());
    return id;
}

COsUsbHttpImpl::COsUsbHttpImpl(unsigned a_maxButtons, const std::string& a_testFolder,
                               Trace a_trace)
    : m_maxButtons(a_maxButtons == ~0U ? s_usualButtons : a_maxButtons), m_testFolder(a_testFolder),
      m_isTest(!a_testFolder.empty() && OsIsThere(a_testFolder)), m_trace(a_trace),
      m_pcId(ReadPcId(a_testFolder))
{
    OS_LOG_DEBUG("event>>> maxbuttons=%u", m_maxButtons);
}

COsUsbHttpImpl::~COsUsbHttpImpl() { MonitorStop(true); }

std::string COsUsbHttpImpl::FilterFile(const char* a_ending)
{
    return OsServiceFile("filters",
                         COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) + std::string(a_ending));
}

std::string COsUsbHttpImpl::OwnFile(const char* a_folder, const char* a_ending) const
{
    return m_testFolder.empty()
               ? OsServiceFile(a_folder, COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                                             std::string(a_ending))
               : TestFile(m_testFolder, ("test" + std::string(a_ending)).c_str());
}

std::string COsUsbHttpImpl::BaseUrl()
{
    const OsGuard guard(m_lock);
    return m_baseUrl;
}

std::string COsUsbHttpImpl::User()
{
    const OsGuard guard(m_lock);
    return m_user;
}

void COsUsbHttpImpl::Tell(const char* a_what, const std::vector<std::string>& a_texts) const
{
    if (m_trace == nullptr) {
        return;
    }
    const auto tell = [&](std::string a_text) { std::ignore = m_trace(a_text.data()); };
    tell(std::string("\n>>> ") + a_what + " BEGIN");
    for (const std::string& text : a_texts) {
        if (!text.empty()) {
            tell(text);
        }
    }
    tell(std::string(">>> ") + a_what + " END");
}

OsWebReply COsUsbHttpImpl::Request(const char* a_method, const std::string& a_path,
                                   const std::string& a_body, int a_milliseconds)
{
    const std::string base = BaseUrl();
    if (base.empty()) {
        return {};
    }
    const std::string url = base + "/" + a_path;
    const std::string shown = OsWithoutPin(a_body);
    OS_LOG_DEBUG("event>>> req <%s> <%s> <%d>%s", a_method, url.c_str(), a_milliseconds,
                 shown.empty() ? "" : (" <" + shown + ">").c_str());
    if (base == ms_usbUrl) {
        return RequestUsb(a_method, url, a_body);
    }
    Tell("REQUEST", {a_method, url, shown});
    if (std::string_view(a_method) == "DELETE") {
        // End the current request of the monitor thread, because it depends on the registration
        // that is deleted now.
        m_socket.HttpCancel(false);
    }
    OsWebReply reply = OsWebRequest(m_socket, a_method, url, a_milliseconds, a_body);
    if (reply.status == OS_STS_SUCCESS) {
        const std::string answer = OsWithoutPin(reply.text);
        Tell("RESPONSE", {answer});
        OS_LOG_DEBUG("event>>> rsp <%d> <%s>", 0, answer.c_str());
    }
    return reply;
}
