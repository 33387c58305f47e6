#include "os/monitor/os_monitorservice.h"

#include "os/device/os_cosusbmonitor.h"
#include "os/device/os_cosusbpnplist.h"
#include "os/monitor/os_cosmonitorcache.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/network/os_cosdnsmonitor.h"

// What the filters let us leave out: scanners are only looked for where users have chosen some.
static unsigned RestrictMask(unsigned a_mask, COsDeviceList& a_filter)
{
    bool hasNetwork = false;
    bool hasStaticip = false;
    for (const OsUsbFind& device : a_filter.Walk()) {
        const bool isNetwork =
            device.eosusbwire == OS_USBWIRE_ETHER || device.eosusbwire == OS_USBWIRE_WIFI;
        hasNetwork |= isNetwork && device.mdnsneeded != OS_MDNSNEEDED_FALSE;
        hasStaticip |= device.eosusbwire == OS_USBWIRE_STATICIP;
    }
    return a_mask &
           ~((hasNetwork ? 0u : OS_MONITORMASK_DNS) | (hasStaticip ? 0u : OS_MONITORMASK_STATICIP));
}

OsMonitorService::OsMonitorService(OsMonitorState& a_state, bool a_skipsStaleFilters,
                                   std::string* a_report)
    : m_state(a_state), m_connections(a_state)
{
    if (m_state.known.Load(true) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
        return;
    }
    if (!OsFilterLoad(m_state, a_skipsStaleFilters, a_report)) {
        OS_LOG_ERROR("usbpnp>>> FilterLoad failed...<%s>", a_report->c_str());
        return;
    }
    m_isNeeded = true;
    m_mask = RestrictMask(OsChooseMonitorMask(), m_state.filter);
    OS_LOG_DEBUG("usbpnp>>> monitoring for 0x%x...", m_mask);
    g_osMonitorMask = m_mask;
    if ((m_mask & OS_MONITORMASK_DNS) != 0) {
        m_dns = std::make_unique<COsDnsMonitor>(&m_state.known);
        m_state.network = m_dns.get();
    }
}

OsMonitorService::~OsMonitorService()
{
    MonitorStop();
    m_state.network = nullptr;
    g_osMonitorMask = OS_MONITORMASK_NONE;
}

static void DeleteListFiles(COsDeviceList& a_filter)
{
    for (const char* const name : {"usb.list", "net.list", "nic.list", "*.pnp.list", "*.events"}) {
        std::ignore = COsDeviceList::UpdateFile(name, nullptr, {}, &a_filter); // perhaps none
    }
}

bool OsMonitorService::MonitorStart()
{
    if (!m_isNeeded) {
        return false; // said already
    }
    MonitorStop(); // a service that was killed has left its lists
    COsDeviceList::ms_isUpdateFileArmed = true;
    m_connections.UpdatePnpListFiles();
    std::ignore = COsUsbPnpList().Open(); // it shall be there for those who write into it
    const bool isUsb = StartUsb();        // whoever fails, the others go on
    const bool isNetwork = StartNetwork();
    const bool isStaticip = StartStaticip();
    m_state.online.SetOnline();
    return isUsb && isNetwork && isStaticip && m_state.online.IsOnline();
}

bool OsMonitorService::StartUsb()
{
    if ((m_mask & OS_MONITORMASK_USB) == 0) {
        return true;
    }
    m_usb = std::make_unique<COsUsbMonitor>(&m_state.known);
    return m_usb->MonitorStart(OsMonitorConnections::CallbackUsb, &m_connections) == OS_STS_SUCCESS;
}

bool OsMonitorService::StartNetwork()
{
    return m_dns == nullptr ||
           m_dns->MonitorStart("_scanner._tcp.local", OsMonitorConnections::CallbackDns,
                               &m_connections);
}

bool OsMonitorService::StartStaticip()
{
    if ((m_mask & OS_MONITORMASK_STATICIP) == 0) {
        return true;
    }
    m_staticip = std::make_unique<COsStaticip>(m_state.filter, m_state.connected,
                                               (m_mask & OS_MONITORMASK_DNS) == 0);
    return m_staticip->Start(OsMonitorConnections::CallbackDns, &m_connections) == OS_STS_SUCCESS;
}

// The clients hear first that there is no service any more.
void OsMonitorService::MonitorStop()
{
    m_state.online.SetOffline();
    m_usb.reset();
    m_staticip.reset();
    if (m_dns != nullptr) {
        m_dns->MonitorStop();
    }
    m_connections.Clear();
    COsDeviceList::ms_isUpdateFileArmed = false;
    DeleteListFiles(m_state.filter);
}
