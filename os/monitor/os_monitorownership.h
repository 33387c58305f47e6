// Checks whether a network scanner serves another computer.

#pragma once

#include "os/device/os_usbfind.h"

// Returns true if the scanner serves only one computer at a time, and now serves another computer.
// Asks the scanner, which may take two seconds. Returns false if the scanner doesn't answer.
//
// As a side effect, a scanner that serves only one computer stops sending events to this computer.
bool OsIsOwnedByOtherComputer(const OsUsbFind& a_device);
