#include "os/monitor/os_monitorfollower.h"

#include "os/config/os_coscfg.h"

bool OsClientMonitor::MonitorStart()
{
    MonitorStop();
    m_notifier.Open();
    if (OsIsRunningInScannerService()) {
        m_programs.MonitorStart();
    }
    const bool isStarted = StartListWatch();
    if (!isStarted) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
    }
    return isStarted;
}

void OsClientMonitor::MonitorStop()
{
    OS_LOG_DEBUG("COsMonitor::MonitorStop...");
    m_notifier.Close();
    StopListWatch();
    m_programs.MonitorStop();
}
