// This process in pnp.list: the device that it works with, and what it asks of the others.

#pragma once

#include <memory>

#include "os/base/os_mutex.h"
#include "os/device/os_cosusbpnplist.h"

class COsResource;

// The list is opened by whoever needs it first. An entry stays as long as this object.
class OsUsbPnpEntry {
public:
    static constexpr const char* ms_missing = "m_posusbimpl is null...";

    // Lists a device of a device library: the one with this friendly name in its configuration.
    void Announce(const COsResource& a_deviceConfig, const char* a_deviceFileName,
                  const char* a_friendlyName, const char* a_serialNumber);
    EOSSTS Add(const char* a_entry); // in place of the one before
    void Remove();
    // Each with its NUL, and an empty one at the end.
    EOSSTS GetSerialNumbers(char* a_buffer, unsigned a_size);
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);

private:
    EOSSTS Open(const char* a_entry) OS_REQUIRES(m_lock);

    OsMutex m_lock;
    std::unique_ptr<COsUsbPnpList> m_list OS_GUARDED_BY(m_lock);
};
