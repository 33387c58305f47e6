// COsDnsMonitor: the scanners that announce themselves in the network, as the device monitor
// follows them. It keeps "net.list".

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_cosdevicelist.h"
#include "os/process/os_costhread.h"

class COsDnsNics;

class COsDnsMonitor {
public:
    // a_known completes what the scanners say of themselves; it may be null. a_pause: milliseconds
    // between two looks at all of them.
    explicit COsDnsMonitor(COsDeviceList* a_known = nullptr,
                           std::string a_program = "/usr/bin/avahi-browse",
                           std::string a_resolver = "/usr/bin/avahi-resolve-host-name",
                           int a_pause = 60'000);
    ~COsDnsMonitor() { MonitorStop(); }

    // a_services: at least one name, such as "_scanner._tcp.local". a_listener hears of one scanner
    // after the other.
    bool MonitorStart(const char* a_services, OsDeviceListener a_listener);
    void MonitorStop();

    // Copies of all records; null when there are none.
    OsPtr<COsDeviceList> CacheGetSnapshot() { return m_cache.GetSnapshot(); }

    // The settings of the interfaces are the system's: nothing is given, nothing can be set.
    static const char* NicsGet() { return nullptr; }
    static bool NicsSet(const char* a_first, const char* a_second);
    static bool NicsRevert(const char* a_first, const char* a_second);
    // "UpdateList": nic.list shall tell which wireless networks there are now.
    bool NicsScanSsid(const char* a_request, const char* a_text);

private:
    void Run();
    bool Listen();
    std::vector<std::string> Ask(const std::string& a_program, const char* a_options,
                                 const char* a_name);
    bool FindAddress(OsUsbFind* a_device);
    void TakeLine(std::string_view a_line);
    bool IsOnOurNic(const std::string& a_name);
    void Add(OsUsbFind a_device);
    void Remove(const OsUsbFind& a_device);
    void RemoveAll();
    void WriteList();
    std::shared_ptr<COsDnsNics> GetNics();

    COsDeviceList* const m_known;
    const std::string m_program;
    const std::string m_resolver;
    const int m_pause;
    OsDeviceListener m_listener;
    COsDeviceList m_cache;
    OsPtr<COsThread> m_browser; // the program that listens for us
    COsThread m_thread;

    OsMutex m_lock;
    std::shared_ptr<COsDnsNics> m_nics OS_GUARDED_BY(m_lock); // while it runs
};
