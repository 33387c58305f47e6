// Applies the values in a profile's file to the settings. The values are first stored without
// checks by rules and without notifying the device, because a rule may need several of them. When
// all values are stored, DbRunRulesForProfileValues runs the rules.

#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "db/profile/db_cdbprofileitem.h"

class CDbDatum;
class CDbProfileDocument;

// The settings that a profile's file has set.
struct DbAppliedValues {
    std::vector<CDbDatum*> numbers; // the settings with a number, in the order of the file
    std::vector<CDbDatum*> changed; // the settings whose values have changed
};
// Applies the values in a_document to the settings, without running any rules. Values that the
// scanner doesn't support are replaced by similar ones, or ignored. a_profile is the current
// profile.
DbAppliedValues DbApplyProfileValues(const CDbProfileDocument& a_document,
                                     const CDbProfileItem& a_profile,
                                     const DbProfileFolders& a_folders);
// Runs the rules of the settings after DbApplyProfileValues. Then restores the numbers in a_applied
// that the rules have changed, so that the settings have the values in the file. If
// a_isPartialProfile is true, the file contains only a group of settings, and only the rules that
// react to changed settings run.
void DbRunRulesForProfileValues(const DbAppliedValues& a_applied, bool a_isPartialProfile);

// Converts the text of a value in a profile to a number. For an enumeration, the text is a keyword.
// For a range, it is a decimal number. Returns no value if the keyword is unknown or the number is
// empty.
std::optional<int> DbParseProfileValue(const CDbDatum& a_setting, std::string_view a_text);
// Stores a number as the setting's current value and as the profile's value. If it is outside of
// the limits of a range, the nearest limit is stored. Returns false if an enumeration doesn't offer
// the value.
bool DbStoreProfileValueIfSupported(CDbDatum& a_setting, int a_value);
// Like DbStoreProfileValueIfSupported, but stores any value without checking it.
void DbStoreProfileValue(CDbDatum& a_setting, int a_value);
