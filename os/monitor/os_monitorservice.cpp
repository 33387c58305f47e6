#include "os/monitor/os_monitorservice.h"

#include "os/config/os_coscfg.h"
#include "os/device/os_cosusbmonitor.h"
#include "os/device/os_cosusbpnplist.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/network/os_cosdnsmonitor.h"

// Removes the searches for network scanners and for static addresses from a_mask (see
// EOSMONITORMASK) if the scanners that users have chosen don't need them.
static unsigned RemoveUnusedSearches(unsigned a_mask, COsDeviceList& a_chosenDevices)
{
    bool hasNetwork = false;
    bool hasStaticip = false;
    for (const OsUsbFind& device : a_chosenDevices.Walk()) {
        const bool isNetwork =
            device.eosusbwire == OS_USBWIRE_ETHER || device.eosusbwire == OS_USBWIRE_WIFI;
        hasNetwork |= isNetwork && device.mdnsneeded != OS_MDNSNEEDED_FALSE;
        hasStaticip |= device.eosusbwire == OS_USBWIRE_STATICIP;
    }
    return a_mask &
           ~((hasNetwork ? 0u : OS_MONITORMASK_DNS) | (hasStaticip ? 0u : OS_MONITORMASK_STATICIP));
}

OsMonitorService::OsMonitorService(bool a_ignoresFilters, std::string* a_statusReport)
    : COsMonitor(OS_USBMONITORMODE_SERVICE)
{
    if (!m_hasListLock) {
        OS_LOG_ERROR("usbpnp>>> another vuscannerservice is running...");
        return;
    }
    if (m_supportedDevices.Load(true) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
        return;
    }
    if (!OsLoadFilters(m_chosenDevices, a_ignoresFilters, a_statusReport)) {
        OS_LOG_ERROR("usbpnp>>> FilterLoad failed...<%s>", a_statusReport->c_str());
        return;
    }
    m_isUsedByModels = true;
    m_searches = RemoveUnusedSearches(OsGetScannerKindsToMonitor(), m_chosenDevices);
    OS_LOG_DEBUG("usbpnp>>> monitoring for 0x%x...", m_searches);
    g_osScannerSearches = m_searches;
    if ((m_searches & OS_MONITORMASK_DNS) != 0) {
        m_dns = std::make_unique<COsDnsMonitor>(&m_supportedDevices);
    }
}

// Locks the device lists. Returns false if another scanner service uses them. Waits for up to three
// seconds, because that service may be about to end.
bool OsMonitorService::LockDeviceLists()
{
    constexpr int timeout = 3000; // milliseconds
    if (m_listLock.Open(OsScannerServiceFilePath("", "lists.lock").c_str(), OS_FILEOPEN_ALWAYS,
                        OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
        return false;
    }
    m_listLock.KeepFromForks();
    return m_listLock.Lock(0, 1, timeout, "OsMonitorService::LockLists", false, false) ==
           OS_STS_SUCCESS;
}

OsMonitorService::~OsMonitorService()
{
    MonitorStop();
    g_osScannerSearches = OS_MONITORMASK_NONE;
}

static void DeleteListFiles(COsDeviceList& a_chosenDevices)
{
    for (const char* const name : {"usb.list", "net.list", "nic.list", "*.pnp.list", "*.events"}) {
        // Without a list to write, UpdateFile deletes the files.
        std::ignore = COsDeviceList::UpdateFile(name, nullptr, {}, &a_chosenDevices);
    }
}

bool OsMonitorService::MonitorStart()
{
    if (!m_isUsedByModels) {
        return false; // the constructor has logged the reason
    }
    MonitorStop(); // also deletes the lists of a service that was killed
    COsDeviceList::ms_isUpdateFileArmed = true;
    m_connections.UpdatePnpListFiles();
    std::ignore = COsUsbPnpList().Open(); // creates pnp.list for other processes
    const bool isUsb =
        StartUsbSearch(); // if one search can't be started, the others are started anyway
    const bool isNetwork = StartNetworkSearch();
    const bool isStaticip = StartStaticIpSearch();
    return m_online.SetOnline() && isUsb && isNetwork && isStaticip;
}

bool OsMonitorService::StartUsbSearch()
{
    if ((m_searches & OS_MONITORMASK_USB) == 0) {
        return true;
    }
    m_usb = std::make_unique<COsUsbMonitor>(&m_supportedDevices);
    return m_usb->MonitorStart([this](const OsUsbFind& a_device) {
        m_connections.OnUsbDevice(a_device);
    }) == OS_STS_SUCCESS;
}

bool OsMonitorService::StartNetworkSearch()
{
    return m_dns == nullptr ||
           m_dns->MonitorStart("_scanner._tcp.local", [this](const OsUsbFind& a_device) {
               m_connections.OnNetworkDevice(a_device);
           });
}

bool OsMonitorService::StartStaticIpSearch()
{
    if ((m_searches & OS_MONITORMASK_STATICIP) == 0) {
        return true;
    }
    m_staticip = std::make_unique<COsStaticip>(m_chosenDevices, m_connections.GetConnectedDevices(),
                                               (m_searches & OS_MONITORMASK_DNS) == 0);
    return m_staticip->Start([this](const OsUsbFind& a_device) {
        m_connections.OnNetworkDevice(a_device);
    }) == OS_STS_SUCCESS;
}

// Goes offline first, so that clients notice the end of the service before the lists are deleted.
void OsMonitorService::MonitorStop()
{
    OS_LOG_DEBUG("COsMonitor::MonitorStop...");
    if (!m_hasListLock) {
        return; // the lists belong to another service
    }
    m_online.SetOffline();
    m_usb.reset();
    m_staticip.reset();
    if (m_dns != nullptr) {
        m_dns->MonitorStop();
    }
    m_connections.Clear();
    COsDeviceList::ms_isUpdateFileArmed = false;
    DeleteListFiles(m_chosenDevices);
}

OsPtr<COsDeviceList> OsMonitorService::GetDeviceSnapshot(bool a_onlyConnected, EOSUSBWIRE a_wire)
{
    constexpr unsigned network = OS_USBWIRE_ETHER | OS_USBWIRE_WIFI | OS_USBWIRE_STATICIP;
    if (a_onlyConnected) {
        return m_connections.GetConnectedDevices().GetSnapshot();
    }
    return (a_wire & network) == 0 ? COsMonitor::GetDeviceSnapshot(false, a_wire)
           : m_dns == nullptr      ? nullptr
                                   : m_dns->CacheGetSnapshot();
}

// ---- Network interfaces. m_dns is null if the network isn't searched.

std::optional<std::string> OsMonitorService::NicsGet()
{
    const char* const text = m_dns == nullptr ? nullptr : m_dns->NicsGet();
    return text == nullptr ? std::nullopt : std::optional<std::string>(text);
}

bool OsMonitorService::NicsSet(const char* a_first, const char* a_second)
{
    return m_dns != nullptr && m_dns->NicsSet(a_first, a_second);
}

bool OsMonitorService::NicsRevert(const char* a_file, const char* a_text)
{
    return m_dns != nullptr && m_dns->NicsRevert(a_file, a_text);
}

bool OsMonitorService::NicsScanSsid(const char* a_file, const char* a_text)
{
    return m_dns != nullptr && m_dns->NicsScanSsid(a_file, a_text);
}
