// Accumulators: counts of a scanner's failures. The scanner doesn't count them itself, so they are
// stored in a file on the computer.

#pragma once

#include <cstdint>
#include <optional>

#include "dev/data/dev_cdevdatafolder.h"

struct DevFailureCounts {
    std::optional<int32_t> multifeeds;
    std::optional<int32_t> paperJams;
    std::optional<int32_t> otherErrors;
};

// Returns an <accumulators> element with the counts of a scanner's failures (DevFailureCounts).
// They are stored in a_dataFolder, the data folder of the scanner. Counts that were never stored
// are 0.
std::string DevReadFailureCountsXml(const std::string& a_dataFolder);

// Stores the counts of a scanner's failures. If a_addsToStoredCounts is true, a_counts is added to
// the stored counts. Otherwise, a_counts replaces them, and counts that are missing in a_counts
// become 0.
EOSSTS DevWriteFailureCounts(const DevDataFolderLock& a_folder, const DevFailureCounts& a_counts,
                             bool a_addsToStoredCounts);
