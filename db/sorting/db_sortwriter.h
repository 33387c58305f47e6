// Writes rules, for the scanner and profiles, or with all that their user interface shows.

#pragma once

#include "db/sorting/db_sortrules.h"

// What of the rules people see. At first that is all of them.
struct DbSortView {
    int selectedLevels = 0;             // so far down only the selected rule is shown
    bool isWithSettings = true;         // those of the way to sort, above its rules
    bool isEditing = false;             // what other rules have isn't offered
    const DbSortRule* before = nullptr; // only the values that are others than they were here
};

std::string DbSortWrite(const DbSortRule& a_rules);
std::string DbSortWrite(const DbSortRule& a_rules, const CDbSortOffer& a_offer,
                        const DbSortView& a_view);
