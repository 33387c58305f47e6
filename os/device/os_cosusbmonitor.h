// COsUsbMonitor: monitors which scanners are connected through USB.

#pragma once

#include "os/device/os_coslinuxudevadm.h"

class COsUsbMonitor {
public:
    // a_supportedDevices contains the supported models. Other devices are ignored.
    explicit COsUsbMonitor(COsDeviceList* a_supportedDevices) : m_udevadm(a_supportedDevices) {}

    // Starts to monitor USB. a_listener is called on a separate thread for each scanner that is
    // connected or disconnected. The scanners that are connected already are reported before this
    // function returns.
    EOSSTS MonitorStart(OsDeviceListener a_listener);
    void MonitorStop() { m_udevadm.MonitorStop(); }
    // Returns copies of the records of all connected scanners, or null if there are none.
    OsPtr<COsDeviceList> CacheGetSnapshot() { return m_cache.GetSnapshot(); }

private:
    OsDeviceListener m_listener;
    COsDeviceList m_cache;
    COsLinuxUdevadm m_udevadm; // declared last, so that it ends before m_cache is destroyed
};
