// Functions for code that saves, applies or resets the settings in profiles.

#pragma once

#include <string>
#include <vector>

#include "db/values/db_cdbtable.h"

// Calls a_function with each setting object that the model supports and that isn't read-only, in
// all windows of the model. The order is by id, then by window, then by camera.
void DbForEachSetting(auto a_function)
{
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        const int windows =
            g_dbSettingTable.HasValuesPerWindow(id) ? g_dbSettingTable.windowCount : 1;
        for (int window = 0; window < windows; ++window) {
            for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
                CDbDatum* const datum = g_dbSettingTable.Get(window, id, bin);
                if (datum != nullptr && datum->IsSupported() &&
                    datum->GetAccess() != DB_ACCESS_READONLY &&
                    datum->GetAccess() != DB_ACCESS_READONLYHIDDEN) {
                    a_function(*datum);
                }
            }
        }
    }
}

// Returns true if the setting belongs to one of the groups in a_groups (EDBGROUP bits).
inline bool DbIsInAnyGroup(const CDbDatum& a_setting, unsigned a_groups)
{
    return a_setting.GetLookupRecord() != nullptr &&
           a_setting.GetLookupRecord()->IsInAnyGroup(a_groups);
}

// Returns true if both IMAGEMERGE and SPLITDOCUMENTCOUNT have a value other than "none". Only one
// of these settings is then enabled. The file of a profile must contain the enabled setting first.
bool DbAreImageMergeAndSplitSelected();

// While an object of this class exists, settings accept new values even if they are read-only or
// disabled.
struct DbProfileStateScope : CDbStateScope {
    DbProfileStateScope() : CDbStateScope(DB_STATE_PROFILE) {}
};

// Lets settings react to changes, and updates the access of all settings. Call this function after
// values were stored without running the rules.
//
// a_changedSettings contains the settings that have changed. Null stands for all settings.
void DbRunRules(const std::vector<CDbDatum*>* a_changedSettings = nullptr);
// Remembers the current values of the settings as the values of the current profile. No setting
// then differs from the profile. Doesn't write the profile's file.
void DbMarkSettingsAsMatchingProfile();
// Profiles contain the lists of values of some settings, such as WINDOWBIN. Remembers the current
// lists of these settings as those of the current profile.
void DbMarkValueListsAsMatchingProfile();

// Replaces the rules for sorting sheets. a_features is g_dbSorterAll to replace all rules, or
// g_dbSorterBarcode to replace only the rules for barcodes.
//
// a_currentRulesXml contains the new current rules. If it is empty, the defaults are used. The
// rules in a_profileRulesXml are remembered as the rules of the current profile, without writing
// the profile's file.
//
// Returns false if some of the current rules were refused (see CDbSorter::Set).
bool DbSetSortingRules(int a_features, const std::string& a_currentRulesXml,
                       const std::string& a_profileRulesXml);
