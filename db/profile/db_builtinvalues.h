// The built-in profile: what every capability is until a model, a profile or a user has its say.

#pragma once

#include <string_view>

#include "db/model/db_types.h"

struct CDbProfileItem;

// Gives all their access, values, lists and limits from the resource DATABASE, or from a text like
// it, and the profile its names. What comes before a mistake stays.
EDBSTS DbLoadBuiltInValues(std::string_view a_text = {}, CDbProfileItem* a_profile = nullptr);

// Sets what profiles keep back to the defaults. A few counters and dialogs go on as they are,
// unless it is a full reset. The settings haven't reached each other yet (db_profilesettings.h).
void DbResetToBuiltInValues(bool a_isFull);
