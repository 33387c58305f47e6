// Accumulators: how often a scanner has failed. It keeps no such counts itself.

#pragma once

#include <cstdint>
#include <optional>

#include "dev/data/dev_cdevdatafolder.h"

struct DevAccumulators {
    std::optional<int32_t> multifeeds;
    std::optional<int32_t> paperJams;
    std::optional<int32_t> otherErrors;
};

// <accumulators> with the counts of the scanner that has this folder.
std::string DevReadAccumulators(const std::string& a_folder);

// The counts become these, and 0 where none is given; or these are added to them.
EOSSTS DevSetAccumulators(const DevDataFolder& a_folder, const DevAccumulators& a_counts,
                          bool a_isAdding);
