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
class OsUdevEvents {
public:
    // If a_isUsb is true, only events of USB devices are parsed, otherwise only those of network
    // interfaces. a_present contains the USB devices that are connected already. When one of them
    // is removed, udev may report only its port, so the other data is taken from a_present.
    explicit OsUdevEvents(bool a_isUsb, OsUsbPlaces a_present = {})
        : m_isUsb(a_isUsb), m_present(std::move(a_present))
    {
    }
    // Parses one line. Returns true if the line completes an event. In that case a_device describes
    // the device, and its field pnp says whether it was connected or disconnected.
    bool ParseLine(std::string_view a_line, OsUsbFind* a_device);

private:
    void Recall();
    void ParseUsbProperty(std::string_view a_name, const std::string& a_value);
    void ParseNicProperty(std::string_view a_name, const std::string& a_value);

    const bool m_isUsb;
    bool m_isInBlock = false;
    OsUsbFind m_device = {};
    std::string m_place;
    OsUsbPlaces m_present;
};

class COsLinuxUdevadm {
public:
    // If a_known isn't null, only USB devices that match one of its records are reported.
    explicit COsLinuxUdevadm(COsDeviceList* a_known = nullptr) : m_known(a_known) {}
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
    // Searches for wireless networks again and updates the file "nic.list". Returns immediately.
    void UpdateNics();

private:
    void Run();
    bool Listen();
    void Compare(std::vector<OsUsbFind> a_present);
    bool ReadLine(std::string* a_line, int a_milliseconds);
    void Tell(std::vector<OsUsbFind> a_devices);
    void WriteNics();

    COsDeviceList* const m_known;
    bool m_isUsb = false;
    COsDeviceList* m_list = nullptr;
    OsDeviceListener m_listener;
    COsThread m_child; // the running udevadm
    std::atomic<bool> m_mustUpdate = false;

    COsThread m_reader; // the monitor's thread; only it uses the members below
    COsDeviceList m_nics;
    std::string m_nicList; // the content of "nic.list" as last written
};
