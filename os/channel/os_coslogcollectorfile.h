// Opens the log files that other processes specify to the log collector.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_fd.h"

// Returns the two folders below which the log collector may write log files: the data folder of the
// product, and a_logFolder. If the name of a_logFolder begins with "log.", the second folder is the
// parent folder of a_logFolder.
std::vector<std::string> OsGetAllowedLogFolders(const std::string& a_logFolder);

// Opens a log file for appending, and creates the file and its folders if they are missing. Refuses
// a_path unless it ends with ".log" and is below one of a_allowedFolders. Doesn't follow links,
// because the log collector may have more rights than the process that has sent the path.
OsFd OsOpenLogFileForAppending(const std::vector<std::string>& a_allowedFolders,
                               const std::string& a_path);
