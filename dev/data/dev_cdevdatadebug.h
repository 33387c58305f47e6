// What the programs around a scanner log and keep of their work: switches in files of each.

#pragma once

#include <optional>
#include <string>

#include "os/base/os_status.h"

enum DevDebugProgram : unsigned {
    DEV_DEBUG_TWAIN = 1,
    DEV_DEBUG_WIA = 2,
    DEV_DEBUG_ISIS = 4,
    DEV_DEBUG_DRIVER = 8,
    DEV_DEBUG_EVENTS = 16, // the library that hears of a scanner's buttons
    DEV_DEBUG_WIACONNECTION = 256,
    DEV_DEBUG_SERVICE = 512,
};

struct DevDebugSwitches {
    int level = 0;                 // of the log; 0 is off
    bool isKeepingScanned = false; // images as the scanner gave them
    bool isKeepingGiven = false;   // images as the application got them
    bool operator==(const DevDebugSwitches&) const = default;
};

struct DevDebug {
    unsigned programs = 0; // for which the switches are; for all others they are off
    DevDebugSwitches switches;
    bool isMismatched = false; // the files don't agree
};

// Call them in the DevDataFolder of the model. The user's own files count where there is a user.
EOSSTS DevSetDebug(const DevDebug& a_debug, const std::string& a_user);
EOSSTS DevGetDebug(const std::string& a_user, DevDebug* a_debug);

// Any key of a program's settings, to become that value, or to go.
struct DevForcedKey {
    std::string program;
    bool isOfModel = false; // else the program is the same for all models
    std::string section;
    std::string key;
    std::optional<std::string> value;
};
// One that lacks a name is no key, which is no failure.
EOSSTS DevForceKey(const DevForcedKey& a_key, const std::string& a_user);
