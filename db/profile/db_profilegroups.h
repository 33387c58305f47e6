// The groups of settings that a profile's file can contain.

#pragma once

#include <string_view>

#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbdatum.h"

struct DbProfileGroup {
    std::string_view name;
    unsigned settings = g_dbProfileGroups; // EDBGROUP bits
    int sortingScope = g_dbSorterAll; // the sorting rules in the group (g_dbSorter...); 0: none
    // If true, the values in the file are applied on top of the current settings. If false, the
    // settings are first reset with DbResetToBuiltInValues.
    bool isAppliedOnTop = false;
};

inline constexpr DbProfileGroup g_dbProfileFileGroups[] = {
    // Profiles are saved with the settings in the group "profilenormalsave". Front ends can request
    // a file with the settings in any other group, except "profileshare".
    {"profilenormalsave"},
    {"profileall"},
    {"profileblob"},
    {"profileiaprinter",
     DB_GROUP_IMPRINTER | DB_GROUP_IMAGEADDRESS | DB_GROUP_BATCH | DB_GROUP_PATCH, 0, true},
    {"profilenoiaprinter",
     g_dbProfileGroups &
         ~(DB_GROUP_IMPRINTER | DB_GROUP_IMAGEADDRESS | DB_GROUP_BATCH | DB_GROUP_PATCH),
     0, true},
    {"profilesortbarcode", DB_GROUP_SORTBARCODE, g_dbSorterBarcode, true},
    {"profileshare", DB_GROUP_SHARED}, // the settings that all profiles share
};
inline constexpr const DbProfileGroup& g_dbProfileSave = g_dbProfileFileGroups[0];
inline constexpr const DbProfileGroup& g_dbProfileAll = g_dbProfileFileGroups[1];
inline constexpr const DbProfileGroup& g_dbProfileShare = g_dbProfileFileGroups[6];
static_assert(g_dbProfileShare.name == "profileshare");

// Returns the group with this name, or null if there is none. For unknown names, callers use
// g_dbProfileAll.
constexpr const DbProfileGroup* DbFindProfileGroup(std::string_view a_name)
{
    for (const DbProfileGroup& group : g_dbProfileFileGroups) {
        if (group.name == a_name) {
            return &group;
        }
    }
    return nullptr;
}
