// Functions that read the description of a USB device.

#pragma once

#include <string>

#include "os/device/os_usbfind.h"
#include "os/usb/os_copenusb.h"

// The device record of a scanner, with details of its USB device.
struct OsUsbInfo {
    OsUsbFind device = {};
    openusb_devid_t devid = 0; // 0: unknown
    // The maximum number of bytes in one transfer; 0: unknown.
    uint32_t u32MaxCtrlXfer = 0;
    uint32_t u32MaxBulkXfer = 0;
    uint32_t u32MaxIntrXfer = 0;
    uint32_t u32MaxIsocXfer = 0;
};

// Reads the manufacturer, model, serial number, speed and maximum transfer sizes of a device.
EOSSTS OsReadUsbDescription(const COpenUsb& a_usb, openusb_devid_t a_devid, OsUsbInfo* a_info);

// Converts a string descriptor to text. Characters that aren't in Latin-1 become '?'. Returns an
// empty string if a_descriptor is null.
std::string OsUsbStringToText(const usb_string_desc* a_descriptor);

// Logs an error of the USB library and returns OS_STS_FAILED. a_functionName is the function that
// has failed.
EOSSTS OsLogUsbError(const COpenUsb& a_usb, const char* a_functionName, int32_t a_result);
