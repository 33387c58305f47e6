// The list of all scanners that were ever used with this model's driver.

#pragma once

#include <string>

#include "os/base/os_status.h"

// Writes an XML list of all scanners that were ever used with this model's driver to the file
// a_path. No scanner is queried. On failure, an existing file isn't changed.
//
// The list contains the stored description of each scanner, and whether the scanner is open and
// busy. If one scanner of this model is busy, all open scanners are listed as busy.
EOSSTS DevWriteDeviceList(const std::string& a_path);
