// OsClientMonitor: the base class of monitors that report scanners to a client. Each derived
// class watches a different device list. OsClientMonitor itself watches none.

#pragma once

#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorlistener.h"
#include "os/monitor/os_monitorprograms.h"

class OsClientMonitor : public COsMonitor {
public:
    OsClientMonitor(EOSUSBMONITORMODE a_mode, OsClientNotifier::Callback a_callback,
                    void* a_context)
        : COsMonitor(a_mode), m_notifier(a_callback, a_context)
    {
    }

    bool MonitorStart() final;
    // Destructors of derived classes must call this, because it calls the virtual function
    // StopListWatch.
    void MonitorStop() final;
    void MonitorUserChanged(const OsMonitorUser& a_user) final
    {
        m_notifier.SetUserName(a_user.name);
    }

protected:
    // Starts to watch the device list. Returns false after a failure.
    virtual bool StartListWatch() { return true; }
    // Stops watching the device list.
    virtual void StopListWatch() {}

    OsClientNotifier m_notifier;

private:
    OsButtonPrograms m_programs; // only started in the scanner service's own program
};
