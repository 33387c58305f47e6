// COsDnsMonitor: the scanners that announce themselves in the network, as the device monitor
// follows them.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "os/device/os_cosdevicelist.h"
#include "os/network/os_cosdnsnics.h"
#include "os/process/os_costhread.h"

class COsDnsMonitor {
public:
    // Gets the record with its action. One call at a time; no lock is held.
    using Callback = COsDeviceList::Callback;

    // What the list tells of the models completes what the scanners say. It may be null.
    explicit COsDnsMonitor(COsDeviceList* a_known = nullptr) : m_known(a_known) {}
    ~COsDnsMonitor() { MonitorStop(); }

    // a_services: names such as "_scanner._tcp.local", with commas between them.
    bool MonitorStart(const char* a_services, Callback a_callback, void* a_argument);
    void MonitorStop();

    // Copies of all records; null when there are none.
    OsPtr<COsDeviceList> CacheGetSnapshot() { return m_cache.GetSnapshot(); }

    // The interfaces. Here the system itself looks after them: only the search for wireless networks
    // does something, and its result is true in any case.
    const char* NicsGet() { return nullptr; }
    bool NicsSet(const char* a_first, const char* a_second);
    bool NicsRevert(const char* a_first, const char* a_second);
    bool NicsScanSsid(const char* a_request, const char* a_text);

private:
    void Run();

    COsDeviceList* const m_known;
    Callback m_callback = nullptr;
    void* m_argument = nullptr;
    COsDeviceList m_cache;
    OsPtr<COsDnsNics> m_nics; // while it runs
    COsThread m_browser;      // the program that listens for us
    COsThread m_thread;
};
