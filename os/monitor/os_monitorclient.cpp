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

bool OsMonitorClient::Follow()
{
    m_isMonitoringTold = false;
    return m_service.MonitorStart([this](const std::string& a_event) {
        m_listener.Do([this, a_event] { a_event.empty() ? OnList() : OnEvent(a_event); });
    }) == OS_STS_SUCCESS;
}

void OsMonitorClient::SetCallback(EOSSTS (*a_callback)(void*), void* a_context, COsUsb* a_device)
{
    const OsGuard guard(m_lock);
    m_callback = a_callback;
    m_context = a_context;
    m_device = a_device;
}

// If the scanner service has stopped because the software is being installed or removed, sends the
// message "unregister" to the client. The client should then end, because its files are about to be
// replaced or deleted.
void OsMonitorClient::TellInstaller()
{
    if (m_isInstallerTold || OsIsThere(OsServiceFile("lists", "online"))) {
        return;
    }
    enum : int { INSTALLER = 1, UNINSTALLER = 2 };
    unsigned long long process = 0;
    const char* const reason = OsIsInstallerRunning(UNINSTALLER, &process) ? "uninstall"
                               : OsIsInstallerRunning(INSTALLER, &process) ? "install"
                                                                           : nullptr;
    if (reason != nullptr) {
        m_isInstallerTold = true;
        Tell("unregister", OsXmlMake("reason", reason) + OsXmlMake("pid", std::to_string(process)));
    }
}

// Returns the name of the logged-in user from user.list. The scanner service writes three lines
// into this file: whether a user is logged in, the session id, and the name.
static std::optional<std::string> ReadUserName()
{
    constexpr int patience = 5000; // milliseconds
    std::string text;
    if (OsReadListFile(OsServiceFile("lists", "user.list"), patience, &text) != OS_STS_SUCCESS) {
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

void OsMonitorClient::OnList()
{
    TellInstaller();
    const std::vector<OsUsbFind> changes = m_service.Poll();
    if (changes.empty()) {
        return;
    }
    if (const std::optional<std::string> user = ReadUserName()) {
        m_listener.SetUserName(*user);
    }
    for (const OsUsbFind& device : changes) {
        device.pnp == OS_USBMONITORACTION_ADDED ? OnConnected(device) : OnDisconnected(device);
    }
}

static std::string Describe(const OsUsbFind& a_device)
{
    return OsXmlElement(COsDeviceList::CreateDeviceList(a_device), "device");
}

// Returns elements with the format and size of images for the scanner's panel. The scanner service
// has asked the scanner for these values.
static std::string DescribePanel()
{
    constexpr int patience = 5000; // milliseconds
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    std::string text;
    COsJson inquiry;
    uint64_t position = 0;
    const bool isKnown = OsReadListFile(OsServiceFile("filters", model + ".inquiry"), patience,
                                        &text) == OS_STS_SUCCESS &&
                         inquiry.Load(text.c_str(), &position);
    const auto value = [&](const char* a_path, const char* a_fallback) {
        const std::string found = isKnown ? OsJsonText(inquiry, a_path) : "";
        return found.empty() ? a_fallback : found;
    };
    return OsXmlMake("ocpgraphicformat", value("SystemStatus.OCPGraphicFormat", "png"), true) +
           OsXmlMake("ocpgraphicwidth", value("SystemStatus.OCPGraphicWidth", "64")) +
           OsXmlMake("ocpgraphicheight", value("SystemStatus.OCPGraphicHeight", "64"));
}

void OsMonitorClient::OnConnected(const OsUsbFind& a_device)
{
    const std::string text = Describe(a_device);
    if (text.empty()) {
        return;
    }
    m_isOfOthers = a_device.eosusbwire != OS_USBWIRE_USB && OsIsScannerOfOthers(a_device);
    if (!m_isOfOthers) {
        Tell("connected", DescribePanel() + "<device>" + text + "</device>");
        TellConnection(OS_USBCONNECTION_CONNECTED);
    }
}

void OsMonitorClient::OnDisconnected(const OsUsbFind& a_device)
{
    const std::string text = Describe(a_device);
    if (!text.empty() && !m_isOfOthers) {
        Tell("disconnected", "<device>" + text + "</device>");
        TellConnection(OS_USBCONNECTION_DISCONNECTED);
    }
}

void OsMonitorClient::Tell(const std::string& a_event, const std::string& a_elements)
{
    m_listener.Tell("<callback>" + OsXmlMake("event", a_event) +
                    OsXmlMake("username", m_listener.UserName(), true) + a_elements +
                    "</callback>");
}

void OsMonitorClient::TellConnection(EOSUSBCONNECTION a_connection)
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

// Sends the "monitoring" message once, before the first event of the scanner.
void OsMonitorClient::TellMonitoring()
{
    if (!m_isMonitoringTold) {
        m_isMonitoringTold = true;
        OS_LOG_DEBUG("event>>> COsMonitor::MonitorNewPnpListRegistercallback: monitoring callback "
                     "sent...");
        Tell("monitoring");
    }
}

// a_text is a JSON object:
// {"timestamp":"...", "username":"...", "owner":"...", "Source":"...", "Event":"3"}
void OsMonitorClient::OnEvent(const std::string& a_text)
{
    constexpr int patience = 2000;   // milliseconds
    constexpr size_t emptyList = 63; // bytes; a list without scanners isn't longer
    std::string list;
    if (m_isOfOthers) {
        OS_LOG_ERROR("event>>> disabled (not owner)");
        return;
    }
    // If the list can't be read, it is treated as empty.
    std::ignore = OsReadListFile(OsClientFile(".pnp.list"), patience, &list);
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
    const std::string event = OsStrLower(OsJsonText(json, "Event"));
    const std::string source = OsStrLower(OsJsonText(json, "Source"));
    m_listener.SetUserName(OsJsonText(json, "username"));
    // The event "monitoring" is passed on even if it is old.
    if (event == "monitoring") {
        m_isMonitoringTold = true;
    } else {
        TellMonitoring();
        if (OsIsOldEvent(std::atoll(OsJsonText(json, "timestamp").c_str()),
                         COsCfg::GetLong(OS_CFGTAG_FORCE_BUTTON_EVENT_GRACE_PERIOD, 1))) {
            return;
        }
    }
    if (std::atoi(event.c_str()) != 0) {
        Tell("button", OsXmlMake("owner", OsJsonText(json, "owner"), true) +
                           OsXmlMake("source", source) + OsXmlMake("button", event));
    } else {
        Tell(event, source.empty() ? "" : OsXmlMake("source", source));
    }
}
