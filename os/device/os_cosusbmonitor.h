// COsUsbMonitor: the scanners on the USB cable, as the device monitor follows them.

#pragma once

#include "os/device/os_coslinuxudevadm.h"

class COsUsbMonitor {
public:
    using Callback = COsLinuxUdevadm::Callback;

    explicit COsUsbMonitor(COsDeviceList* a_known) : m_known(a_known), m_udevadm(a_known) {}

    EOSSTS MonitorStart(Callback a_callback, void* a_argument);
    void MonitorStop() { m_udevadm.MonitorStop(); }

    // Makes the cache equal to what is there, as somebody else has found it.
    void UpdateCache(COsDeviceList* a_present);
    // Null when there is nothing.
    OsPtr<COsDeviceList> CacheGetSnapshot() { return m_cache.GetSnapshot(); }

private:
    COsDeviceList* const m_known; // the models that count
    Callback m_callback = nullptr;
    void* m_argument = nullptr;
    COsDeviceList m_cache;
    COsLinuxUdevadm m_udevadm; // ends before the cache that it fills
};
