// Writes a device record to the log.

#pragma once

#include "os/device/os_usbfind.h"

// Writes the record a_device to the log if debug messages are enabled. If this process is the test
// tool "ravtxt", also prints the record to the console.
void PrintEvent(const char* a_title, const OsUsbFind& a_device);
