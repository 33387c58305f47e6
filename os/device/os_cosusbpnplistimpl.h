// The implementation of COsUsbPnpList: the file pnp.list, and its entries as last read.

#pragma once

#include "os/device/os_cosusbpnplist.h"
#include "os/device/os_slotfile.h"

class COsUsbPnpListImpl {
public:
    static constexpr const char* ms_noImplMessage = "usbpnp>>> m_posusbpnplistimpl is null...";

    EOSSTS Open(const char* a_entry = nullptr);
    EOSSTS Add(const char* a_entry);
    void Remove() { m_file.FreeOwnSlots(); }
    EOSSTS Poll(std::string* a_change, bool a_includesFeeders = true);
    EOSSTS GetDevices(std::vector<OsUsbFind>* a_devices, bool a_skipsDevicesOfThisProcess);
    EOSSTS Find(const OsUsbFind& a_device);
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);
    std::vector<std::string> PnpGetSerialNumbers();
    unsigned GetSlot(const char* a_entry);
    EOSSTS UpdateEvents(unsigned a_slot, const char* a_events);
    EOSSTS MonitorStart(std::function<void()> a_listener);
    void MonitorStop();

private:
    EOSSTS Read(const char* a_caller); // locks pnp.list while reading
    void OnFileChange() { m_listener(); }

    OsSlotFile m_file;
    std::function<void()> m_listener;
    OsPtr<COsFile> m_fileMonitor;
    uint64_t m_polledTime = 0;              // modification time of pnp.list at the last Poll
    std::vector<std::string> m_slots;       // as last read
    std::vector<std::string> m_polledSlots; // the slots at the last Poll, or at Open
    std::vector<bool> m_isReported;         // by slot; see OsCreatePnpChangeXml
};
