// The built-in profile: the values of all settings before a scanner model, a profile or the user
// changes them.

#pragma once

#include <string_view>

#include "db/model/db_types.h"

struct CDbProfileItem;

// Sets the access and the value of all settings, and their limits or lists of values. Reads them
// from the XML text a_xml, or from the resource DATABASE if a_xml is empty. If a_profile isn't
// null, it receives the header of the built-in profile.
//
// Returns DB_STS_FAILED if the text is missing or has an error. The settings before the error have
// then already been changed.
EDBSTS DbLoadBuiltInValues(std::string_view a_xml = {}, CDbProfileItem* a_profile = nullptr);

// Resets the sorting rules, the settings that profiles can contain, and the settings that only last
// for a session. Saved profiles don't change. If a_resetsAll is false, a few settings can keep
// their values, such as the counter of the imprinter.
//
// Doesn't run any rules: call DbRunRules afterwards.
void DbResetToBuiltInValues(bool a_resetsAll);
