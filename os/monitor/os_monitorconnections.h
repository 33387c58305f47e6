// OsMonitorConnections: in the scanner service, the scanners that come and go. Those that users
// have chosen are told to the clients of their model, and all get their buttons looked after.

#pragma once

#include "os/monitor/os_cosmonitorcache.h"

// The reports come from the threads of those who look for scanners; each connection has one thread.
class OsMonitorConnections {
public:
    // a_known: what the installed models support. a_chosen: the scanners that users have chosen.
    OsMonitorConnections(COsDeviceList& a_known, COsDeviceList& a_chosen)
        : m_known(a_known), m_chosen(a_chosen)
    {
    }

    // A scanner came or went, as its action says.
    void OnCable(const OsUsbFind& a_device);
    void OnNetwork(const OsUsbFind& a_device);
    void UpdatePnpListFiles(const char* a_folder = nullptr); // null: of all models
    void Clear();                                            // all are gone

    COsDeviceList& Connected() { return m_connected; } // the chosen ones that are there
    COsMonitorCacheMgr& Caches() { return m_caches; }

private:
    enum class Acceptance { REFUSED, KNOWN, NEW };
    Acceptance CacheAdd(const OsUsbFind& a_device, OsUsbFind* a_accepted);
    void CacheRemove(const OsUsbFind& a_device);
    void PreferWire(const OsUsbFind& a_device);
    void OnRemoved(const OsUsbFind& a_device, const char* a_title);
    void EventConnected(const OsUsbFind& a_device, const char* a_title);
    void ServeUnchosen(const OsUsbFind& a_device);

    COsDeviceList& m_known;
    COsDeviceList& m_chosen;
    COsDeviceList m_connected;
    COsMonitorCacheMgr m_caches; // one for each scanner that is looked after
};
