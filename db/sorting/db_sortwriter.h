// Writes sorting rules as XML: for the scanner and profiles, or for the user interface.

#pragma once

#include "db/sorting/db_sortrules.h"

// Which parts of the rules are written for the user interface. By default, everything is written.
struct DbSortView {
    int selectedLevels = 0;         // on so many upper levels, only the selected rule is written
    bool hasFeatureSettings = true; // also the settings of the feature itself
    bool isEditing = false; // without values that only one rule may have, if another rule has them
    const DbSortRule* comparedRules =
        nullptr; // if not null: only settings that differ from these rules
};

// Writes the rules for the scanner and for profiles.
std::string DbSortCreateXml(const DbSortRule& a_rules);
// Writes the rules for the user interface, with the access, limits and labels of values.
std::string DbSortCreateXml(const DbSortRule& a_rules, const CDbSortChoices& a_supportedValues,
                            const DbSortView& a_view);
