// What is there now, as the system knows it: scanners that are plugged in, which nobody opens, and
// network interfaces.

#pragma once

#include <map>
#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

class COsDeviceList;

// A serial number in the words of udev, whose events only know it so: "AB_12" for " AB 12 ".
std::string OsUdevSerialNumber(std::string_view a_number);

// By their places, as the system names them: "1-2".
using OsUsbPlaces = std::map<std::string, OsUsbFind>;
// With a list only what it holds, and with what it tells of the models.
OsUsbPlaces OsUsbPresent(COsDeviceList* a_known);
std::vector<OsUsbFind> OsNicsPresent();
// Adds what the list tells of the device's model. False when it isn't there.
bool OsIsKnownDevice(COsDeviceList* a_known, OsUsbFind* a_device);
