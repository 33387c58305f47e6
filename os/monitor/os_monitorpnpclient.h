// OsMonitorPnpClient: the monitor of a client that reads pnp.list. All models share this file, in
// which processes list the scanners that they use.

#pragma once

#include <memory>

#include "os/device/os_cosusbpnplist.h"
#include "os/monitor/os_monitorfollower.h"

class OsMonitorPnpClient final : public OsClientMonitor {
public:
    OsMonitorPnpClient(OsClientNotifier::Callback a_callback, void* a_context,
                       bool a_runsButtonPrograms)
        : OsClientMonitor(OS_USBMONITORMODE_CALLBACK, a_callback, a_context),
          m_runsButtonPrograms(a_runsButtonPrograms)
    {
    }
    ~OsMonitorPnpClient() override { MonitorStop(); }

private:
    bool StartListWatch() override;
    void StopListWatch() override;
    void OnListChanged();
    void HandleDevice(const std::string& a_entry);
    void HandleButton(const std::string& a_entry);
    void SendEvent(const char* a_event, const std::string& a_elements);

    const bool m_runsButtonPrograms;
    // Reads pnp.list, the list that this monitor watches. Created by StartListWatch.
    std::unique_ptr<COsUsbPnpList> m_list;
};
