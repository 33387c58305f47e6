// The monitor thread: keeps this computer registered with a scanner, and waits for the scanner's
// events.

#include <cstdlib>
#include <utility>

#include "os/base/os_deadline.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_watchmethod.h"
#include "os/document/os_cosjson.h"
#include "os/network/os_cosusbhttpimpl.h"

static constexpr int s_listPauseMs = 5000; // milliseconds between two reads of the device list
static constexpr int s_setUpPauseMs = 5000;
static constexpr size_t s_emptyListSize = 31; // bytes; a list with a device is longer

static int GetConfiguredMs(EOSCFGTAG a_tag) { return static_cast<int>(COsCfg::GetLong(a_tag, 0)); }

bool COsUsbHttpImpl::MonitorStart()
{
    State state = State::STOPPED;
    if (!m_state.compare_exchange_strong(state, State::RUNNING)) {
        return state == State::RUNNING;
    }
    // The caller needs the scanner's settings before it can continue. A busy scanner may take very
    // long to send them.
    constexpr int timeout = 24 * 3600 * 1000;
    EOSSTS status = m_eventThread.Start(
        "COsUsbHttps::Event", OsThreadMethod<&COsUsbHttpImpl::RunEventHandlerThread>, this);
    if (status == OS_STS_SUCCESS) {
        status = m_monitorThread.StartAndWait(
            "COsUsbHttps::Monitor", OsThreadMethod<&COsUsbHttpImpl::RunRegistrationAndPolling>,
            this, timeout);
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
        std::ignore = UnregisterComputerAtScanner(false, false); // fails if the scanner is offline
    }
    m_monitorThread.Halt();
    // Call HttpCancel repeatedly, because the thread may start a request just after a call.
    for (int seconds = 0; seconds < 70 && m_monitorThread.GetState() == OS_THREADSTATE_RUNNING;
         ++seconds) {
        m_socket.HttpCancel(false);
        std::ignore = m_monitorThread.ThreadWait(1000);
    }
    m_monitorThread.End(1000);
    m_buttonFileWatch.MonitorStop();
    m_eventThread.End(70'000);
    {
        const OsGuard guard(m_lock);
        m_queuedEvents.clear();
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
        m_userName = isLoggedIn ? a_user : "";
    }
    if (!isLoggedIn && !GetBaseUrl().empty()) {
        // If this fails, the registration is deleted before the next one is created.
        std::ignore = UnregisterComputerAtScanner(true, true);
    }
    UpdateOcp(false);
}

// Makes the monitor thread register the buttons again, and ends its current pause. If a_isNow is
// true, also cancels its current request to the scanner. Always returns true.
bool COsUsbHttpImpl::UpdateOcp(bool a_isNow)
{
    m_mustRegister = true;
    if (a_isNow) {
        m_socket.HttpCancel(false);
    }
    m_monitorThread.SetEvent(1);
    return true;
}

void COsUsbHttpImpl::OnButtonFileChanged() { UpdateOcp(true); }

bool COsUsbHttpImpl::IsMonitorThreadRunning() const
{
    return m_state == State::RUNNING && m_monitorThread.GetCommand() == OS_THREADCMD_RUN;
}

void COsUsbHttpImpl::SetBaseUrl(const std::string& a_url)
{
    OS_LOG_DEBUG("event>>> server <%s>", a_url.c_str());
    const OsGuard guard(m_lock);
    m_baseUrl = a_url;
}

// Returns the URL of the scanner's web API. Uses https if OsMustUseHttps returns true, or if https
// is optional and a test request succeeds.
std::string COsUsbHttpImpl::FindBaseUrl(const OsUsbFind& a_device)
{
    if (a_device.eosusbwire == OS_USBWIRE_USB) {
        return ms_usbUrl;
    }
    const std::string name = a_device.ipdns;
    const std::string address = *a_device.address == '\0' ? name : a_device.address;
    const std::string secure = "https://" + (name.empty() ? address : name);
    const auto canBeSecure = [&] {
        return OsSendWebRequest(m_socket, "GET", secure + "/api/config/settings", 5000).status ==
               OS_STS_SUCCESS;
    };
    const bool isSecure =
        OsMustUseHttps(a_device.tls) ||
        (a_device.tls == OS_SOCKETTLS_TRY && COsCfg::TlsSecurityLevel() != 0 && canBeSecure());
    return isSecure ? secure : "http://" + address;
}

// Waits until the scanner service has found a network scanner, registers this computer with the
// scanner, and then requests its events. Returns, for example, when the monitor is stopped.
void COsUsbHttpImpl::RunRegistrationAndPolling()
{
    const std::string file =
        m_testFolder.empty() ? OsFilePathForClients(".pnp.list") : m_testFolder + "/pnp.list";
    while (IsMonitorThreadRunning()) {
        std::string list;
        std::vector<OsUsbFind> devices;
        if (OsReadTextFile(file, 5000, &list) == OS_STS_SUCCESS && list.size() > s_emptyListSize &&
            OsAppendDevicesFromXml(list.c_str(), &devices) != OS_STS_SUCCESS) {
            m_monitorThread.ReportReady(OS_STS_FAILED);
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
        m_monitorThread.ReportReady(OS_STS_SUCCESS);
        m_monitorThread.Rest(s_listPauseMs);
    }
}

void COsUsbHttpImpl::StartWatchingButtonFile()
{
    const std::string file = GetModelFilePath("filters", ".buttons");
    const size_t name = file.rfind('/');
    m_buttonFileWatch.MonitorStop();
    if (m_buttonFileWatch.MonitorStart("COsUsbHttp::MonitorStart(.buttons)",
                                       file.substr(0, name).c_str(), file.substr(name + 1).c_str(),
                                       OsFileMonitorCallback<&COsUsbHttpImpl::OnButtonFileChanged>,
                                       this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("MonitorStart failed...<%s>", file.c_str());
    }
}

// Reads the settings of a USB scanner, and returns, because events can't be received over USB. The
// caller reads the device list again later, in case the scanner is then connected to the network.
EOSSTS COsUsbHttpImpl::MonitorUsb()
{
    if (UsbOpen() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsUsbHttp::MonitorUsb: UsbOpen failed...");
        OS_LOG_ERROR("event>>> offline...");
        m_monitorThread.ReportReady(OS_STS_FAILED);
        return OS_STS_DISCONNECTED;
    }
    m_monitorThread.ReportReady(OS_STS_SUCCESS);
    std::ignore = UsbHttpTest();
    if (GetSettings(true) == OS_STS_UPDATE) {
        OS_LOG_DEBUG("event>>> COsUsbHttp::MonitorUsb: .filter file updated, wait to be killed...");
        m_monitorThread.Rest(5000);
        OS_LOG_DEBUG("event>>> COsUsbHttp::MonitorUsb: done waiting...");
        OS_LOG_DEBUG("event>>> .filter has been updated...");
        return OS_STS_UPDATE;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttpImpl::MonitorNetwork()
{
    std::ignore = UsbHttpTest(); // fails if no test is configured
    if (IsMonitorThreadRunning()) {
        std::ignore = GetSettings(false); // logs its errors
        m_monitorThread.ReportReady(OS_STS_SUCCESS);
        StartWatchingButtonFile();
        // GetSettings may have changed the filter. The scanner service then deletes the .events
        // file. So wait before writing the first event, even if MonitorUserChanged wakes this
        // thread.
        const OsDeadline settled(
            static_cast<unsigned>(GetConfiguredMs(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_SETTLING)));
        while (IsMonitorThreadRunning() && settled.GetWaitMs() > 0) {
            m_monitorThread.Rest(settled.GetWaitMs());
        }
        m_mustRegister = true;
    }
    while (IsMonitorThreadRunning()) {
        const int pause = RegisterOrPollEvents();
        if (pause == ms_stopMonitor) {
            break;
        }
        if (pause > 0) {
            m_monitorThread.Rest(pause);
        }
    }
    std::ignore = UnregisterComputerAtScanner(true, true);
    return OS_STS_DISCONNECTED;
}

// Returns true if the file "logout" shows that the user is logged out. When this file appears, also
// unregisters this computer from the scanner.
bool COsUsbHttpImpl::UnregisterIfLoggedOut()
{
    const bool isLoggedOut = COsCfg::GetLong(OS_CFGTAG_FORCE_HTTP_EVENT_LOGOUT_SUPPORTED, 0) != 0 &&
                             OsPathExists(OsScannerServiceFilePath("filters", "logout"));
    if (isLoggedOut && !m_isLoggedOut) {
        // If this fails, the registration is deleted before the next one is created.
        std::ignore = UnregisterComputerAtScanner(true, true);
    }
    m_isLoggedOut = isLoggedOut;
    return isLoggedOut;
}

int COsUsbHttpImpl::RegisterOrPollEvents()
{
    const bool isSetUp = OsIsInstallerRunning(1, nullptr);
    if (isSetUp) {
        OS_LOG_DEBUG("event>>> installer is running...");
        m_mustRegister = true;
    }
    const int coolDown = GetConfiguredMs(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_POST_COOL_DOWN);
    if (UnregisterIfLoggedOut() || GetLoggedInUserName().empty()) {
        m_mustRegister = true;
        return coolDown;
    }
    if (m_mustRegister.exchange(false) &&
        (UnregisterComputerAtScanner(true, true) == OS_STS_NOTOWNER ||
         RegisterComputerAtScanner(true, true) != OS_STS_SUCCESS)) {
        m_mustRegister = true;
        return isSetUp ? s_setUpPauseMs : coolDown;
    }
    return m_mustRegister ? 0 : Poll(); // if the buttons have changed again, send them first
}

// Sends a request for the next event, and waits for the reply. The scanner replies when there is an
// event, or when the time-out that the request specifies has expired. Returns the milliseconds to
// wait before the next request, or ms_stopMonitor.
int COsUsbHttpImpl::Poll()
{
    const int timeout = GetConfiguredMs(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_GET_EVENT);
    const int waiting = GetConfiguredMs(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_WAITING);
    const std::string url = GetBaseUrl() + "/api/scanner/event?PCID=" + m_computerId +
                            "&EventSeqNum=" + std::to_string(m_eventNumber) +
                            "&Timeout=" + std::to_string((timeout - 5000) / 1000) + "&LP";
    OS_LOG_DEBUG("event>>> req <GET> <%s> <%d>", url.c_str(), timeout - 5000);
    const OsWebReply reply = OsSendWebRequest(m_socket, "GET", url, timeout);
    if (!IsMonitorThreadRunning()) {
        OS_LOG_DEBUG("event>>> rsp <cancel>");
        return ms_stopMonitor;
    }
    if (reply.status == OS_STS_DISCONNECTED) {
        return 0; // cancelled, for example because the buttons have changed
    }
    if (reply.status != OS_STS_SUCCESS || reply.text.empty()) {
        OS_LOG_DEBUG("event>>> rsp <nodata> <%d> <%zu>", reply.status, reply.text.size());
        return waiting;
    }
    OS_LOG_DEBUG("event>>> rsp <%s>", reply.text.c_str());
    const bool wasOdd = std::exchange(m_wasReplyUnexpected, false);
    switch (reply.httpStatus) {
    case 200:
        return QueueEventIfValid(reply.text) ? 0 : waiting;
    case 403:
        return ms_stopMonitor;
    case 408:
        return 0;
    default:
        // This reply is unexpected. The scanner may have lost the registration, so register this
        // computer again. After two unexpected replies in succession, wait before registering.
        m_mustRegister = true;
        m_wasReplyUnexpected = true;
        return wasOdd ? waiting : 0;
    }
}

bool COsUsbHttpImpl::QueueEventIfValid(const std::string& a_eventJson)
{
    COsJson json;
    if (!json.Load(a_eventJson.c_str(), nullptr)) {
        OS_LOG_ERROR("Load failed...<%s>", a_eventJson.c_str());
        return false;
    }
    const bool isAnswer = a_eventJson.find("Registered") != a_eventJson.npos;
    char number[32] = "";
    json.Get(isAnswer ? "Registered.EventSeqNum" : "EventSeqNum", number, sizeof number);
    if (std::string_view(number) != "skip") {
        m_eventNumber = static_cast<unsigned>(std::strtoul(number, nullptr, 10));
        if (m_eventNumber == 0) {
            OS_LOG_ERROR("bad EventSeqNum...<%s> (but we'll keep going)", a_eventJson.c_str());
        }
    }
    QueueEvent(a_eventJson);
    return true;
}
