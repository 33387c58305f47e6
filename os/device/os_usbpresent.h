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
std::string OsToUdevSerialNumber(std::string_view a_serialNumber);

// The records of USB devices by their port. The system names a port "1-2", for example.
using OsUsbDevicesByPort = std::map<std::string, OsUsbFind>;
// Returns the connected USB devices. If a_supportedDevices isn't null, returns only devices that
// match one of its records, and adds the data of that record.
OsUsbDevicesByPort OsGetConnectedUsbDevices(COsDeviceList* a_supportedDevices);
// Returns the Ethernet and Wi-Fi interfaces of this computer. Only includes interfaces whose names
// begin with "eth" or "wlan".
std::vector<OsUsbFind> OsGetNetworkInterfaces();
// Searches a_supportedDevices for a record that matches a_device, and copies its data to a_device.
// Returns false if there is no such record.
bool OsCompleteDeviceFromList(COsDeviceList* a_supportedDevices, OsUsbFind* a_device);
