// OsMonitorFollower: the monitor of a program that hears of scanners. Each kind follows a list of
// its own; this one itself none.

#pragma once

#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorlistener.h"
#include "os/monitor/os_monitorprograms.h"

class OsMonitorFollower : public COsMonitor {
public:
    OsMonitorFollower(EOSUSBMONITORMODE a_mode, OsMonitorListener::Callback a_callback,
                      void* a_context)
        : COsMonitor(a_mode), m_listener(a_callback, a_context)
    {
    }

    bool MonitorStart() final;
    void MonitorStop() final; // also at the end of each kind
    void MonitorUserChanged(const OsMonitorUser& a_user) final
    {
        m_listener.SetUserName(a_user.name);
    }

protected:
    virtual bool Follow() { return true; }
    virtual void Unfollow() {}

    OsMonitorListener m_listener;

private:
    OsMonitorPrograms m_programs; // only in the scanner service's own program
};
