// COsMonitor: the monitor, which tells a program which scanners are connected, or which scanners
// users have chosen. COsMonitor::Create creates a different class for each kind of program.

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "os/device/os_cosdevicelist.h"
#include "os/device/os_usbcallback.h"

// The user who is logged in to this computer.
struct OsMonitorUser {
    bool isLoggedIn = false;
    std::string sessionId;
    std::string name;
    bool operator==(const OsMonitorUser&) const = default;
};

// The arguments of COsMonitor::Create. They come from the constructor of COsUsb.
struct OsMonitorOptions {
    EOSUSBMONITORMODE mode = OS_USBMONITORMODE_NONE;
    // In mode OS_USBMONITORMODE_FILTER: the <devicelist> of the scanners that users have chosen. In
    // the modes for clients: the <device> element of the client's scanner, from which the monitor
    // learns which device list to read.
    const char* filter = nullptr;
    // In mode OS_USBMONITORMODE_CALLBACK: receives the XML messages about connected scanners and
    // pressed buttons. Its return value is ignored.
    int (*callback)(const char* a_message, void* a_context) = nullptr;
    const void* context = nullptr;   // passed to the callback
    bool runsButtonPrograms = false; // lets OsMonitorPnpClient start the programs of buttons
    char* report = nullptr;          // receives the <reportstatus> of the scanner service
    unsigned reportSize = 0;
    bool ignoresFilters = false; // the scanner service ignores the existing filters
};

class COsMonitor {
public:
    // Creates the monitor for a_options.mode. Throws std::invalid_argument if the mode is unknown.
    static std::unique_ptr<COsMonitor> Create(const OsMonitorOptions& a_options);
    virtual ~COsMonitor() = default;

    // Starts to search for scanners or to watch the device lists. If the monitor is running,
    // restarts it. Returns false if any part of the monitor can't be started. Don't call this from
    // a callback of the monitor.
    virtual bool MonitorStart() { return true; }
    // Stops the monitor and waits for a running callback.
    virtual void MonitorStop() {}
    // Sets the function a_callback, which OsMonitorClient calls when a scanner is connected or
    // disconnected. a_callback gets a pointer to an OsUsbCallback, which contains a_context and
    // a_device.
    virtual void SetConnectionCallback(EOSSTS (* /*a_callback*/)(void*), void* /*a_context*/,
                                       COsUsb* /*a_device*/)
    {
    }
    // Call this when a user has logged in or out.
    virtual void MonitorUserChanged(const OsMonitorUser&) {}

    // Returns a copy of a list of scanners, or null if the list is empty. The arguments select the
    // list. If several of these cases apply, the first one counts:
    // - a_isFromFiles is true: the scanners that the scanner service has found on the connection
    //   a_wire. The list is empty if the service isn't running.
    // - a_onlyConnected is true: the connected scanners that users have chosen. This list is empty
    //   except in the monitor of the scanner service.
    // - a_wire is OS_USBWIRE_USB: all scanners that users have chosen, including network scanners
    //   and scanners that aren't connected. In mode OS_USBMONITORMODE_CALLBACK, the list instead
    //   contains the device records of all installed models that use the scanner service.
    // - a_wire is a network connection: all scanners that announce themselves in the network. This
    //   list is empty except in the monitor of the scanner service.
    OsPtr<COsDeviceList> MonitorGetSnapshot(bool a_isFromFiles, bool a_onlyConnected,
                                            EOSUSBWIRE a_wire);
    // Returns the device records of all installed models that use the scanner service, even if no
    // such scanner is connected. In monitors of clients, this list is empty.
    COsDeviceList& GetSupportedDevices() { return m_supportedDevices; }

    // Returns a <niclist> with this computer's network interfaces, or no value if the scanner
    // service isn't running. Only OsMonitorEditor supports this function. Other monitors return no
    // value.
    virtual std::optional<std::string> NicsGet();
    // Not supported by any monitor: returns false.
    virtual bool NicsSet(const char* a_first, const char* a_second);
    // Writes the file a_file, which requests that the previous settings of the network interfaces
    // are restored. a_text is ignored. Only OsMonitorEditor supports this function. Other monitors
    // return false.
    virtual bool NicsRevert(const char* a_file, const char* a_text);
    // Requests a search for Wi-Fi networks. The meaning of a_file depends on the monitor:
    // - OsMonitorEditor writes the request to the file a_file.
    // - OsMonitorService updates its list of Wi-Fi networks if a_file is the text "UpdateList".
    // - Other monitors return false.
    //
    // a_text has no effect.
    virtual bool NicsScanSsid(const char* a_file, const char* a_text);

protected:
    explicit COsMonitor(EOSUSBMONITORMODE a_mode) : m_mode(a_mode) {}
    virtual OsPtr<COsDeviceList> GetDeviceSnapshot(bool a_onlyConnected, EOSUSBWIRE a_wire);
    virtual bool IsServiceRunning();

    COsDeviceList m_supportedDevices; // see GetSupportedDevices; if empty, all devices are accepted
    // The scanners that users have chosen. In mode OS_USBMONITORMODE_CALLBACK, this list instead
    // contains the device records of all installed models that use the scanner service.
    COsDeviceList m_chosenDevices;

private:
    const EOSUSBMONITORMODE m_mode; // only for log messages
};
