// The built-in profile: what every capability is until a model, a profile or a user has its say.

#pragma once

#include <string_view>

#include "db/model/db_types.h"

// Gives all their access, values, lists and limits from the resource DATABASE, or from a text like
// it. What comes before a mistake stays.
EDBSTS DbLoadBuiltInValues(std::string_view a_text = {});

// Sets what profiles keep back to the defaults. A few counters and dialogs go on as they are,
// unless it is a full reset.
void DbResetToBuiltInValues(bool a_isFull);

// After many values were laid in at once: lets each reach the others.
void DbSettle();
