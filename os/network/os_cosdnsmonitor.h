// COsDnsMonitor: monitors the scanners that announce themselves in the network, and writes them to
// the file "net.list".

#pragma once

#include <chrono>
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
    // The records of found scanners are completed with the data about their model in
    // a_supportedDevices, which may be null. a_browserPath and a_resolverPath are the system's
    // tools for finding scanners and addresses. If the tool for finding scanners reports nothing
    // for a_queryIntervalMs milliseconds, all scanners are queried again.
    explicit COsDnsMonitor(COsDeviceList* a_supportedDevices = nullptr,
                           std::string a_browserPath = "/usr/bin/avahi-browse",
                           std::string a_resolverPath = "/usr/bin/avahi-resolve-host-name",
                           int a_queryIntervalMs = 60'000);
    ~COsDnsMonitor() { MonitorStop(); }

    // Starts to search for scanners. Calls a_listener for each scanner that has appeared or
    // disappeared, one at a time. Returns false after a failure, or if a_services is empty. The
    // content of a_services isn't used: the service is always "_scanner._tcp".
    bool MonitorStart(const char* a_services, OsDeviceListener a_listener);
    void MonitorStop();

    // Returns copies of the records of all scanners, or null if there are none.
    OsPtr<COsDeviceList> CacheGetSnapshot() { return m_cache.GetSnapshot(); }

    // Not supported, because the system manages the network interfaces: returns null.
    static const char* NicsGet() { return nullptr; }
    // Not supported: returns false.
    static bool NicsSet(const char* a_first, const char* a_second);
    // Not supported: returns false.
    static bool NicsRevert(const char* a_first, const char* a_second);
    // If a_request is "UpdateList", updates the wireless networks in the file "nic.list". Doesn't
    // wait for the result. a_text is only written to the log. Always returns true.
    bool NicsScanSsid(const char* a_request, const char* a_text);

private:
    void Run();
    bool Listen();
    std::vector<std::string> ReadProgramOutput(const std::string& a_programPath,
                                               const char* a_options, const char* a_argument);
    bool EnsureIpv4Address(OsUsbFind* a_device);
    void UpdateScannersFromAvahiLine(std::string_view a_line);
    bool AreScannersOnInterfaceUsed(const std::string& a_interfaceName);
    void Add(OsUsbFind a_device);
    void Remove(const OsUsbFind& a_device);
    void OnBrowserEnd();
    void RemoveMissingScanners();
    void WriteScannerList();
    std::shared_ptr<COsDnsNics> GetNics();

    COsDeviceList* const m_supportedDevices;
    const std::string m_browserPath;
    const std::string m_resolverPath;
    const int m_queryIntervalMs;
    OsDeviceListener m_listener;
    COsDeviceList m_cache;
    OsPtr<COsThread> m_browser; // runs m_browserPath, which reports the scanners
    std::chrono::steady_clock::time_point m_removalTime; // see RemoveMissingScanners
    COsThread m_thread;

    OsMutex m_lock;
    std::shared_ptr<COsDnsNics> m_nics OS_GUARDED_BY(m_lock); // null while the monitor is stopped
};
