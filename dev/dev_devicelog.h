// DeviceLog: a log of the scanner or the driver, or the result of a test of the scanner.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "db/model/db_types.h"
#include "os/base/os_status.h"

struct DeviceLog {
    EDBID_FIRMWARE part = DB_ID_FIRMWARE_ENUM_ADF; // set this to select the device
    int kind = 0; // set this to select the log; a value of DB_ID_LOG

    std::string type = {}; // the keyword for `kind`, such as "activity"
    std::string file = {};
    std::vector<std::string> otherFiles = {}; // further files that belong to the log
    uint64_t size = 0;     // of the log in bytes; `file` may contain other data as well
    std::string text = {}; // the log itself, but empty for the driver's own log, which can be long

    // Name and version of the installed driver package. Only set in the log DB_ID_LOG_ENUM_ABOUT.
    std::string packageName = {};
    std::string packageVersion = {};
};

// Reads a_size bytes of a_log->file from a_offset, and sets the log's `text` and `size`. If a_size
// is 0, reads up to the end of the file.
EOSSTS DevReadLogFile(DeviceLog* a_log, uint64_t a_offset = 0, uint64_t a_size = 0);
