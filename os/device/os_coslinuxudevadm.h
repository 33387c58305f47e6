// COsLinuxUdevadm: hears from the system's udevadm of scanners, or of network interfaces, that come
// and go, and writes them into the list files of the scanner service.

#pragma once

#include <atomic>
#include <string_view>
#include <vector>

#include "os/device/os_cosdevicelist.h"
#include "os/device/os_usbpresent.h"
#include "os/process/os_costhread.h"

// Turns the lines of "udevadm monitor --udev --property" into records.
class OsUdevEvents {
public:
    // a_present: the USB devices that are there already.
    explicit OsUdevEvents(bool a_isUsb, OsUsbPlaces a_present = {})
        : m_isUsb(a_isUsb), m_present(std::move(a_present))
    {
    }
    // True when the line completes an event, which the record tells.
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
    // Null: all devices count, else those in the list.
    explicit COsLinuxUdevadm(COsDeviceList* a_known = nullptr) : m_known(a_known) {}
    ~COsLinuxUdevadm() { MonitorStop(); }

    // For USB keeps a_list and "usb.list" current, and has told what is plugged in when it returns;
    // for any other connection "nic.list".
    // a_listener hears of one thing at a time, and must not stop the monitor.
    bool MonitorStart(EOSUSBWIRE a_wire, COsDeviceList* a_list = nullptr,
                      OsDeviceListener a_listener = nullptr);
    void MonitorStop();
    // Looks for wireless networks again, without waiting for the result in "nic.list".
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
    COsThread m_child; // the program that tells us
    std::atomic<bool> m_mustUpdate = false;

    COsThread m_reader; // works alone with what follows, and makes all calls
    COsDeviceList m_nics;
    std::string m_nicList; // the file, as written last
};
