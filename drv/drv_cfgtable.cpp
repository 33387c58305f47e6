// The table of the driver's own configuration keys.

#include "drv/drv_cfgtable.h"

#include <cstdio>
#include <iterator>

#include "db/model/db_cfgtags.h"
#include "os/config/os_coscfg.h"

// The rows of each table have the IDs s_base + 1, s_base + 2 and so on. An additional last row with
// the ID s_base marks the end of the table.
static constexpr unsigned s_base = 1000;

static constexpr OsCfgNamedId s_sections[] = {
    {"dsIdentity", DB_CFGSECTION_DSIDENTITY},
    {"Images", DB_CFGSECTION_IMAGES},
    {"EncryptionProfiles", DB_CFGSECTION_ENCRYPTIONPROFILES},
    {nullptr, s_base},
};

static constexpr OsCfgNamedId s_tags[] = {
#define DB_CFGTAG(a_section, a_number, a_tag, a_name, a_value) {a_name, a_number},
#include "db/model/db_cfgtags.inc"
#undef DB_CFGTAG
    {nullptr, s_base},
};

// Returns true if the keys have consecutive numbers. These numbers are used as array indexes.
static constexpr bool AreKeysNumberedWithoutGaps()
{
    for (size_t row = 0; row + 1 < std::size(s_tags); ++row) {
        if (s_tags[row].id != s_base + 1 + row) {
            return false;
        }
    }
    return true;
}
static_assert(AreKeysNumberedWithoutGaps());

struct ConfigValues {
    // The values of the keys, by section and key. At first, they are the defaults. The
    // configuration (COsCfg) replaces them while it exists, and restores the defaults afterwards.
    const char* text[std::size(s_sections)][std::size(s_tags)] = {};

    constexpr ConfigValues()
    {
#define DB_CFGTAG(a_section, a_number, a_tag, a_name, a_value)                                     \
    text[DB_CFGSECTION_##a_section - s_base][a_number - s_base] = a_value;
#include "db/model/db_cfgtags.inc"
#undef DB_CFGTAG
    }
};
static constinit ConfigValues s_values;

std::string DrvCreateOsServicesArguments()
{
    char text[256];
    std::snprintf(text, sizeof text,
                  "<arguments>\n\t<cfgsectionptr>%p</cfgsectionptr>\n\t<cfgtagptr>%p</cfgtagptr>\n"
                  "\t<cfgdataptr>%p</cfgdataptr>\n</arguments>",
                  static_cast<const void*>(s_sections), static_cast<const void*>(s_tags),
                  static_cast<void*>(s_values.text));
    return text;
}
