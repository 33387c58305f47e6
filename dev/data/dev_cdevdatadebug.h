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
    int level = 0;                      // level of the debug log; 0: off
    bool areScannedImagesSaved = false; // save the images that the scanner delivers
    bool areOutputImagesSaved = false;  // save the images that the front end gets
    bool operator==(const DevDebugSwitches&) const = default;
};

// Specifies which of the programs in DevDebugProgram write debug logs and save images.
struct DevDebugSettings {
    unsigned programs = 0; // bits of DevDebugProgram: the programs that use `switches`
    DevDebugSwitches switches;
    bool hasDifferentSwitches = false; // the programs' files contain different switches
};

// Writes the debug settings of all programs in DevDebugProgram to their files. Hold a
// DevDataFolderLock of the model during this call, so that no other process changes the files.
//
// Some programs have separate INI files for each user. a_userName selects the user. If it is empty,
// the files that this process uses are selected.
EOSSTS DevWriteDebugSettings(const DevDebugSettings& a_settings, const std::string& a_userName);
// Reads the debug settings of all programs in DevDebugProgram. For a_userName and the necessary
// lock, see DevWriteDebugSettings.
EOSSTS DevReadDebugSettings(const std::string& a_userName, DevDebugSettings* a_settings);

// A key in a program's INI file that is to be changed or deleted.
struct DevIniKey {
    std::string program;
    bool isModelSpecific = false; // false: all models share the program's file
    std::string section;
    std::string key;
    std::optional<std::string> value; // missing: delete the key
};
// Changes or deletes a key in a program's INI file. a_userName selects the user, as for
// DevWriteDebugSettings. Returns OS_STS_BADARGUMENT if a_key.program isn't a plain file name.
EOSSTS DevWriteIniKeyOfProgram(const DevIniKey& a_key, const std::string& a_userName);
