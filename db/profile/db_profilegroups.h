// What a profile's document can be about: the groups of settings that have a name of their own.

#pragma once

#include <string_view>

#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbdatum.h"

struct DbProfileGroup {
    std::string_view name;
    unsigned settings = g_dbProfileGroups; // of EDBGROUP
    int sorting = g_dbSorterAll;           // whose rules belong to it; 0: nobody's
    // It is laid over the present settings; before all others everything goes back to the built-in
    // ones.
    bool isPart = false;
};

inline constexpr DbProfileGroup g_dbProfileGroupNames[] = {
    {"profilenormalsave"}, // a profile's own file; all others are documents of their own
    {"profileall"},
    {"profileblob"},
    {"profileiaprinter",
     DB_GROUP_IMPRINTER | DB_GROUP_IMAGEADDRESS | DB_GROUP_BATCH | DB_GROUP_PATCH, 0, true},
    {"profilenoiaprinter",
     g_dbProfileGroups &
         ~(DB_GROUP_IMPRINTER | DB_GROUP_IMAGEADDRESS | DB_GROUP_BATCH | DB_GROUP_PATCH),
     0, true},
    {"profilesortbarcode", DB_GROUP_SORTBARCODE, g_dbSorterBarcode, true},
    {"profileshare", DB_GROUP_SHARED}, // what all profiles share
};
inline constexpr const DbProfileGroup& g_dbProfileSave = g_dbProfileGroupNames[0];
inline constexpr const DbProfileGroup& g_dbProfileAll = g_dbProfileGroupNames[1];
inline constexpr const DbProfileGroup& g_dbProfileShare = g_dbProfileGroupNames[6];
static_assert(g_dbProfileShare.name == "profileshare");

// An unknown name means all settings; null if nobody has such a name.
constexpr const DbProfileGroup* DbFindProfileGroup(std::string_view a_name)
{
    for (const DbProfileGroup& group : g_dbProfileGroupNames) {
        if (group.name == a_name) {
            return &group;
        }
    }
    return nullptr;
}
