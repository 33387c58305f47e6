// Reads and writes the file with a scanner's accumulators, which count its failures.

#include "dev/data/dev_cdevdatacounts.h"

#include <algorithm>
#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"

struct Accumulator {
    const char* name;
    std::optional<int32_t> DevFailureCounts::*value;
};

static constexpr Accumulator s_accumulators[] = {
    {"multifeedcount", &DevFailureCounts::multifeeds},
    {"paperjamcount", &DevFailureCounts::paperJams},
    {"othererrorcount", &DevFailureCounts::otherErrors},
};

// Adds a_counts to the counts in a_before, the previous content of the file. Returns the new
// content.
static std::string Add(const std::string& a_before, const DevFailureCounts& a_counts)
{
    std::string text = "<accumulators>\n";
    for (const Accumulator& accumulator : s_accumulators) {
        const int64_t old =
            std::strtoll(OsXmlReadElement(a_before, accumulator.name).c_str(), nullptr, 10);
        const int64_t count = std::clamp<int64_t>(old, INT32_MIN, INT32_MAX) +
                              (a_counts.*accumulator.value).value_or(0);
        text += "\t" + OsXmlCreateElement(accumulator.name, std::to_string(count)) + "\n";
    }
    return text + "</accumulators>";
}

static EOSSTS Read(const std::string& a_path, std::string* a_text)
{
    uid_t owner = 0;
    const EOSSTS status = OsReadFileAndOwner(a_path, -1, a_text, &owner);
    if (status != OS_STS_SUCCESS && status != OS_STS_FILENOTFOUND) {
        OS_LOG_ERROR("Open failed...<%s>", a_path.c_str());
        return status;
    }
    return OS_STS_SUCCESS;
}

static std::string GetFailureCountsPath(const std::string& a_folder)
{
    return a_folder + "/accumulators.xml";
}

std::string DevReadFailureCountsXml(const std::string& a_dataFolder)
{
    std::string text;
    // If this fails, all counts are 0.
    std::ignore = Read(GetFailureCountsPath(a_dataFolder), &text);
    return Add(text, {});
}

EOSSTS DevWriteFailureCounts(const DevDataFolderLock& a_folder, const DevFailureCounts& a_counts,
                             bool a_addsToStoredCounts)
{
    const std::string path = GetFailureCountsPath(a_folder.GetPath());
    std::string before;
    if (a_addsToStoredCounts) {
        if (const EOSSTS status = Read(path, &before); status != OS_STS_SUCCESS) {
            return status; // the old counts can't be read, so don't replace them
        }
    }
    const std::string text = Add(before, a_counts);
    return COsFile::ReplaceFile(path.c_str(), text.data(), text.size());
}
