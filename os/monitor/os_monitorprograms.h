// OsMonitorPrograms: starts what the users want the buttons of their scanners to start. Only the
// scanner service's own program does, where it runs at a user's desktop.

#pragma once

#include <map>
#include <string>

#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"

class OsMonitorPrograms {
public:
    void MonitorStart();
    void MonitorStop() { m_events.MonitorStop(); }

private:
    void OnEvents();

    OsMutex m_lock; // of those who look for events
    std::map<std::string, std::string> m_started OS_GUARDED_BY(m_lock); // the last one of each file
    COsFile m_events;
};
