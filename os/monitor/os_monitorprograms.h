// OsMonitorPrograms: starts what the users want the buttons of their scanners to start. Only the
// scanner service's own program does, where it runs at a user's desktop.

#pragma once

#include "os/file/os_cosfile.h"

class OsMonitorPrograms {
public:
    void MonitorStart();
    void MonitorStop() { m_events.MonitorStop(); }

private:
    void OnEvents();

    COsFile m_events;
};
