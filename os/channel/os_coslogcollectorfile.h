// Opens the log files that other processes specify to the log collector.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_fd.h"

// Returns the folders below which the log collector may write log files. The first is the root
// folder of the product, where each program has its own subfolder. The second is a_logFolder, which
// can be elsewhere. If the name of a_logFolder has the form "log.<time>", its parent folder is
// returned instead, because other programs have their log folders there.
std::vector<std::string> OsGetAllowedLogFolders(const std::string& a_logFolder);

// Opens a log file for appending, and creates the file and its folders if they are missing. a_path
// must end with ".log" and be below one of a_allowedFolders, otherwise an invalid descriptor is
// returned. Links aren't followed, because the log collector may have more rights than the process
// that has sent the path.
OsFd OsOpenLogFileForAppending(const std::vector<std::string>& a_allowedFolders,
                               const std::string& a_path);
