// The scanners that are plugged in now, as the system knows them: no device is opened.

#pragma once

#include <vector>

#include "os/device/os_usbfind.h"

class COsDeviceList;

// With a list only what it holds, and with what it tells of the models.
std::vector<OsUsbFind> OsUsbPresent(COsDeviceList* a_known);
// Adds what the list tells of the device's model. False when it isn't there.
bool OsIsKnownDevice(COsDeviceList* a_known, OsUsbFind* a_device);
