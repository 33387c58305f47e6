// Determines where a driver searches for its scanner.

#pragma once

#include "os/device/os_usbprobevariant.h"
#include "os/usb/os_copenusb.h"

// Creates the object that searches for scanners. If this driver uses the scanner service, the
// object searches in a device list (see OsScannerListPath). Otherwise it searches on USB, or only
// for simulated scanners if a_usb is null.
std::unique_ptr<OsUsbProbeBase> OsCreateScannerProbe(const COpenUsb* a_usb);

// Returns the path of the device list that contains the scanners of this driver's model.
std::string OsScannerListPath();
