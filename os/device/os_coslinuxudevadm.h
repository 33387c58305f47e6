// COsLinuxUdevadm: monitors USB devices or network interfaces through the program udevadm, and
// writes them to list files of the scanner service.

#pragma once

#include <atomic>
#include <string_view>
#include <vector>

#include "os/device/os_cosdevicelist.h"
#include "os/device/os_usbpresent.h"
#include "os/process/os_costhread.h"

// Parses the output of "udevadm monitor --udev --property".
class OsUdevEventParser {
public:
    // If a_isUsb is true, only events of USB devices are parsed, otherwise only those of network
    // interfaces. a_connectedDevices contains the connected USB devices, because udev may report
    // only the port when a device is removed.
    explicit OsUdevEventParser(bool a_isUsb, OsUsbDevicesByPort a_connectedDevices = {})
        : m_isUsb(a_isUsb), m_devicesByPort(std::move(a_connectedDevices))
    {
    }
    // Parses one line. Returns true if a_completedDevice now describes a device that was connected
    // or disconnected. Its field pnp says which of the two has happened.
    bool ParseLine(std::string_view a_line, OsUsbFind* a_completedDevice);

private:
    void CompleteRemovedDevice();
    void ParseUsbProperty(std::string_view a_name, const std::string& a_value);
    void ParseNicProperty(std::string_view a_name, const std::string& a_value);

    const bool m_isUsb;
    bool m_isInEvent = false;
    OsUsbFind m_device = {};
    std::string m_usbPort;
    OsUsbDevicesByPort m_devicesByPort;
};

class COsLinuxUdevadm {
public:
    // If a_supportedDevices isn't null, only USB devices that match one of its records are
    // reported.
    explicit COsLinuxUdevadm(COsDeviceList* a_supportedDevices = nullptr)
        : m_supportedDevices(a_supportedDevices)
    {
    }
    ~COsLinuxUdevadm() { MonitorStop(); }

    // Starts to monitor USB devices if a_wire is OS_USBWIRE_USB, otherwise network interfaces.
    // Returns false if udevadm can't be used.
    //
    // For USB, the devices that are connected already are reported before the function returns. If
    // a_list isn't null, this list and the file "usb.list" are kept up to date. For network
    // interfaces, the file "nic.list" is kept up to date, and a_list isn't used.
    //
    // a_listener is called for one device at a time, on the monitor's thread. It must not call
    // MonitorStop.
    bool MonitorStart(EOSUSBWIRE a_wire, COsDeviceList* a_list = nullptr,
                      OsDeviceListener a_listener = nullptr);
    void MonitorStop();
    // Makes the monitor's thread update the wireless networks in the file "nic.list". Doesn't wait
    // for this update.
    void RequestNicListFileUpdate();

private:
    void Run();
    bool Listen();
    void ReportChangesMissedByUdevadm(std::vector<OsUsbFind> a_connectedDevices);
    bool ReadLine(std::string* a_line, int a_timeoutMs);
    void ReportDeviceChangesToListener(std::vector<OsUsbFind> a_changedDevices);
    void WriteNicListFile();

    COsDeviceList* const m_supportedDevices;
    bool m_isUsb = false;
    COsDeviceList* m_list = nullptr;
    OsDeviceListener m_listener;
    COsThread m_udevadm; // the running udevadm
    std::atomic<bool> m_mustUpdateNicList = false;

    COsThread m_thread; // the monitor's thread; only it uses the members below
    COsDeviceList m_nics;
    std::string m_nicList; // the content of "nic.list" as last written
};
