// CreateScannerRecord: creates the device record of a scanner, as device lists and searches contain
// it.

#pragma once

#include <string>

#include "os/device/os_deviceelements.h"

inline OsUsbFind CreateScannerRecord(EOSUSBWIRE a_wire, const std::string& a_serialNumber,
                                     int a_pid = 1)
{
    OsUsbFind device = {};
    device.eosusbwire = a_wire;
    device.vid = 0x1209;
    device.pid = a_pid;
    device.complete = true;
    OsStrCopyToField(device.group, "models");
    OsStrCopyToField(device.devicetype, "adf");
    OsStrCopyToField(device.model, "tav100");
    OsStrCopyToField(device.folder, "tav100");
    OsStrCopyToField(device.serialnumber, a_serialNumber);
    return device;
}
