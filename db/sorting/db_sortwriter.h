// Writes sorting rules as XML: for the scanner and profiles, or for the user interface, which is
// the settings window or a window of the front end.

#pragma once

#include "db/sorting/db_sortrules.h"

// Which parts of the sorting rules are written for the user interface. By default, everything is
// written.
struct DbSortView {
    int selectedLevels = 0;         // number of upper levels with only the selected rule
    bool hasFeatureSettings = true; // also the settings of the feature itself
    bool isEditing = false;         // without unique values (isUnique) that another rule has
    // If not null, settings that have the same value in comparedRules aren't written.
    const DbSortRule* comparedRules = nullptr;
};

// Returns a_rules as XML for the scanner and for profiles.
std::string DbSortCreateXmlForScanner(const DbSortRule& a_rules);
// Returns the sorting rules a_rules as XML for the user interface, with the access, limits and
// labels of values.
std::string DbSortCreateXmlForUser(const DbSortRule& a_rules,
                                   const CDbSortChoices& a_supportedValues,
                                   const DbSortView& a_view);
