// COsUsbMonitor: the scanners on the USB cable, as the device monitor follows them.

#pragma once

#include "os/device/os_coslinuxudevadm.h"

class COsUsbMonitor {
public:
    explicit COsUsbMonitor(COsDeviceList* a_known) : m_known(a_known), m_udevadm(a_known) {}

    EOSSTS MonitorStart(OsDeviceListener a_listener);
    void MonitorStop() { m_udevadm.MonitorStop(); }
    // Null when there is nothing.
    OsPtr<COsDeviceList> CacheGetSnapshot() { return m_cache.GetSnapshot(); }

private:
    COsDeviceList* const m_known; // the models that count
    OsDeviceListener m_listener;
    COsDeviceList m_cache;
    COsLinuxUdevadm m_udevadm; // ends before the cache that it fills
};
