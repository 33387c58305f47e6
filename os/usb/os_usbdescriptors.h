// What a device on the USB cable says of itself.

#pragma once

#include <string>

#include "os/device/os_usbfind.h"
#include "os/usb/os_copenusb.h"

// A scanner as the transport knows it.
struct OsUsbInfo {
    OsUsbFind device = {};
    openusb_devid_t devid = 0;   // 0: not known
    uint32_t u32MaxCtrlXfer = 0; // bytes in one transfer; 0: not known
    uint32_t u32MaxBulkXfer = 0;
    uint32_t u32MaxIntrXfer = 0;
    uint32_t u32MaxIsocXfer = 0;
};

// Its maker, model and serial number, its speed, and how much one transfer takes.
EOSSTS OsUsbDescribe(const COpenUsb& a_usb, openusb_devid_t a_devid, OsUsbInfo* a_info);

// A string descriptor; other letters than those of Latin-1 become '?'.
std::string OsUsbText(const usb_string_desc* a_text);

// Writes an error of the USB library; gives OS_STS_FAILED.
EOSSTS OsUsbFailed(const COpenUsb& a_usb, const char* a_what, int32_t a_result);
