// Where a driver looks for its scanner.

#pragma once

#include "os/device/os_usbprobevariant.h"
#include "os/usb/os_copenusb.h"

// In the lists of the scanner service when that is installed and the model uses it, else on the
// cable. Without a USB library only simulated scanners are found there.
std::unique_ptr<OsUsbProbeVariant> OsMakeUsbProbe(const COpenUsb* a_usb);

// The list of the scanner service that tells of this model's scanners.
std::string OsScannerList();
