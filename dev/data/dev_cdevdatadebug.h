// Switches for the debug logs of the driver and related programs, and for the images that they
// save. Each program reads its switches from its own INI file.

#pragma once

#include <optional>
#include <string>

#include "os/base/os_status.h"

enum DevDebugProgram : unsigned {
    DEV_DEBUG_TWAIN = 1,
    DEV_DEBUG_WIA = 2,
    DEV_DEBUG_ISIS = 4,
    DEV_DEBUG_DRIVER = 8,
    DEV_DEBUG_EVENTS = 16, // the library that receives the events of a scanner's buttons
    DEV_DEBUG_WIACONNECTION = 256,
    DEV_DEBUG_SERVICE = 512,
};

struct DevDebugSwitches {
    int level = 0;                 // level of the debug log; 0: off
    bool isKeepingScanned = false; // save the images that the scanner delivers
    bool isKeepingGiven = false;   // save the images that the front end gets
    bool operator==(const DevDebugSwitches&) const = default;
};

// Specifies which of the programs in DevDebugProgram write debug logs and save images.
struct DevDebug {
    unsigned programs = 0; // bits of DevDebugProgram that use `switches`; other programs are off
    DevDebugSwitches switches;
    bool isMismatched = false; // the programs' files contain different switches
};

// DevSetDebug writes the switches to the INI files of all programs in DevDebugProgram, and
// DevGetDebug reads them from these files. Keep a DevDataFolder of the model open during these
// calls, so that no other process changes the files. If each user has separate files, a_user
// selects the user. If a_user is empty, the files that this process uses are selected.
EOSSTS DevSetDebug(const DevDebug& a_debug, const std::string& a_user);
EOSSTS DevGetDebug(const std::string& a_user, DevDebug* a_debug);

// A key in a program's INI file that is to be changed or deleted.
struct DevForcedKey {
    std::string program;
    bool isOfModel = false; // false: all models share the program's file
    std::string section;
    std::string key;
    std::optional<std::string> value; // missing: delete the key
};
// Changes or deletes the key. a_user selects the user's file, as for DevSetDebug. Returns
// OS_STS_BADARGUMENT if a_key.program isn't a plain file name.
EOSSTS DevForceKey(const DevForcedKey& a_key, const std::string& a_user);
