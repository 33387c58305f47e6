// OsUsbPnpEntry: the entry of this process in pnp.list, which shows the device that the process
// uses. Also reads the entries of other processes.

#pragma once

#include <memory>

#include "os/base/os_mutex.h"
#include "os/device/os_cosusbpnplist.h"

class COsResource;

// The entry of a COsUsb in pnp.list. It is removed when this object is destroyed.
// AddDeviceToPnpList, GetSerialNumbersInPnpList and IsResourceAvailable open pnp.list if necessary.
// Add and Remove don't, and fail if pnp.list isn't open.
class OsUsbPnpEntry {
public:
    static constexpr const char* ms_noImplMessage = "m_posusbimpl is null...";

    // Adds an entry for a device to pnp.list. a_deviceConfig is the device configuration of the
    // device library, and a_friendlyName selects the device in it. a_deviceFileName becomes the
    // <devicefilename> of the entry.
    void AddDeviceToPnpList(const COsResource& a_deviceConfig, const char* a_deviceFileName,
                            const char* a_friendlyName, const char* a_serialNumber);
    EOSSTS Add(const char* a_entry); // replaces the entry
    void Remove();
    // Returns the serial numbers that pnp.list contained when it was last read. Each is followed by
    // a NUL, and an empty one ends the list.
    EOSSTS GetSerialNumbersInPnpList(char* a_buffer, unsigned a_size);
    // Checks whether a flatbed accessory is free (see COsUsbPnpList::IsResourceAvailable).
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);

private:
    EOSSTS Open(const char* a_entry) OS_REQUIRES(m_lock);

    OsMutex m_lock;
    std::unique_ptr<COsUsbPnpList> m_list OS_GUARDED_BY(m_lock);
};
