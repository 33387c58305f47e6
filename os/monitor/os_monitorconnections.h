// OsMonitorConnections: handles connected and disconnected scanners in the scanner service. It
// writes the scanners that users have chosen into the device lists for clients. It also creates
// button monitors for these scanners, and for other supported scanners on USB.

#pragma once

#include "os/monitor/os_cosmonitorcache.h"

// Keeps the list of the connected scanners that users have chosen. The threads that search for
// scanners call OnUsbDevice and OnNetworkDevice, possibly at the same time.
class OsMonitorConnections {
public:
    // a_supportedDevices contains the device records of all installed models, and a_chosenDevices
    // the scanners that users have chosen. Both lists must outlive this object.
    OsMonitorConnections(COsDeviceList& a_supportedDevices, COsDeviceList& a_chosenDevices)
        : m_supportedDevices(a_supportedDevices), m_chosenDevices(a_chosenDevices)
    {
    }

    // Handles a USB scanner that was connected or disconnected, as a_device.pnp specifies.
    void OnUsbDevice(const OsUsbFind& a_device);
    // Handles a network scanner that was connected or disconnected, as a_device.pnp specifies.
    void OnNetworkDevice(const OsUsbFind& a_device);
    // Writes the device list of the model whose folder is named a_folder. If a_folder is null,
    // writes the lists of all models for which users have chosen scanners.
    void UpdatePnpListFiles(const char* a_folder = nullptr);
    // Removes all scanners and closes them.
    void Clear();

    // Returns the connected scanners that users have chosen.
    COsDeviceList& GetConnectedDevices() { return m_connectedDevices; }
    COsMonitorCacheMgr& GetButtonMonitors() { return m_buttonMonitors; }

private:
    // The result of CacheAdd. REFUSED: no user has chosen the scanner. KNOWN: the scanner is
    // already in m_connectedDevices. NEW: the scanner was added to m_connectedDevices.
    enum class Acceptance { REFUSED, KNOWN, NEW };
    Acceptance CacheAdd(const OsUsbFind& a_device, OsUsbFind* a_accepted);
    void CacheRemove(const OsUsbFind& a_device);
    void CloseWorseConnection(const OsUsbFind& a_device);
    void OnDeviceRemoved(const OsUsbFind& a_device, const char* a_logTitle);
    void EventConnected(const OsUsbFind& a_device, const char* a_logTitle);
    void MonitorUnchosenScanner(const OsUsbFind& a_device);

    COsDeviceList& m_supportedDevices;
    COsDeviceList& m_chosenDevices;
    COsDeviceList m_connectedDevices;
    COsMonitorCacheMgr m_buttonMonitors;
};
