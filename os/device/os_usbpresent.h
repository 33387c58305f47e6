// Lists the USB devices and the network interfaces that are connected now. Only reads information
// of the system, and opens no device.

#pragma once

#include <map>
#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

class COsDeviceList;

// Converts a serial number to the form that udev uses in its events. For example, " AB 12 " becomes
// "AB_12".
std::string OsUdevSerialNumber(std::string_view a_number);

// The records of USB devices by their port. The system names a port "1-2", for example.
using OsUsbPlaces = std::map<std::string, OsUsbFind>;
// Returns the connected USB devices. If a_known isn't null, returns only devices that match one of
// its records, and adds the data of that record.
OsUsbPlaces OsUsbPresent(COsDeviceList* a_known);
// Returns the Ethernet and Wi-Fi interfaces of this computer. Only includes interfaces whose names
// begin with "eth" or "wlan".
std::vector<OsUsbFind> OsNicsPresent();
// Searches a_known for a record that matches a_device, and copies its data to a_device. Returns
// false if there is no such record.
bool OsIsKnownDevice(COsDeviceList* a_known, OsUsbFind* a_device);
