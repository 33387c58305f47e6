// The log files that other processes may name to the collector.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_fd.h"

// The folders below which they lie: that of the product's data, where each program has a folder of
// its own, and the one that holds a log which was sent elsewhere.
std::vector<std::string> OsLogRoots(const std::string& a_logFolder);

// Opens one for appending, and creates what is missing of its folders. Only ".log" files below one
// of the roots are taken, and no link is followed: the collector may run with more rights than
// whoever sends. Invalid for any other path.
OsFd OsOpenCollectedLog(const std::vector<std::string>& a_roots, const std::string& a_path);
