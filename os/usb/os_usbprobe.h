// Determines where a driver searches for its scanner.

#pragma once

#include "os/device/os_usbprobevariant.h"
#include "os/usb/os_copenusb.h"

// Creates the object that searches for scanners. It reads the device lists of the scanner service
// if this driver uses the service. Otherwise it searches on USB. If a_usb is null, it only finds
// simulated scanners there.
std::unique_ptr<OsUsbProbeBase> OsCreateScannerProbe(const COpenUsb* a_usb);

// Returns the path of the device list that contains the scanners of this model.
std::string OsScannerListPath();
