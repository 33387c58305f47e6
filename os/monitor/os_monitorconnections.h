// OsMonitorConnections: in the scanner service, the scanners that come and go. Those that users
// have chosen are told to the clients of their model, and all get their buttons looked after.

#pragma once

#include "os/monitor/os_cosmonitor.h"

// The reports come from the threads of those who look for scanners; each connection has one thread.
class OsMonitorConnections {
public:
    explicit OsMonitorConnections(OsMonitorState& a_state) : m_state(a_state) {}

    // As a_device->pnp says; on the cable, or in the network. a_self: these connections.
    static void CallbackUsb(OsUsbFind* a_device, void* a_self);
    static void CallbackDns(OsUsbFind* a_device, void* a_self);
    void UpdatePnpListFiles(const char* a_folder = nullptr); // null: of all models
    void Clear();                                            // all are gone

private:
    enum class Acceptance { REFUSED, KNOWN, NEW };
    Acceptance CacheAdd(const OsUsbFind& a_device, OsUsbFind* a_accepted);
    void CacheRemove(const OsUsbFind& a_device);
    void PreferWire(const OsUsbFind& a_device);
    void OnRemoved(const OsUsbFind& a_device, const char* a_title);
    void EventConnected(const OsUsbFind& a_device, const char* a_title);
    void ServeUnchosen(const OsUsbFind& a_device);

    OsMonitorState& m_state;
};
