// The walk over the settings that profiles are about, for whoever saves, applies or resets them.

#pragma once

#include <string>
#include <vector>

#include "db/values/db_cdbtable.h"

// Every capability that a user can change, in all windows of the model: by id, then by window, then
// by camera.
void DbVisitSettings(auto a_function)
{
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        const int windows = g_dbTable.IsInWindows(id) ? g_dbTable.windowCount : 1;
        for (int window = 0; window < windows; ++window) {
            for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
                CDbDatum* const datum = g_dbTable.Get(window, id, bin);
                if (datum != nullptr && datum->IsSupported() &&
                    datum->GetAccess() != DB_ACCESS_READONLY &&
                    datum->GetAccess() != DB_ACCESS_READONLYHIDDEN) {
                    a_function(*datum);
                }
            }
        }
    }
}

// Whether a capability belongs to one of these groups.
inline bool DbIsInGroup(const CDbDatum& a_datum, unsigned a_groups)
{
    return a_datum.GetLookup() != nullptr && a_datum.GetLookup()->IsInGroup(a_groups);
}

// Both shut each other, and the one that was set first counts: it comes first in files.
bool DbIsMergedAndSplit();

// While it lives, read-only and disabled capabilities take values, too.
struct DbProfileState : CDbDoing {
    DbProfileState() : CDbDoing(DB_STATE_PROFILE) {}
};

// After many values were laid in at once: lets each reach the others, or only these.
void DbFixCurrentAccessAll(const std::vector<CDbDatum*>* a_changed = nullptr);
// What is set now, and the lists, are the profile's from here on: nothing counts as changed.
void DbResetAllProfileNotifications();
void DbSetProfileContainer(); // only the lists

// Rules of sorting, which are no settings, and as the profile has them. False if some can't be
// followed here; these stay as they were. Without any, all go back to the defaults.
bool DbSetSortingRules(int a_scope, const std::string& a_rules, const std::string& a_saved);
