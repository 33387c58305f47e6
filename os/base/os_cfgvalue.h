// Read access to configuration values for code in os/base, which can't include the headers of
// os/config.

#pragma once

#include <string>

enum EOSCFGSECTION : unsigned {
    OS_CFGSECTION_DSIDENTITY = 1, // the main section
    OS_CFGSECTION_BRAND = 2,
    OS_CFGSECTION_SIMULATION = 3,
    OS_CFGSECTION_SUPPORTEDSIZES = 4,
    OS_CFGSECTION_TAVALL = 5,
};

// The keys of all configuration values. os_coscfgtags.inc lists them with their names in INI files.
enum EOSCFGTAG : unsigned {
#define OS_CFGTAG(a_section, a_number, a_tag, a_name, a_value) OS_CFGTAG_##a_tag = a_number,
#include "os/base/os_coscfgtags.inc"
#undef OS_CFGTAG
};

// ---- Defined in os/config/os_coscfg.cpp

// Returns the value of a key in the main section. Returns an empty string if the value isn't set or
// the configuration isn't loaded.
std::string OsGetCfgText(EOSCFGTAG a_tag);
// Returns the value of a key in the main section as a number. Returns a_fallback if the value isn't
// set or the configuration isn't loaded.
long OsGetCfgLong(EOSCFGTAG a_tag, long a_fallback);
// Returns the value of an environment variable as a number, or a_fallback if the variable is empty
// or not set.
long OsGetEnvLong(const char* a_name, long a_fallback);
