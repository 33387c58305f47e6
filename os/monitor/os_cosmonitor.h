// COsMonitor: which scanners there are for the users of this computer. One class for the scanner
// service, which finds out, and for its clients, who are told.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosmonitoronline.h"
#include "os/device/os_usbcallback.h"

class COsDnsMonitor;
class COsMonitorCacheMgr;

struct OsMonitorUser {
    bool isLoggedIn = false;
    std::string sessionId;
    std::string name;
    bool operator==(const OsMonitorUser&) const = default;
};

// What the parts of a monitor share. The lists and the caches have locks of their own; none of them
// is held while somebody is called.
struct OsMonitorState {
    explicit OsMonitorState(EOSUSBMONITORMODE a_mode);
    ~OsMonitorState();
    std::string UserName();
    void SetUserName(const std::string& a_name);

    const EOSUSBMONITORMODE mode;
    std::string filterFolder; // where the choices of the users are kept; empty: nowhere
    std::string legacyFilterFolder;

    COsDeviceList known;     // what the installed models support
    COsDeviceList filter;    // the scanners that users have chosen
    COsDeviceList connected; // those of them that are there: on usb, ether, wifi, static addresses

    OsMutex lock;
    std::vector<std::string> folders OS_GUARDED_BY(lock); // the models of the chosen scanners
    OsMonitorUser user OS_GUARDED_BY(lock);

    COsMonitorOnline online;
    COsDnsMonitor* network = nullptr; // of a service that looks for scanners there
    // One for each scanner that is looked after. They end first.
    std::unique_ptr<COsMonitorCacheMgr> caches;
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

class OsMonitorClient;
class OsMonitorListener;
class OsMonitorPnpClient;
class OsMonitorPrograms;
class OsMonitorService;

class COsMonitor {
public:
    explicit COsMonitor(const OsMonitorOptions& a_options);
    ~COsMonitor();

    // False when something of what the mode asks for doesn't start. Starts again what runs; not
    // from a callback.
    bool MonitorStart();
    void MonitorStop();
    // The client's callback for changes of the connection gets an OsUsbCallback.
    void MonitorNewPnpListSetCallback(EOSSTS (*a_callback)(void*), void* a_context,
                                      COsUsb* a_device);

    OsMonitorState& State() { return m_state; }

private:
    void EditFilter(const char* a_filter);
    void MakeService(const OsMonitorOptions& a_options);
    void MakeClient(const OsMonitorOptions& a_options);

    OsMonitorState m_state;
    std::unique_ptr<OsMonitorListener> m_listener; // of clients
    // Those that the mode asks for.
    std::unique_ptr<OsMonitorService> m_service;
    std::unique_ptr<OsMonitorClient> m_client;
    std::unique_ptr<OsMonitorPnpClient> m_pnpClient;
    std::unique_ptr<OsMonitorPrograms> m_programs;
};
