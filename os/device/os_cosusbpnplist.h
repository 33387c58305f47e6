// COsUsbPnpList: what processes tell each other of their scanners. Each that drives or serves one
// has an entry in the file pnp.list as long as it lives.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/device/os_usbfind.h"

class COsUsbPnpListImpl;

// Open, then anything else, from one thread at a time. An entry is a <device>, as
// COsDeviceList::CreateDeviceList writes it for a pnp list.
class OS_EXPORT COsUsbPnpList {
public:
    COsUsbPnpList();
    ~COsUsbPnpList();

    EOSSTS Open(const char* a_entry = nullptr); // null: only to read
    EOSSTS Add(const char* a_entry);            // in place of the one before
    void Remove();

    // What has changed since the last call, as a <pnpchange>, or an empty text; the first time all
    // that is there. Without a_isAll only what concerns flatbeds, and an unchanged file isn't read.
    EOSSTS Poll(std::string* a_change, bool a_isAll = true);
    // All that are there, or only what other processes tell of.
    EOSSTS GetDevices(std::vector<OsUsbFind>* a_devices, bool a_isOfOthers);
    // OS_STS_FILENOTFOUND: it isn't listed.
    EOSSTS Find(const OsUsbFind& a_device);
    // An accessory that scanners share: OS_STS_BUSY while one of them has it, OS_STS_FILENOTFOUND
    // when there is none of that name.
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);
    std::vector<std::string> PnpGetSerialNumbers(); // as last read
    // The first entry with this one's vendor, product or serial number; 0: there is none.
    unsigned GetSlot(const char* a_entry);
    // Buttons that were pressed: "<events>...</events>", or an empty text.
    EOSSTS UpdateEvents(unsigned a_slot, const char* a_events);

    // Calls once at once, then after each change.
    EOSSTS MonitorStart(std::function<void()> a_listener);
    void MonitorStop();

private:
    OsPtr<COsUsbPnpListImpl> m_impl;
};
