// Some network scanners serve one computer at a time: is it another one?

#pragma once

#include "os/device/os_usbfind.h"

// Asks the scanner, for a second or two. False when it doesn't say.
bool OsIsScannerOfOthers(const OsUsbFind& a_device);
