// The built-in profile: the values of all settings before a scanner model, a profile or the user
// changes them.

#pragma once

#include <string_view>

#include "db/model/db_types.h"

struct CDbProfileItem;

// Sets the access, value, list and limits of all settings from an XML text. If a_xml is empty, the
// text is read from the resource DATABASE. If a_profile isn't null, it receives the id and the
// names of the built-in profile. Returns DB_STS_FAILED if the text is missing or has an error. The
// settings before the error have then already been changed.
EDBSTS DbLoadBuiltInValues(std::string_view a_xml = {}, CDbProfileItem* a_profile = nullptr);

// Resets the sorting rules and most settings to their defaults: the settings that profiles contain,
// and those that only last for a session, such as the units and the current window. A few of them,
// such as the counters of the imprinter, keep their values unless a_resetsAll is true. Doesn't run
// any rules: call DbRunRules afterwards.
void DbResetToBuiltInValues(bool a_resetsAll);
