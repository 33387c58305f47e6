// The list of all scanners that were ever used with this model's driver.

#pragma once

#include <string>

#include "os/base/os_status.h"

// Writes an XML list of all scanners that were ever used with this model's driver to the file
// a_path. For each scanner, the list contains the stored description, whether a program has the
// scanner open, and whether the scanner is busy. An open scanner is also reported as busy if
// another scanner of this model is in use. No scanner is queried. On failure, an existing file
// isn't changed.
EOSSTS DevWriteDeviceList(const std::string& a_path);
