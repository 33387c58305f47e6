#include "os/monitor/os_monitorconnections.h"

#include <strings.h>

#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceprint.h"
#include "os/monitor/os_monitorfilters.h"

static std::string CreateDeviceXml(const OsUsbFind& a_device)
{
    return COsDeviceList::CreateDeviceList(a_device, {.isPnpList = true});
}

void OsMonitorConnections::OnUsbDevice(const OsUsbFind& a_device)
{
    if (m_chosenDevices.LinkIsEmpty()) {
        return;
    }
    if (a_device.pnp != OS_USBMONITORACTION_ADDED) {
        return OnDeviceRemoved(a_device, "USB Remove");
    }
    if (GetForceProbe(a_device.folder) == 0) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice is ignoring this scanner: ForceProbe=0 in <%s>",
                     a_device.folder);
        return;
    }
    OsUsbFind accepted;
    const Acceptance acceptance = CacheAdd(a_device, &accepted);
    if (acceptance == Acceptance::NEW) {
        EventConnected(accepted, "USB Add");
    } else if (acceptance == Acceptance::REFUSED) {
        MonitorUnchosenScanner(a_device);
    }
}

void OsMonitorConnections::OnNetworkDevice(const OsUsbFind& a_device)
{
    if (m_chosenDevices.LinkIsEmpty()) {
        return;
    }
    if (a_device.pnp != OS_USBMONITORACTION_ADDED) {
        return OnDeviceRemoved(a_device, "NET Remove");
    }
    OsUsbFind accepted;
    if (CacheAdd(a_device, &accepted) == Acceptance::NEW) {
        EventConnected(accepted, "NET Add");
    }
}

void OsMonitorConnections::EventConnected(const OsUsbFind& a_device, const char* a_logTitle)
{
    const std::string device = CreateDeviceXml(a_device);
    OS_LOG_DEBUG("usbpnp>>> EventConnect <%s>", device.c_str());
    if (m_buttonMonitors.New(true, true, device) == nullptr) {
        OS_LOG_ERROR("usbpnp>>> New failed...");
    }
    PrintEvent(a_logTitle, a_device);
}

// Monitors the buttons of a USB scanner that no user has chosen. Its buttons should work anyway,
// because the scanner is connected directly to this computer.
void OsMonitorConnections::MonitorUnchosenScanner(const OsUsbFind& a_device)
{
    if (m_supportedDevices.Find(a_device) &&
        m_buttonMonitors.New(true, true, CreateDeviceXml(a_device)) == nullptr) {
        OS_LOG_ERROR("usbpnp>>> New failed...");
    }
}

void OsMonitorConnections::OnDeviceRemoved(const OsUsbFind& a_device, const char* a_logTitle)
{
    const std::optional<OsUsbFind> connected = m_connectedDevices.Find(a_device);
    const std::string device = CreateDeviceXml(connected.value_or(a_device));
    OS_LOG_DEBUG("usbpnp>>> EventDisconnect <%s>", device.c_str());
    if (connected) {
        CacheRemove(*connected);
        PrintEvent(a_logTitle, *connected);
    }
    m_buttonMonitors.Delete(m_buttonMonitors.Find(device)); // waits until the scanner is closed
}

static void LogConnectionChange(const char* a_what, const OsUsbFind& a_device)
{
    OS_LOG_DEBUG("usbpnp>>> mdns %s %s index=%u desc=%s %04x/%04x sn=%s %s ip=%s", a_what,
                 OsGetConnectionName(a_device.eosusbwire), a_device.adapterindex,
                 a_device.nicdescription, a_device.vid, a_device.pid, a_device.serialnumber,
                 a_device.devicefriendlyname, a_device.ipv4);
}

OsMonitorConnections::Acceptance OsMonitorConnections::CacheAdd(const OsUsbFind& a_device,
                                                                OsUsbFind* a_accepted)
{
    const auto believe = [](OsUsbFind& a_known) {
        COsDeviceList::SetSurpriseRemoval(&a_known, false);
    };
    if (m_connectedDevices.Change(a_device, believe)) {
        return Acceptance::KNOWN;
    }
    CloseWorseConnection(a_device);
    const bool isChosen = m_chosenDevices.Change(a_device, [a_accepted](OsUsbFind& a_chosen) {
        *a_accepted = a_chosen;
        a_chosen.lastseen = static_cast<uint32_t>(COsTime::GetTimeStamp());
    });
    if (!isChosen) {
        OS_LOG_DEBUG("usbpnp>>> no match for: %04x/%04x/%s", a_device.vid, a_device.pid,
                     a_device.serialnumber);
        return Acceptance::REFUSED;
    }
    COsDeviceList::Update(a_accepted, &a_device);
    if (!m_connectedDevices.AddByWire(*a_accepted)) {
        OS_LOG_ERROR("usbpnp>>> LinkCreate failed...");
        // There is no memory for the record. With the result KNOWN, the caller ignores the device.
        return Acceptance::KNOWN;
    }
    UpdatePnpListFiles(a_accepted->folder);
    LogConnectionChange("add", *a_accepted);
    return Acceptance::NEW;
}

// If the scanner a_device is already connected, but on a worse connection, makes the button monitor
// close the scanner there. A scanner can't be used on two connections at the same time.
void OsMonitorConnections::CloseWorseConnection(const OsUsbFind& a_device)
{
    const std::optional<OsUsbFind> other = m_connectedDevices.Find(a_device, OsSame::SCANNER);
    if (!other || !OsIsBetterConnection(a_device.eosusbwire, other->eosusbwire)) {
        return;
    }
    OS_LOG_DEBUG("usbpnp>>> closing buttons for a better wire: (%d < %d) (%x/%x == %x/%x) (%s == "
                 "%s)",
                 a_device.eosusbwire, other->eosusbwire, a_device.vid, a_device.pid, other->vid,
                 other->pid, a_device.serialnumber, other->serialnumber);
    for (const OsButtonMonitorPtr& cache : m_buttonMonitors.GetAll()) {
        cache->CleanupButtonMonitoring(*other);
    }
}

void OsMonitorConnections::CacheRemove(const OsUsbFind& a_device)
{
    LogConnectionChange("remove", a_device);
    // This fails if the scanner is no longer in the filter.
    std::ignore = m_chosenDevices.Change(a_device, [](OsUsbFind& a_chosen) {
        a_chosen.lastseen = static_cast<uint32_t>(COsTime::GetTimeStamp());
    });
    m_connectedDevices.LinkRemove(&a_device, true);
    UpdatePnpListFiles();
}

void OsMonitorConnections::UpdatePnpListFiles(const char* a_folder)
{
    for (const std::string& folder : OsGetChosenModelFolders(m_chosenDevices)) {
        if (a_folder == nullptr || strcasecmp(a_folder, folder.c_str()) == 0) {
            std::ignore = COsDeviceList::UpdateFile((folder + ".pnp.list").c_str(),
                                                    &m_connectedDevices, {.folder = folder});
        }
    }
}

void OsMonitorConnections::Clear()
{
    m_connectedDevices.LinkRemoveAll();
    for (const OsButtonMonitorPtr& cache : m_buttonMonitors.GetAll()) {
        m_buttonMonitors.Delete(cache);
    }
}
