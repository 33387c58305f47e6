// Which program shows people what the driver has to say.

#pragma once

#include <string>

#include "db/model/db_cfgtags.h"

struct DrvUiProgram {
    const char* prefix; // "gui>>>", before its lines in the log
    const char* title;  // "GUI"
    const char* name;   // "PELLOGUI": of the variable that forces another one, TAV_FORCEPELLOGUI
    EDBCFGTAG key;      // of the configuration, for the same
};

// Its path: what the environment or the configuration forces, else a_usual. Empty: there is none,
// or none is wanted. One that begins with "*" is started by somebody else.
std::string DrvFindUiProgram(const DrvUiProgram& a_program, const std::string& a_usual);
