// The log files that other processes may name to the collector.

#pragma once

#include <string>

#include "os/base/os_fd.h"

// Opens one for appending, and creates what is missing of its folders. Only ".log" files below the
// log root are taken, and no link is followed: the collector may run with more rights than whoever
// sends. Invalid for any other path.
OsFd OsOpenCollectedLog(const std::string& a_path);
