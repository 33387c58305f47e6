// COsMonitor: what a program can ask, and say, of this computer's scanners. The scanner service,
// who chooses scanners, and programs that are told of them each have a kind of their own.

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "os/device/os_cosdevicelist.h"
#include "os/device/os_usbcallback.h"

struct OsMonitorUser {
    bool isLoggedIn = false;
    std::string sessionId;
    std::string name;
    bool operator==(const OsMonitorUser&) const = default;
};

struct OsMonitorOptions {
    EOSUSBMONITORMODE mode = OS_USBMONITORMODE_NONE;
    const char* filter = nullptr; // a <devicelist> to edit, or a client's <device>
    int (*callback)(const char* a_message, void* a_context) = nullptr; // of clients
    const void* context = nullptr;
    bool runsButtonPrograms = false;
    char* report = nullptr; // takes the <reportstatus> of a service
    unsigned reportSize = 0;
    bool skipsStaleFilters = false;
};

class COsMonitor {
public:
    // The kind that the mode asks for. Throws when there is no such mode.
    static std::unique_ptr<COsMonitor> Make(const OsMonitorOptions& a_options);
    virtual ~COsMonitor() = default;

    // False when something doesn't start. Starts again what runs; not from a callback.
    virtual bool MonitorStart() { return true; }
    virtual void MonitorStop() {}
    // Of a client: is told of changes of the connection, with an OsUsbCallback.
    virtual void SetCallback(EOSSTS (*)(void*), void*, COsUsb*) {}
    virtual void MonitorUserChanged(const OsMonitorUser&) {}

    // What this monitor knows itself: the scanners that are there, or with a_wire those that count.
    // With a_isFromFiles what the scanner service has found, while it runs. Null when there is
    // nothing.
    OsPtr<COsDeviceList> MonitorGetSnapshot(bool a_isFromFiles, bool a_isConnected,
                                            EOSUSBWIRE a_wire);
    COsDeviceList& Known() { return m_known; }

    // The computer's network interfaces. The service itself follows; who chooses scanners writes
    // his wish into the file that he names.
    virtual std::optional<std::string> NicsGet();
    virtual bool NicsSet(const char* a_first, const char* a_second);
    virtual bool NicsRevert(const char* a_file, const char* a_text);
    virtual bool NicsScanSsid(const char* a_file, const char* a_text);

protected:
    explicit COsMonitor(EOSUSBMONITORMODE a_mode) : m_mode(a_mode) {}
    virtual OsPtr<COsDeviceList> OwnSnapshot(bool a_isConnected, EOSUSBWIRE a_wire);
    virtual bool IsServiceOnline();

    COsDeviceList m_known;  // what the installed models support; empty: nobody has to know
    COsDeviceList m_chosen; // the scanners that count here, as users or models say

private:
    const EOSUSBMONITORMODE m_mode; // for the log
};
