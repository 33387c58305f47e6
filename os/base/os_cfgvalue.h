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

// Return the value of a key in the main section. If the value isn't set or the configuration isn't
// loaded, OsGetCfgText returns an empty string, and OsGetCfgLong returns a_fallback. Defined in
// os/config.
std::string OsGetCfgText(EOSCFGTAG a_tag);
long OsGetCfgLong(EOSCFGTAG a_tag, long a_fallback);
long OsGetEnvLong(const char* a_name, long a_fallback); // reads an environment variable
