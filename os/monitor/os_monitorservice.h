// OsMonitorService: in the scanner service, everybody who looks for scanners, and the files from
// which all other processes learn of them.

#pragma once

#include <memory>

#include "os/monitor/os_monitorconnections.h"
#include "os/device/os_monitormask.h"
#include "os/monitor/os_staticip.h"

class COsDnsMonitor;
class COsUsbMonitor;

class OsMonitorService {
public:
    // Reads the models and filters. a_report takes a <reportstatus>.
    OsMonitorService(OsMonitorState& a_state, bool a_skipsStaleFilters, std::string* a_report);
    ~OsMonitorService();

    bool MonitorStart();
    void MonitorStop();

private:
    bool StartUsb();
    bool StartNetwork();
    bool StartStaticip();

    OsMonitorState& m_state;
    OsMonitorConnections m_connections;
    bool m_isNeeded = false;               // by the installed models
    unsigned m_mask = OS_MONITORMASK_NONE; // what is looked for

    // Their threads use all of the above.
    std::unique_ptr<COsUsbMonitor> m_usb;
    std::unique_ptr<COsDnsMonitor> m_dns;
    std::unique_ptr<COsStaticip> m_staticip;
};
