// DeviceLog: a log of the scanner or of the driver, or what a test of the scanner has found.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "db/model/db_types.h"
#include "os/base/os_status.h"

struct DeviceLog {
    // What is asked for.
    EDBID_FIRMWARE part = DB_ID_FIRMWARE_ENUM_ADF;
    int kind = 0; // a value of DB_ID_LOG

    std::string type = {}; // the same as a word
    std::string file = {};
    std::vector<std::string> otherFiles = {}; // that belong to it
    uint64_t size = 0;     // in the file; what others have written there counts not
    std::string text = {}; // the same. The driver's own logs can be long: they have none

    // Of the installation; only logs about versions know them.
    std::string packageName = {};
    std::string packageVersion = {};
};

// Fills size and text from the log's file. Without a size all behind the offset counts.
EOSSTS DevReadLog(DeviceLog* a_log, uint64_t a_offset = 0, uint64_t a_size = 0);
