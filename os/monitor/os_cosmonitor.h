// COsMonitor: which scanners there are for the users of this computer. One class for the scanner
// service, which finds out, and for its clients, who are told.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_cosdevicelist.h"
#include "os/monitor/os_cosmonitoronline.h"
#include "os/usb/os_cosusb.h"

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
    OsPtr<COsDnsMonitor> network;     // of a service that looks for scanners there, once started
    OsPtr<COsMonitorCacheMgr> caches; // one for each scanner that is looked after; ends first
};

struct OsMonitorOptions {
    EOSUSBMONITORMODE mode = OS_USBMONITORMODE_NONE;
    const char* filter = nullptr; // a <devicelist>, to edit filters
    int (*callback)(const char* a_message, void* a_context) = nullptr; // of clients
    const void* context = nullptr;
    bool runsButtonPrograms = false;
    char* report = nullptr; // takes the <reportstatus> of a service
    unsigned reportSize = 0;
    bool usesNewLists = false; // the service writes a list for each model's clients
    bool skipsStaleFilters = false;
};

class COsMonitor {
public:
    explicit COsMonitor(const OsMonitorOptions& a_options);
    ~COsMonitor();

    bool MonitorStart();
    void MonitorStop();
    // The client's callback for changes of the connection gets an OsUsbCallback.
    void MonitorNewPnpListSetCallback(EOSSTS (*a_callback)(void*), void* a_context,
                                      COsUsb* a_device);

    // In the service: a scanner came or went, as a_device->pnp says; on the cable, or in the
    // network. From any thread. The launchpads take the monitor as their argument.
    void CallbackUsb(OsUsbFind* a_device);
    void CallbackDns(OsUsbFind* a_device);
    static void CallbackUsbLaunchpad(OsUsbFind* a_device, void* a_monitor);
    static void CallbackDnsLaunchpad(OsUsbFind* a_device, void* a_monitor);

    OsMonitorState& State() { return m_state; }

private:
    OsMonitorState m_state;
};
