// ReadPackageEntries: reads the table of contents of a package.

#pragma once

#include <string>
#include <vector>

#include "os/file/package/os_packageformat.h"

// Returns the entries of the package at a_packagePath. If the package is damaged, the entries
// before the damage are returned. a_header may be null.
std::vector<OsPackageEntry> ReadPackageEntries(const std::string& a_packagePath,
                                               OsPackageHeader* a_header = nullptr);
