// OsMonitorPnpClient: tells its program of the list that all models share, in which processes
// themselves list the scanners that they work with.

#pragma once

#include <memory>

#include "os/device/os_cosusbpnplist.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorlistener.h"

class OsMonitorPnpClient {
public:
    OsMonitorPnpClient(OsMonitorState& a_state, OsMonitorListener& a_listener,
                       bool a_runsButtonPrograms)
        : m_state(a_state), m_listener(a_listener), m_runsButtonPrograms(a_runsButtonPrograms)
    {
    }

    bool MonitorStart();
    void MonitorStop();

private:
    static EOSSTS ListChanged(void* a_file);
    void OnList();
    void OnDevice(const std::string& a_entry);
    void OnButton(const std::string& a_entry);
    void Tell(const char* a_event, const std::string& a_elements);

    OsMonitorState& m_state;
    OsMonitorListener& m_listener;
    const bool m_runsButtonPrograms;
    std::unique_ptr<COsUsbPnpList> m_list; // of whoever works for the listener, once it runs
};
