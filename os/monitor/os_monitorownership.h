// Checks whether a network scanner serves another computer.

#pragma once

#include "os/device/os_usbfind.h"

// Returns true if another computer uses the scanner, and the scanner serves only one computer at a
// time. Asks the scanner, which may take two seconds. If the scanner serves only one computer, this
// also cancels the events that it sends to this computer. Returns false if the scanner doesn't
// answer.
bool OsIsOwnedByOtherComputer(const OsUsbFind& a_device);
