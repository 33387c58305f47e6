// OsMonitorClient: tells its program what the scanner service writes for the clients of this model.

#pragma once

#include "os/device/os_cosusbnewpnplist.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorlistener.h"

class OsMonitorClient {
public:
    OsMonitorClient(OsMonitorState& a_state, OsMonitorListener& a_listener)
        : m_state(a_state), m_listener(a_listener)
    {
    }

    bool MonitorStart();
    void MonitorStop() { m_service.MonitorStop(); }
    // Is told of connections, too, with an OsUsbCallback.
    void SetCallback(EOSSTS (*a_callback)(void*), void* a_context, COsUsb* a_device);

private:
    static void ServiceChanged(void* a_self, const char* a_events);
    void OnList();
    void OnConnected(const OsUsbFind& a_device);
    void OnDisconnected(const OsUsbFind& a_device);
    void OnEvent(const std::string& a_text);
    void TellInstaller();
    void TellMonitoring();
    void TellConnection(EOSUSBCONNECTION a_connection);

    OsMonitorState& m_state;
    OsMonitorListener& m_listener;

    OsMutex m_lock;
    EOSSTS (*m_callback)(void*) OS_GUARDED_BY(m_lock) = nullptr;
    void* m_context OS_GUARDED_BY(m_lock) = nullptr;
    COsUsb* m_device OS_GUARDED_BY(m_lock) = nullptr;

    // Of whoever works for the listener.
    bool m_isOfOthers = false; // the scanner serves one computer at a time, and now another one
    bool m_isMonitoringTold = false;
    bool m_isInstallerTold = false;

    COsUsbNewPnpList m_service; // its threads use all of the above
};
