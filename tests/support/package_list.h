// What a package holds, for tests to look at.

#pragma once

#include <string>
#include <vector>

#include "os/file/package/os_packageformat.h"

// The entries up to the end, or to where the package is damaged.
std::vector<OsPackageEntry> ListPackage(const std::string& a_path,
                                        OsPackageHeader* a_header = nullptr);
