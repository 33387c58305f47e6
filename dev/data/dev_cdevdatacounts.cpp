// The file of a scanner's accumulators.

#include "dev/data/dev_cdevdatacounts.h"

#include <algorithm>
#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"

struct Accumulator {
    const char* name;
    std::optional<int32_t> DevAccumulators::*value;
};

static constexpr Accumulator s_accumulators[] = {
    {"multifeedcount", &DevAccumulators::multifeeds},
    {"paperjamcount", &DevAccumulators::paperJams},
    {"othererrorcount", &DevAccumulators::otherErrors},
};

EOSSTS DevSetAccumulators(const DevDataFolder& a_folder, const DevAccumulators& a_counts,
                          bool a_isAdding)
{
    const std::string path = a_folder.Path("accumulators.xml");
    std::string before;
    if (a_isAdding) {
        uid_t owner = 0;
        const EOSSTS status = OsReadOwnedFile(path, -1, &before, &owner);
        if (status != OS_STS_SUCCESS && status != OS_STS_FILENOTFOUND) {
            OS_LOG_ERROR("Open failed...<%s>", path.c_str());
            return status; // the counts aren't lost yet
        }
    }
    std::string text = "<accumulators>\n";
    for (const Accumulator& accumulator : s_accumulators) {
        const int64_t old =
            std::strtoll(OsXmlElement(before, accumulator.name).c_str(), nullptr, 10);
        const int64_t count = std::clamp<int64_t>(old, INT32_MIN, INT32_MAX) +
                              (a_counts.*accumulator.value).value_or(0);
        text += "\t" + OsXmlMake(accumulator.name, std::to_string(count)) + "\n";
    }
    text += "</accumulators>";
    return COsFile::ReplaceFile(path.c_str(), text.data(), text.size());
}
