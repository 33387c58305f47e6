// ListPackage: reads the table of contents of a package.

#pragma once

#include <string>
#include <vector>

#include "os/file/package/os_packageformat.h"

// Returns the entries of the package at a_path. If the package is damaged, the entries before the
// damage are returned. a_header may be null.
std::vector<OsPackageEntry> ListPackage(const std::string& a_path,
                                        OsPackageHeader* a_header = nullptr);
