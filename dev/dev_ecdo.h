// The colors that a scanner can leave out of its images.

#pragma once

#include <string_view>
#include <vector>

#include "db/model/db_records.h"
#include "dev/dev_parts.h"

struct DevColors {
    std::vector<DbEcdo> known;   // by themselves
    std::vector<DbEcdo> learned; // from users
};

// Of one device, as it replies; none when it refuses.
DevColors DevReadEcdo(std::string_view a_reply);

// Asks for them, in the language of the user, and gives the database what it can offer.
void DevLoadEcdo(const DevParts& a_parts);
