// The list of all scanners that this model's driver has ever worked with.

#pragma once

#include <string>

#include "os/base/os_status.h"

// Writes it to a file, whole or not at all: what is remembered of each scanner, and whether
// somebody works with it now. It asks no scanner.
EOSSTS DevWriteDeviceList(const std::string& a_path);
