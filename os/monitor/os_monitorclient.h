// OsMonitorClient: the monitor of a client of the scanner service. It reports connected scanners
// and pressed buttons to the client, as the service writes them into the files for this driver's
// model.

#pragma once

#include "os/device/os_cosusbnewpnplist.h"
#include "os/monitor/os_monitorfollower.h"

class OsMonitorClient final : public OsClientMonitor {
public:
    using OsClientMonitor::OsClientMonitor;
    ~OsMonitorClient() override { MonitorStop(); }

    void SetConnectionCallback(EOSSTS (*a_callback)(void*), void* a_context,
                               COsUsb* a_device) override;

private:
    bool StartListWatch() override;
    void StopListWatch() override { m_serviceFiles.MonitorStop(); }
    void OnListChanged();
    void OnConnected(const OsUsbFind& a_device);
    void OnDisconnected(const OsUsbFind& a_device);
    void OnEvent(const std::string& a_text);
    void ReportRunningInstaller();
    void ReportMonitoringOnce();
    void SendEvent(const std::string& a_event, const std::string& a_elements = {});
    void CallConnectionChangeCallback(EOSUSBCONNECTION a_connection);

    OsMutex m_lock;
    EOSSTS (*m_callback)(void*) OS_GUARDED_BY(m_lock) = nullptr;
    void* m_context OS_GUARDED_BY(m_lock) = nullptr;
    COsUsb* m_device OS_GUARDED_BY(m_lock) = nullptr;

    // The members from here to m_isInstallerReported need no lock. While the device list is
    // watched, they are only used by functions that m_notifier calls one after another.
    bool m_isOwnedByOtherComputer = false; // see OsIsOwnedByOtherComputer
    bool m_isMonitoringReported = false;
    bool m_isInstallerReported = false;

    COsUsbNewPnpList m_serviceFiles; // declared last, because its threads use the members above
};
