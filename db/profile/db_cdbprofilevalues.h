// Applies the values in a profile's file to the settings. First call DbApplyProfileValues, which
// stores all values, and then DbRunRulesForProfileValues. A rule may need several of the values, so
// no rules run before all values are stored.

#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "db/profile/db_cdbprofileitem.h"

class CDbDatum;
class CDbProfileDocument;

// The settings that got their values from a profile's file.
struct DbAppliedValues {
    std::vector<CDbDatum*> numbers; // the settings with a number, in the order of the file
    std::vector<CDbDatum*> changed; // the settings whose values have changed
};
// Applies the values in a_document to the settings. Other settings don't react. Values that the
// scanner doesn't support are replaced by similar ones, or ignored. a_profile is the current
// profile.
DbAppliedValues DbApplyProfileValues(const CDbProfileDocument& a_document,
                                     const CDbProfileItem& a_profile,
                                     const DbProfileFolders& a_folders);
// Runs the rules of the settings. a_applied is the result of DbApplyProfileValues. If a rule has
// changed a number from the profile, restores this number afterwards, as far as the setting still
// allows it.
//
// If a_isPartialProfile is false, runs the rules as if all settings had changed, and not only those
// in a_applied.changed.
void DbRunRulesForProfileValues(const DbAppliedValues& a_applied, bool a_isPartialProfile);

// Converts the text of a value in a profile to a number. The text is the keyword of an enumeration,
// or a decimal number for a range. Returns no value if the keyword is unknown or the text is empty.
std::optional<int> DbParseProfileValue(const CDbDatum& a_setting, std::string_view a_text);
// Stores a_value as the current value and as the profile's value. If a_setting is a range and
// a_value is outside its limits, stores the nearest limit instead. If a_setting is an enumeration
// that doesn't offer a_value, changes nothing and returns false.
bool DbApplyProfileValueIfSupported(CDbDatum& a_setting, int a_value);
// Like DbApplyProfileValueIfSupported, but stores any value without checking it.
void DbApplyProfileValue(CDbDatum& a_setting, int a_value);
