// COsUsbImpl: watches the device list of the scanner service. The list shows whether a network
// scanner was disconnected, was connected again, or has changed to another connection.

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"

// Watches the folder and not the file, because the service may delete the list and write a new one.
EOSSTS COsUsbImpl::WatchDeviceList()
{
    if (!m_watchesList || !m_isNetworkScanner || OsIsRunningInScannerService()) {
        return OS_STS_SUCCESS;
    }
    const std::string path = OsScannerListPath();
    const size_t slash = path.rfind('/');
    const EOSSTS status = m_listWatch.MonitorStart(
        "COsUsbImpl::OpenSocketAndDeviceLock(pnp.list)", path.substr(0, slash).c_str(),
        path.substr(slash + 1).c_str(), OnDeviceListChanged, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usb>>> MonitorStart failed...");
    }
    return status;
}

EOSSTS COsUsbImpl::OnDeviceListChanged(void* a_watch)
{
    if (auto* const self = static_cast<COsUsbImpl*>(OsGetMonitorCallbackArgument(a_watch))) {
        self->UpdateConnectionFromDeviceList(static_cast<COsFile*>(a_watch));
    }
    return OS_STS_SUCCESS;
}

// *a_listed is a record of the scanner in the device list. If the list also contains a record for
// the current connection a_wire, replaces *a_listed with that record. This avoids unnecessary
// changes of the connection, which would disturb a running scan.
static void PreferCurrentConnection(OsUsbProbeBase& a_probe, EOSUSBWIRE a_wire, OsUsbFind* a_listed)
{
    if (a_listed->eosusbwire == a_wire || COsCfg::GetLong(OS_CFGTAG_FORCE_ONLINE_IGNORE_WIRE, 0)) {
        return;
    }
    OsUsbFind other;
    for (bool isThere = a_probe.GetFirstOnline(&other); isThere;
         isThere = a_probe.GetNextOnline(&other)) {
        if (other.eosusbwire == a_wire) {
            *a_listed = other;
            return;
        }
    }
}

void COsUsbImpl::UpdateConnectionFromDeviceList(COsFile* a_watch)
{
    OsUsbProbeBase* probe = nullptr; // valid as long as this object exists
    {
        const OsGuard guard(m_lock);
        probe = m_isOpen ? m_probe.get() : nullptr;
    }
    OsUsbFind listed = {};
    if (probe == nullptr) {
        return;
    }
    if (!probe->Online(&listed, a_watch)) { // may take long, so m_lock isn't held
        return OnRemovedFromDeviceList();
    }
    OsGuard guard(m_lock);
    PreferCurrentConnection(*probe, m_scannerInfo.device.eosusbwire, &listed);
    const bool hasMoved = listed.eosusbwire != OS_USBWIRE_UNDEFINED &&
                          listed.eosusbwire != m_scannerInfo.device.eosusbwire;
    if (!hasMoved) {
        COsDeviceList::Update(&m_scannerInfo.device, &listed); // the address may have changed
    }
    guard.Unlock();
    constexpr int connectedAgain = 3;
    if (hasMoved) {
        Reopen(listed);
    } else {
        std::ignore =
            m_isConnected ? CallConnectionChangeCallback(connectedAgain) : Reconnect(false);
    }
}

// Handles a scanner that is no longer listed.
void COsUsbImpl::OnRemovedFromDeviceList()
{
    OnConnectionLost(nullptr);
    // If the device library is waiting for events, OnConnectionLost doesn't release the locks on
    // the scanner. Release them here, so that other processes can use the scanner in the meantime.
    // Reconnect locks the scanner again.
    const OsGuard guard(m_lock);
    if (m_lockCount > 0 && !m_isConnected && !m_isOpening) {
        m_locksAfterReconnect = true;
        ReleaseAllScannerLocks();
    }
}

// Opens the scanner on another connection. The device library is notified that the scanner was
// disconnected and connected again. If the scanner can't be opened, UpdateConnectionFromDeviceList
// tries again after the next change of the device list.
void COsUsbImpl::Reopen(const OsUsbFind& a_device)
{
    OnRemovedFromDeviceList();
    OsGuard guard(m_lock);
    const EOSSTS moved = SelectScannerOnNewConnection(a_device);
    guard.Unlock();
    if (moved != OS_STS_SUCCESS || Reconnect(false) != OS_STS_SUCCESS) {
        return;
    }
    guard.Relock();
    const bool hasEvents = m_pipes[OS_USBPIPE_INTERRUPT].endpoint != 0;
    guard.Unlock();
    if (hasEvents) {
        std::ignore = m_interrupt.Start(); // logs failures
    }
}

// Selects the scanner on its new connection, but doesn't open it yet.
EOSSTS COsUsbImpl::SelectScannerOnNewConnection(const OsUsbFind& a_device)
{
    for (int i = 0; m_isOpening && i < 50; ++i) {
        Sleep(100); // another thread is still opening the scanner on its old connection
    }
    if (m_isOpening || m_isClosing || !m_isOpen) {
        return OS_STS_BUSY;
    }
    Disconnect();
    ReleaseAllScannerLocks();
    Select(a_device);
    m_isConnected = false;
    m_devid = 0;
    m_openRequest.device = m_scannerInfo.device;
    SelectPipesToOpen(); // some pipes exist only on USB
    for (PipeSettings& pipe : m_settings) {
        pipe.timeout = GetDefaultTimeoutMs(OS_USBPIPE_UNDEFINED);
    }
    return OS_STS_SUCCESS;
}
