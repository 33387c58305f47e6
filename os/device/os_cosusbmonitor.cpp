#include "os/device/os_cosusbmonitor.h"

#include "os/device/os_usbpresent.h"

EOSSTS COsUsbMonitor::MonitorStart(OsDeviceListener a_listener)
{
    m_listener = std::move(a_listener);
    if (!m_udevadm.MonitorStart(OS_USBWIRE_USB, &m_cache, m_listener)) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
