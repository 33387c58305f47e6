// ScannerRecord: creates the device record of a scanner, as device lists and searches contain it.

#pragma once

#include <string>

#include "os/device/os_deviceelements.h"

inline OsUsbFind ScannerRecord(EOSUSBWIRE a_wire, const std::string& a_serialNumber, int a_pid = 1)
{
    OsUsbFind device = {};
    device.eosusbwire = a_wire;
    device.vid = 0x1209;
    device.pid = a_pid;
    device.complete = true;
    OsSetField(device.group, "models");
    OsSetField(device.devicetype, "adf");
    OsSetField(device.model, "tav100");
    OsSetField(device.folder, "tav100");
    OsSetField(device.serialnumber, a_serialNumber);
    return device;
}
