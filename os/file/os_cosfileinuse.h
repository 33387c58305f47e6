// Finds the processes that have certain files open. Uses the program lsof.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "os/file/os_cosfile.h"

// A file that a process has open.
struct OsFileAndProcess {
    char program[g_osPathSize];
    char file[g_osPathSize];
    char displayName[g_osPathSize]; // always empty on Linux
    uint64_t processId;
    uint32_t isService; // always 0 on Linux
};

// Appends a record to *a_records for each open file whose path begins with one of a_paths, and
// sorts the records by program. Stops when *a_records contains a_maxRecords records. If
// a_onePerProcess is true, each process gets only one record. Returns false if lsof isn't installed
// or fails.
bool OsFindProcessesWithOpenFiles(const std::vector<std::string>& a_paths, bool a_onePerProcess,
                                  size_t a_maxRecords, std::vector<OsFileAndProcess>* a_records);
// Returns true if a_records contains a record of the process a_processId.
bool OsContainsProcess(const std::vector<OsFileAndProcess>& a_records, uint64_t a_processId);
