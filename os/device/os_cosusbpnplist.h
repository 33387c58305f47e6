// COsUsbPnpList: the file pnp.list, in which processes list their scanners for other processes. A
// process that uses or serves a scanner has an entry in this file as long as it runs.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/device/os_usbfind.h"

class COsUsbPnpListImpl;

// Reads and changes pnp.list. Call Open before any other function. Only one thread at a time may
// use an object.
//
// An entry of pnp.list is a <device> element, as COsDeviceList::CreateDeviceList writes it with the
// option isPnpList.
class OS_EXPORT COsUsbPnpList {
public:
    COsUsbPnpList();
    ~COsUsbPnpList();

    EOSSTS Open(const char* a_entry = nullptr); // null: only read pnp.list
    EOSSTS Add(const char* a_entry);            // replaces this object's previous entry
    void Remove();                              // removes this object's entry

    // *a_change receives a <pnpchange> element with the devices that were connected or disconnected
    // since the last call, and the pressed buttons. It is empty if nothing has changed. The first
    // call returns all listed devices as connected.
    //
    // If a_includesFeeders is false, feeders that were connected or disconnected are omitted, and
    // the first call returns only the changes since Open.
    EOSSTS Poll(std::string* a_change, bool a_includesFeeders = true);
    // Appends the listed devices to a_devices. If a_skipsDevicesOfThisProcess is true, omits the
    // devices that this process has added to pnp.list.
    EOSSTS GetDevices(std::vector<OsUsbFind>* a_devices, bool a_skipsDevicesOfThisProcess);
    // Returns OS_STS_SUCCESS if pnp.list contains an entry for a_device, and OS_STS_FILENOTFOUND if
    // it doesn't. Returns OS_STS_BUSY if pnp.list can't be read.
    EOSSTS Find(const OsUsbFind& a_device);
    // Returns OS_STS_SUCCESS if a flatbed accessory is free, OS_STS_BUSY if a scanner uses it or
    // pnp.list can't be read, and OS_STS_FILENOTFOUND if pnp.list doesn't contain the accessory.
    // a_deviceFileName is the accessory's <devicefilename>.
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);
    std::vector<std::string> PnpGetSerialNumbers(); // from the last read of pnp.list
    // Returns the number of the first slot in pnp.list (see OsSlotFile) whose entry matches
    // a_entry. An entry matches if at least one of these is equal: the vendor, the product or the
    // serial number. Returns 0 if no entry matches.
    unsigned GetSlot(const char* a_entry);
    // Replaces the events in the entry of a slot (see GetSlot). a_events is an <events> element
    // with the buttons that were pressed, or an empty string.
    EOSSTS UpdateEvents(unsigned a_slot, const char* a_events);

    // Calls a_listener once before returning, then on another thread after each change of pnp.list.
    EOSSTS MonitorStart(std::function<void()> a_listener);
    void MonitorStop();

private:
    OsPtr<COsUsbPnpListImpl> m_impl;
};
