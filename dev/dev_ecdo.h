// The dropout colors: colors that a scanner can remove from its images.

#pragma once

#include <string_view>
#include <vector>

#include "db/model/db_records.h"
#include "dev/dev_parts.h"

struct DevDropoutColors {
    std::vector<DbEcdo> known;   // built into the device
    std::vector<DbEcdo> learned; // added by users
};

// Reads the dropout colors from a device's reply to <getecdo>. Returns no colors if the reply
// reports a failure.
DevDropoutColors DevParseEcdoColors(std::string_view a_reply);

// Queries the dropout colors of the devices, with names in the user's language. The colors that all
// devices support are stored in the database.
void DevReadEcdoColorsFromDevices(const DevSessionParts& a_parts);
