// Which programs hold files, as lsof sees it.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "os/file/os_cosfile.h"

// One file that a process holds. An empty program, and the process id 0, end a table of them.
struct OsFileAndProcess {
    char program[g_osPathSize];
    char file[g_osPathSize];
    char displayName[g_osPathSize]; // other systems have one
    uint64_t processId;
    uint32_t isService;
};

// Appends what processes hold of the files and folders, sorted by program. Once for each process
// when only those count. False when lsof cannot tell.
bool OsFindFileUsers(const std::vector<std::string>& a_files, bool a_onePerProcess, size_t a_limit,
                     std::vector<OsFileAndProcess>* a_users);
bool OsHasProcess(const std::vector<OsFileAndProcess>& a_users, uint64_t a_processId);
