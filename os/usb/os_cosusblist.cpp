// The scanner service's list tells of scanners in the network: they go, come back, and move to
// another connection.

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"

// The folder is watched, since the service may delete the list and write a new one.
EOSSTS COsUsbImpl::WatchList()
{
    if (!m_followsList || !m_isNetwork || OsIsScannerService()) {
        return OS_STS_SUCCESS;
    }
    const std::string path = OsScannerList();
    const size_t slash = path.rfind('/');
    const EOSSTS status = m_listWatch.MonitorStart(
        "COsUsbImpl::OpenSocketAndDeviceLock(pnp.list)", path.substr(0, slash).c_str(),
        path.substr(slash + 1).c_str(), OnListChange, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usb>>> MonitorStart failed...");
    }
    return status;
}

EOSSTS COsUsbImpl::OnListChange(void* a_file)
{
    if (auto* const self = static_cast<COsUsbImpl*>(OsMonitorOwner(a_file))) {
        self->OnList(static_cast<COsFile*>(a_file));
    }
    return OS_STS_SUCCESS;
}

// A scanner that is listed on several connections stays where it is: a scan isn't disturbed.
static void PreferWire(OsUsbProbeVariant& a_probe, EOSUSBWIRE a_wire, OsUsbFind* a_listed)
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

void COsUsbImpl::OnList(COsFile* a_watch)
{
    OsUsbProbeVariant* probe = nullptr; // lives as long as the transport
    {
        const OsGuard guard(m_lock);
        probe = m_isOpen ? m_probe.get() : nullptr;
    }
    OsUsbFind listed = {};
    if (probe == nullptr) {
        return;
    }
    if (!probe->Online(&listed, a_watch)) { // takes its time
        return OnUnlisted();
    }
    OsGuard guard(m_lock);
    PreferWire(*probe, m_info.device.eosusbwire, &listed);
    const bool hasMoved =
        listed.eosusbwire != OS_USBWIRE_UNDEFINED && listed.eosusbwire != m_info.device.eosusbwire;
    if (!hasMoved) {
        COsDeviceList::Update(&m_info.device, &listed); // perhaps it has another address now
    }
    guard.Unlock();
    constexpr int connectedAgain = 3;
    if (hasMoved) {
        Reopen(listed);
    } else {
        std::ignore = m_isConnected ? Tell(connectedAgain) : Reconnect(false);
    }
}

// Who waits for events has kept the lock: others may have it meanwhile.
void COsUsbImpl::OnUnlisted()
{
    OnLost(nullptr);
    const OsGuard guard(m_lock);
    if (m_lockCount > 0 && !m_isConnected && !m_isOpening) {
        m_isLockOwed = true;
        GiveUpLock();
    }
}

// The client sees his scanner go and come back. Where that fails, the next request or the next
// change of the list tries again.
void COsUsbImpl::Reopen(const OsUsbFind& a_device)
{
    OnUnlisted();
    OsGuard guard(m_lock);
    const EOSSTS moved = Move(a_device);
    guard.Unlock();
    if (moved != OS_STS_SUCCESS || Reconnect(false) != OS_STS_SUCCESS) {
        return;
    }
    guard.Relock();
    const bool hasEvents = m_pipes[OS_USBPIPE_INTERRUPT].endpoint != 0;
    guard.Unlock();
    if (hasEvents) {
        std::ignore = m_interrupt.Start(); // it logs
    }
}

EOSSTS COsUsbImpl::Move(const OsUsbFind& a_device)
{
    for (int i = 0; m_isOpening && i < 50; ++i) {
        Sleep(100); // a request connects to where it was
    }
    if (m_isOpening || m_isClosing || !m_isOpen) {
        return OS_STS_BUSY;
    }
    Disconnect();
    GiveUpLock();
    Select(a_device);
    m_isConnected = false;
    m_devid = 0;
    m_request.device = m_info.device;
    ChoosePipes(); // some are only for the cable
    for (PipeSettings& pipe : m_settings) {
        pipe.timeout = DefaultTimeout(OS_USBPIPE_UNDEFINED);
    }
    return OS_STS_SUCCESS;
}
