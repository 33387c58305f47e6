// The inside of COsUsbPnpList: the file, and what was last read of it.

#pragma once

#include "os/device/os_cosusbpnplist.h"
#include "os/device/os_slotfile.h"

class COsUsbPnpListImpl {
public:
    static constexpr const char* ms_missing = "usbpnp>>> m_posusbpnplistimpl is null...";

    EOSSTS Open(const char* a_entry = nullptr);
    EOSSTS Add(const char* a_entry);
    void Remove() { m_file.Release(); }
    EOSSTS Poll(std::string* a_change, bool a_isAll = true);
    EOSSTS GetDevices(std::vector<OsUsbFind>* a_devices, bool a_isOfOthers);
    EOSSTS Find(const OsUsbFind& a_device);
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);
    std::vector<std::string> PnpGetSerialNumbers();
    unsigned GetSlot(const char* a_entry);
    EOSSTS UpdateEvents(unsigned a_slot, const char* a_events);
    EOSSTS MonitorStart(std::function<void()> a_listener);
    void MonitorStop();

private:
    EOSSTS Read(const char* a_caller); // locks the file meanwhile
    void Changed() { m_listener(); }

    OsSlotFile m_file;
    std::function<void()> m_listener;
    OsPtr<COsFile> m_watch;
    uint64_t m_modified = 0; // at the last poll
    std::vector<std::string> m_slots;
    std::vector<std::string> m_polled; // at the last poll
    std::vector<bool> m_isReported;    // by slot
};
