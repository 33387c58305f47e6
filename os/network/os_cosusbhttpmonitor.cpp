// The monitor thread: keeps this computer registered with a scanner, and waits for the scanner's
// events.

#include <cstdlib>
#include <utility>

#include "os/config/os_coscfg.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_watchmethod.h"
#include "os/document/os_cosjson.h"
#include "os/network/os_cosusbhttpimpl.h"

static constexpr int s_listPause = 5000; // milliseconds between two reads of the device list
static constexpr int s_setUpPause = 5000;
static constexpr size_t s_emptyList = 31; // the size in bytes of a device list without devices

static int GetTime(EOSCFGTAG a_tag) { return static_cast<int>(COsCfg::GetLong(a_tag, 0)); }

bool COsUsbHttpImpl::MonitorStart()
{
    State state = State::STOPPED;
    if (!m_state.compare_exchange_strong(state, State::RUNNING)) {
        return state == State::RUNNING;
    }
    // The caller needs the scanner's settings before it can continue. A busy scanner may take very
    // long to send them.
    constexpr int longest = 24 * 3600 * 1000;
    EOSSTS status =
        m_eventThread.Start("COsUsbHttps::Event", OsThreadMethod<&COsUsbHttpImpl::RunEvents>, this);
    if (status == OS_STS_SUCCESS) {
        status = m_monitor.StartAndWait("COsUsbHttps::Monitor",
                                        OsThreadMethod<&COsUsbHttpImpl::RunMonitor>, this, longest);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("COsUsbHttps::Monitor ran into a problem...%d", status);
        MonitorStop(true);
    }
    return status == OS_STS_SUCCESS;
}

void COsUsbHttpImpl::MonitorStop(bool a_unregisters)
{
    State state = State::RUNNING;
    if (!m_state.compare_exchange_strong(state, State::STOPPING)) {
        return;
    }
    if (a_unregisters) {
        std::ignore = DeleteEvent(false, false); // fails if the scanner is offline
    }
    // HttpCancel doesn't end a request that starts just after the call, so it is called repeatedly.
    m_monitor.Halt();
    for (int seconds = 0; seconds < 70 && m_monitor.GetState() == OS_THREADSTATE_RUNNING;
         ++seconds) {
        m_socket.HttpCancel(false);
        std::ignore = m_monitor.ThreadWait(1000);
    }
    m_monitor.End(1000);
    m_watch.MonitorStop();
    m_eventThread.End(70'000);
    {
        const OsGuard guard(m_lock);
        m_events.clear();
        m_baseUrl.clear();
    }
    m_state = State::STOPPED;
}

void COsUsbHttpImpl::MonitorUserChanged(const std::string& a_isLoggedIn,
                                        const std::string& a_sessionId, const std::string& a_user)
{
    OS_LOG_DEBUG("event>>> MonitorUserChanged(%s,%s,%s)", a_isLoggedIn.c_str(), a_sessionId.c_str(),
                 a_user.c_str());
    const bool isLoggedIn = a_isLoggedIn == "true";
    {
        const OsGuard guard(m_lock);
        m_user = isLoggedIn ? a_user : "";
    }
    if (!isLoggedIn && !BaseUrl().empty()) {
        // If this fails, the registration is deleted before the next one is created.
        std::ignore = DeleteEvent(true, true);
    }
    UpdateOcp(false);
}

// Makes the monitor thread register the buttons again, and ends its current pause.
bool COsUsbHttpImpl::UpdateOcp(bool a_isNow)
{
    m_mustPost = true;
    if (a_isNow) {
        m_socket.HttpCancel(false);
    }
    m_monitor.SetEvent(1);
    return true;
}

void COsUsbHttpImpl::OnButtonsChange() { UpdateOcp(true); }

bool COsUsbHttpImpl::GoesOn() const
{
    return m_state == State::RUNNING && m_monitor.GetCommand() == OS_THREADCMD_RUN;
}

void COsUsbHttpImpl::SetBaseUrl(const std::string& a_url)
{
    OS_LOG_DEBUG("event>>> server <%s>", a_url.c_str());
    const OsGuard guard(m_lock);
    m_baseUrl = a_url;
}

// Returns the URL of the scanner's web API. Uses https if this computer or the scanner requires it.
// If https is optional, uses it if a request succeeds, which requires a certificate that this
// computer trusts. Otherwise uses http.
std::string COsUsbHttpImpl::FindBaseUrl(const OsUsbFind& a_device)
{
    if (a_device.eosusbwire == OS_USBWIRE_USB) {
        return ms_usbUrl;
    }
    const std::string name = a_device.ipdns;
    const std::string address = *a_device.address == '\0' ? name : a_device.address;
    const std::string secure = "https://" + (name.empty() ? address : name);
    const auto canBeSecure = [&] {
        return OsWebRequest(m_socket, "GET", secure + "/api/config/settings", 5000).status ==
               OS_STS_SUCCESS;
    };
    const bool isSecure =
        OsIsWebSecure(a_device.tls) ||
        (a_device.tls == OS_SOCKETTLS_TRY && COsCfg::TlsSecurityLevel() != 0 && canBeSecure());
    return isSecure ? secure : "http://" + address;
}

// Runs until the monitor is stopped, or the scanner ends the registration.
void COsUsbHttpImpl::RunMonitor()
{
    const std::string file =
        m_testFolder.empty() ? OsClientFile(".pnp.list") : m_testFolder + "/pnp.list";
    while (GoesOn()) {
        std::string list;
        std::vector<OsUsbFind> devices;
        if (OsReadListFile(file, 5000, &list) == OS_STS_SUCCESS && list.size() > s_emptyList &&
            OsLoadDevices(list.c_str(), &devices) != OS_STS_SUCCESS) {
            m_monitor.ReportReady(OS_STS_FAILED);
            return;
        }
        if (!devices.empty()) {
            const bool isUsb = devices.front().eosusbwire == OS_USBWIRE_USB;
            SetBaseUrl(FindBaseUrl(devices.front()));
            const EOSSTS status = isUsb ? MonitorUsb() : MonitorNetwork();
            if (status != OS_STS_SUCCESS) {
                return;
            }
        }
        m_monitor.ReportReady(OS_STS_SUCCESS);
        m_monitor.Rest(s_listPause);
    }
}

void COsUsbHttpImpl::WatchButtons()
{
    const std::string file = OwnFile("filters", ".buttons");
    const size_t name = file.rfind('/');
    m_watch.MonitorStop();
    if (m_watch.MonitorStart("COsUsbHttp::MonitorStart(.buttons)", file.substr(0, name).c_str(),
                             file.substr(name + 1).c_str(),
                             OsWatchMethod<&COsUsbHttpImpl::OnButtonsChange>,
                             this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("MonitorStart failed...<%s>", file.c_str());
    }
}

// Events can't be received over USB, so this function returns after reading the settings. The
// device list is read again later, because the scanner may have been connected to the network.
EOSSTS COsUsbHttpImpl::MonitorUsb()
{
    if (UsbOpen() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsUsbHttp::MonitorUsb: UsbOpen failed...");
        OS_LOG_ERROR("event>>> offline...");
        m_monitor.ReportReady(OS_STS_FAILED);
        return OS_STS_DISCONNECTED;
    }
    m_monitor.ReportReady(OS_STS_SUCCESS);
    std::ignore = UsbHttpTest();
    if (GetSettings(true) == OS_STS_UPDATE) {
        OS_LOG_DEBUG("event>>> COsUsbHttp::MonitorUsb: .filter file updated, wait to be killed...");
        m_monitor.Rest(5000);
        OS_LOG_DEBUG("event>>> COsUsbHttp::MonitorUsb: done waiting...");
        OS_LOG_DEBUG("event>>> .filter has been updated...");
        return OS_STS_UPDATE;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttpImpl::MonitorNetwork()
{
    std::ignore = UsbHttpTest(); // fails if no test is configured
    if (GoesOn()) {
        std::ignore = GetSettings(false); // logs its errors
        m_monitor.ReportReady(OS_STS_SUCCESS);
        WatchButtons();
        m_monitor.Rest(GetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_SETTLING));
        m_mustPost = true;
    }
    while (GoesOn()) {
        const int pause = RunPass();
        if (pause == ms_end) {
            break;
        }
        if (pause > 0) {
            m_monitor.Rest(pause);
        }
    }
    std::ignore = DeleteEvent(true, true);
    return OS_STS_DISCONNECTED;
}

// If the configuration enables this, the user is treated as logged out while the file "logout"
// exists.
bool COsUsbHttpImpl::IsLoggedOut()
{
    const bool isLoggedOut = COsCfg::GetLong(OS_CFGTAG_FORCE_HTTP_EVENT_LOGOUT_SUPPORTED, 0) != 0 &&
                             OsIsThere(OsServiceFile("filters", "logout"));
    if (isLoggedOut && !m_isLoggedOut) {
        // If this fails, the registration is deleted before the next one is created.
        std::ignore = DeleteEvent(true, true);
    }
    m_isLoggedOut = isLoggedOut;
    return isLoggedOut;
}

int COsUsbHttpImpl::RunPass()
{
    const bool isSetUp = OsIsInstallerRunning(1, nullptr);
    if (isSetUp) {
        OS_LOG_DEBUG("event>>> installer is running...");
        m_mustPost = true;
    }
    const int coolDown = GetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_POST_COOL_DOWN);
    if (IsLoggedOut() || User().empty()) {
        m_mustPost = true;
        return coolDown;
    }
    if (m_mustPost.exchange(false) &&
        (DeleteEvent(true, true) == OS_STS_NOTOWNER || PostEvent(true, true) != OS_STS_SUCCESS)) {
        m_mustPost = true;
        return isSetUp ? s_setUpPause : coolDown;
    }
    return m_mustPost ? 0 : Poll(); // if the buttons have changed again, send them first
}

// Waits for an event. The scanner replies when there is an event, or when the time-out that the
// request specifies has expired.
int COsUsbHttpImpl::Poll()
{
    const int longest = GetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_GET_EVENT);
    const int waiting = GetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_WAITING);
    const std::string url = BaseUrl() + "/api/scanner/event?PCID=" + m_pcId +
                            "&EventSeqNum=" + std::to_string(m_eventNumber) +
                            "&Timeout=" + std::to_string((longest - 5000) / 1000) + "&LP";
    OS_LOG_DEBUG("event>>> req <GET> <%s> <%d>", url.c_str(), longest - 5000);
    const OsWebReply reply = OsWebRequest(m_socket, "GET", url, longest);
    if (!GoesOn()) {
        OS_LOG_DEBUG("event>>> rsp <cancel>");
        return ms_end;
    }
    if (reply.status == OS_STS_DISCONNECTED) {
        return 0; // cancelled because the buttons or the user have changed
    }
    if (reply.status != OS_STS_SUCCESS || reply.text.empty()) {
        OS_LOG_DEBUG("event>>> rsp <nodata> <%d> <%zu>", reply.status, reply.text.size());
        return waiting;
    }
    OS_LOG_DEBUG("event>>> rsp <%s>", reply.text.c_str());
    const bool wasOdd = std::exchange(m_wasOdd, false);
    switch (reply.httpStatus) {
    case 200:
        return TakeEvent(reply.text) ? 0 : waiting;
    case 403:
        return ms_end;
    case 408:
        return 0;
    default:
        // The scanner may have lost the registration, so this computer registers again. If the next
        // reply is also unexpected, it waits first.
        m_mustPost = true;
        m_wasOdd = true;
        return wasOdd ? waiting : 0;
    }
}

bool COsUsbHttpImpl::TakeEvent(const std::string& a_event)
{
    COsJson json;
    if (!json.Load(a_event.c_str(), nullptr)) {
        OS_LOG_ERROR("Load failed...<%s>", a_event.c_str());
        return false;
    }
    const bool isAnswer = a_event.find("Registered") != a_event.npos;
    char number[32] = "";
    json.Get(isAnswer ? "Registered.EventSeqNum" : "EventSeqNum", number, sizeof number);
    if (std::string_view(number) != "skip") {
        m_eventNumber = static_cast<unsigned>(std::strtoul(number, nullptr, 10));
        if (m_eventNumber == 0) {
            OS_LOG_ERROR("bad EventSeqNum...<%s> (but we'll keep going)", a_event.c_str());
        }
    }
    Queue(a_event);
    return true;
}
