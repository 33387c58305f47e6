#include "os/monitor/os_monitorfollower.h"

#include "os/config/os_coscfg.h"

bool OsMonitorFollower::MonitorStart()
{
    MonitorStop();
    m_listener.Open();
    if (OsIsScannerService()) {
        m_programs.MonitorStart();
    }
    const bool isStarted = Follow();
    if (!isStarted) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
    }
    return isStarted;
}

void OsMonitorFollower::MonitorStop()
{
    OS_LOG_DEBUG("COsMonitor::MonitorStop...");
    m_listener.Close();
    Unfollow();
    m_programs.MonitorStop();
}
