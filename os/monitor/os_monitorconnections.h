// OsMonitorConnections: handles connected and disconnected scanners in the scanner service. It
// writes the scanners that users have chosen into the device lists for clients. It also creates
// button monitors for these scanners, and for all other supported scanners on USB.

#pragma once

#include "os/monitor/os_cosmonitorcache.h"

// Stores which scanners are connected, writes the device lists for clients, and creates the button
// monitors. The threads that search for scanners call OnCable and OnNetwork, which may run at the
// same time.
class OsMonitorConnections {
public:
    // a_known contains the devices of all installed models, and a_chosen the scanners that users
    // have chosen. Both lists must outlive this object.
    OsMonitorConnections(COsDeviceList& a_known, COsDeviceList& a_chosen)
        : m_known(a_known), m_chosen(a_chosen)
    {
    }

    // OnCable handles a USB scanner and OnNetwork a network scanner. a_device.pnp specifies whether
    // the scanner was connected or disconnected.
    void OnCable(const OsUsbFind& a_device);
    void OnNetwork(const OsUsbFind& a_device);
    // Writes the device list for the clients of one model. If a_folder is null, writes the lists of
    // all models. a_folder is the name of the model's folder.
    void UpdatePnpListFiles(const char* a_folder = nullptr);
    // Removes all scanners and closes them.
    void Clear();

    // Returns the connected scanners that users have chosen.
    COsDeviceList& Connected() { return m_connected; }
    COsMonitorCacheMgr& Caches() { return m_caches; }

private:
    // The result of CacheAdd. REFUSED: no user has chosen the scanner. KNOWN: there is nothing to
    // do. NEW: the scanner was added to the list.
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
    COsMonitorCacheMgr m_caches; // the button monitors
};
