// DrvFindUiProgramPath: finds the program for the settings window or the assistant.

#pragma once

#include <string>

#include "db/model/db_cfgtags.h"

// The program that DrvFindUiProgramPath searches for.
struct DrvUiProgram {
    const char* prefix; // "gui>>>": prefix of its log lines
    const char* title;  // "GUI": for log lines
    const char* name;   // "PELLOGUI": TAV_FORCEPELLOGUI is the variable that overrides the path
    EDBCFGTAG key;      // the configuration value that overrides the path
};

// Returns the path of the settings window or the assistant: a_defaultPath, unless the environment
// or the configuration specifies another path. Returns "" if the program doesn't exist or has been
// turned off.
//
// If the path begins with "*", somebody else starts the program. The driver then only waits until
// the program connects.
std::string DrvFindUiProgramPath(const DrvUiProgram& a_program, const std::string& a_defaultPath);
