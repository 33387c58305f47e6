// The configuration's values, for what lies below the configuration and only reads.

#pragma once

#include <string>

enum EOSCFGSECTION : unsigned {
    OS_CFGSECTION_DSIDENTITY = 1, // the main section
    OS_CFGSECTION_BRAND = 2,
    OS_CFGSECTION_SIMULATION = 3,
    OS_CFGSECTION_SUPPORTEDSIZES = 4,
    OS_CFGSECTION_TAVALL = 5,
};

enum EOSCFGTAG : unsigned {
#define OS_CFGTAG(a_section, a_number, a_tag, a_name, a_value) OS_CFGTAG_##a_tag = a_number,
#include "os/base/os_coscfgtags.inc"
#undef OS_CFGTAG
};

// The configuration defines them. Without one: an empty text, and the fallback.
std::string OsCfgText(EOSCFGTAG a_tag);
long OsCfgLong(EOSCFGTAG a_tag, long a_fallback);
long OsCfgEnvLong(const char* a_name, long a_fallback); // of the environment
