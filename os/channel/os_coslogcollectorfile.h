// The log files that other processes may name to the collector.

#pragma once

#include <string>

#include "os/base/os_fd.h"

// The folder below which they lie. Programs keep their logs side by side, in folders "log.<time>":
// then it is what holds those.
std::string OsLogRoot(const std::string& a_logFolder);

// Opens one for appending, and creates what is missing of its folders. Only ".log" files below the
// log root are taken, and no link is followed: the collector may run with more rights than whoever
// sends. Invalid for any other path.
OsFd OsOpenCollectedLog(const std::string& a_root, const std::string& a_path);
