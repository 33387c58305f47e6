// OsMonitorService: the monitor of the scanner service. It searches for scanners, and writes the
// files from which other processes learn about them.

#pragma once

#include "os/device/os_cosmonitoronline.h"
#include "os/device/os_monitormask.h"
#include "os/monitor/os_monitorconnections.h"
#include "os/monitor/os_staticip.h"

class COsDnsMonitor;
class COsUsbMonitor;

class OsMonitorService final : public COsMonitor {
public:
    // Reads the supported devices and the filters; see OsLoadFilters for a_ignoresFilters.
    // *a_statusReport receives a <reportstatus> element. If another scanner service is running,
    // *a_statusReport isn't changed, and MonitorStart will fail.
    OsMonitorService(bool a_ignoresFilters, std::string* a_statusReport);
    ~OsMonitorService() override;

    bool MonitorStart() override;
    void MonitorStop() override;
    void MonitorUserChanged(const OsMonitorUser& a_user) override
    {
        m_connections.GetButtonMonitors().MonitorUserChanged(a_user);
    }
    std::optional<std::string> NicsGet() override;
    bool NicsSet(const char* a_first, const char* a_second) override;
    bool NicsRevert(const char* a_file, const char* a_text) override;
    bool NicsScanSsid(const char* a_file, const char* a_text) override;

private:
    OsPtr<COsDeviceList> GetDeviceSnapshot(bool a_onlyConnected, EOSUSBWIRE a_wire) override;
    bool IsServiceRunning() override { return m_online.IsOnline(); }
    bool LockDeviceLists();
    bool StartUsbSearch();
    bool StartNetworkSearch();
    bool StartStaticIpSearch();

    COsFile m_listLock;                           // locked while this service uses the device lists
    const bool m_hasListLock = LockDeviceLists(); // false if another scanner service is running
    COsMonitorOnline m_online;
    OsMonitorConnections m_connections{m_supportedDevices, m_chosenDevices};
    bool m_isUsedByModels = false;             // an installed model uses the scanner service
    unsigned m_searches = OS_MONITORMASK_NONE; // the searches to run

    // The members from here on are declared last, because their threads use the members above.
    std::unique_ptr<COsUsbMonitor> m_usb;
    std::unique_ptr<COsDnsMonitor> m_dns;
    std::unique_ptr<COsStaticip> m_staticip;
};
