#include "os/monitor/os_monitorclient.h"

#include <cstdlib>
#include <optional>

#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_cosjson.h"
#include "os/document/os_xmlelement.h"
#include "os/monitor/os_monitorownership.h"

bool OsMonitorClient::StartListWatch()
{
    m_isMonitoringReported = false;
    return m_serviceFiles.MonitorStart([this](const std::string& a_event) {
        m_notifier.RunInOrder(
            [this, a_event] { a_event.empty() ? OnListChanged() : OnEvent(a_event); });
    }) == OS_STS_SUCCESS;
}

void OsMonitorClient::SetConnectionCallback(EOSSTS (*a_callback)(void*), void* a_context,
                                            COsUsb* a_device)
{
    const OsGuard guard(m_lock);
    m_callback = a_callback;
    m_context = a_context;
    m_device = a_device;
}

// If the scanner service isn't running, and a program is setting up scanners or removing the
// software, sends the message "unregister" to the callback of this monitor.
void OsMonitorClient::ReportRunningInstaller()
{
    if (m_isInstallerReported || OsPathExists(OsScannerServiceFilePath("lists", "online"))) {
        return;
    }
    enum : int { INSTALLER = 1, UNINSTALLER = 2 };
    unsigned long long process = 0;
    const char* const reason = OsIsInstallerRunning(UNINSTALLER, &process) ? "uninstall"
                               : OsIsInstallerRunning(INSTALLER, &process) ? "install"
                                                                           : nullptr;
    if (reason != nullptr) {
        m_isInstallerReported = true;
        SendEvent("unregister", OsXmlCreateElement("reason", reason) +
                                    OsXmlCreateElement("pid", std::to_string(process)));
    }
}

// Returns the name of the logged-in user from user.list. The scanner service writes three lines
// into this file: whether a user is logged in, the session id, and the name.
static std::optional<std::string> ReadUserName()
{
    constexpr int timeout = 5000; // milliseconds
    std::string text;
    if (OsReadTextFile(OsScannerServiceFilePath("lists", "user.list"), timeout, &text) !=
        OS_STS_SUCCESS) {
        return {};
    }
    const size_t second = text.find('\n');
    const size_t third = second == text.npos ? second : text.find('\n', second + 1);
    if (third == text.npos) {
        return {};
    }
    text.erase(0, third + 1);
    return text.substr(0, text.find_first_of("\r\n"));
}

void OsMonitorClient::OnListChanged()
{
    ReportRunningInstaller();
    const std::vector<OsUsbFind> changes = m_serviceFiles.Poll();
    if (changes.empty()) {
        return;
    }
    if (const std::optional<std::string> user = ReadUserName()) {
        m_notifier.SetUserName(*user);
    }
    for (const OsUsbFind& device : changes) {
        device.pnp == OS_USBMONITORACTION_ADDED ? OnConnected(device) : OnDisconnected(device);
    }
}

static std::string CreateDeviceElement(const OsUsbFind& a_device)
{
    return OsXmlReadElement(COsDeviceList::CreateDeviceList(a_device), "device");
}

// Returns elements with the format and size of images for the scanner's panel. If the scanner
// hasn't reported these values, default values are used.
static std::string CreatePanelImageElements()
{
    constexpr int timeout = 5000; // milliseconds
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    std::string text;
    COsJson inquiry;
    uint64_t position = 0;
    const bool isKnown = OsReadTextFile(OsScannerServiceFilePath("filters", model + ".inquiry"),
                                        timeout, &text) == OS_STS_SUCCESS &&
                         inquiry.Load(text.c_str(), &position);
    const auto value = [&](const char* a_path, const char* a_fallback) {
        const std::string found = isKnown ? OsJsonText(inquiry, a_path) : "";
        return found.empty() ? a_fallback : found;
    };
    return OsXmlCreateElement("ocpgraphicformat", value("SystemStatus.OCPGraphicFormat", "png"),
                              true) +
           OsXmlCreateElement("ocpgraphicwidth", value("SystemStatus.OCPGraphicWidth", "64")) +
           OsXmlCreateElement("ocpgraphicheight", value("SystemStatus.OCPGraphicHeight", "64"));
}

void OsMonitorClient::OnConnected(const OsUsbFind& a_device)
{
    const std::string text = CreateDeviceElement(a_device);
    if (text.empty()) {
        return;
    }
    m_isOwnedByOtherComputer =
        a_device.eosusbwire != OS_USBWIRE_USB && OsIsOwnedByOtherComputer(a_device);
    if (!m_isOwnedByOtherComputer) {
        SendEvent("connected", CreatePanelImageElements() + "<device>" + text + "</device>");
        CallConnectionChangeCallback(OS_USBCONNECTION_CONNECTED);
    }
}

void OsMonitorClient::OnDisconnected(const OsUsbFind& a_device)
{
    const std::string text = CreateDeviceElement(a_device);
    if (!text.empty() && !m_isOwnedByOtherComputer) {
        SendEvent("disconnected", "<device>" + text + "</device>");
        CallConnectionChangeCallback(OS_USBCONNECTION_DISCONNECTED);
    }
}

void OsMonitorClient::SendEvent(const std::string& a_event, const std::string& a_elements)
{
    m_notifier.SendMessage("<callback>" + OsXmlCreateElement("event", a_event) +
                           OsXmlCreateElement("username", m_notifier.GetUserName(), true) +
                           a_elements + "</callback>");
}

void OsMonitorClient::CallConnectionChangeCallback(EOSUSBCONNECTION a_connection)
{
    OsUsbCallback record = {};
    record.size = sizeof record;
    record.eosusbcallback = OS_USBCALLBACK_CONNECTIONCHANGED;
    record.connection = a_connection;
    OsGuard guard(m_lock);
    record.context = m_context;
    record.owner = m_device;
    EOSSTS (*const callback)(void*) = m_callback;
    guard.Unlock();
    if (callback != nullptr) {
        std::ignore = callback(&record); // the return value of the callback has no effect
    }
}

// Sends the message "monitoring", which tells the client that the scanner's buttons are monitored.
// Does nothing if the client has already received this message.
void OsMonitorClient::ReportMonitoringOnce()
{
    if (!m_isMonitoringReported) {
        m_isMonitoringReported = true;
        OS_LOG_DEBUG("event>>> COsMonitor::MonitorNewPnpListRegistercallback: monitoring callback "
                     "sent...");
        SendEvent("monitoring");
    }
}

// a_text is a JSON object:
// {"timestamp":"...", "username":"...", "owner":"...", "Source":"...", "Event":"3"}
void OsMonitorClient::OnEvent(const std::string& a_text)
{
    constexpr int timeout = 2000;    // milliseconds
    constexpr size_t emptyList = 63; // bytes; a list without scanners isn't longer
    std::string list;
    if (m_isOwnedByOtherComputer) {
        OS_LOG_ERROR("event>>> disabled (not owner)");
        return;
    }
    // If the device list can't be read, it is treated as empty.
    std::ignore = OsReadTextFile(OsFilePathForClients(".pnp.list"), timeout, &list);
    if (list.size() <= emptyList) {
        OS_LOG_ERROR("event>>> discarded (empty pnp.list file)");
        return;
    }
    COsJson json;
    uint64_t position = 0;
    if (!json.Load(a_text.c_str(), &position)) {
        OS_LOG_ERROR("event>>> Load event JSON failed...%d <%s>", static_cast<int>(position),
                     a_text.c_str());
        return;
    }
    const std::string event = OsToLower(OsJsonText(json, "Event"));
    const std::string source = OsToLower(OsJsonText(json, "Source"));
    m_notifier.SetUserName(OsJsonText(json, "username"));
    if (event == "monitoring") {
        m_isMonitoringReported = true;
    } else {
        ReportMonitoringOnce();
        if (OsIsEventOlderThanProcess(
                std::atoll(OsJsonText(json, "timestamp").c_str()),
                COsCfg::GetLong(OS_CFGTAG_FORCE_BUTTON_EVENT_GRACE_PERIOD, 1))) {
            return;
        }
    }
    if (std::atoi(event.c_str()) != 0) {
        SendEvent("button", OsXmlCreateElement("owner", OsJsonText(json, "owner"), true) +
                                OsXmlCreateElement("source", source) +
                                OsXmlCreateElement("button", event));
    } else {
        SendEvent(event, source.empty() ? "" : OsXmlCreateElement("source", source));
    }
}
