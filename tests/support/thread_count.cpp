#include "tests/support/thread_count.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <unistd.h>

#include "tests/support/wait_until.h"

int CountThreads()
{
    return static_cast<int>(
        std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

// Returns how often the other threads of this process have waited for something.
static long CountVoluntaryContextSwitches()
{
    constexpr std::string_view mark = "voluntary_ctxt_switches:";
    long all = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::ifstream status(thread.path() / "status");
        for (std::string line; std::getline(status, line);) {
            if (line.starts_with(mark) && thread.path().filename() != std::to_string(gettid())) {
                all += std::stol(line.substr(mark.size()));
            }
        }
    }
    return all;
}

bool WaitForOtherThreadsToPoll()
{
    constexpr int times = 10;
    const long before = CountVoluntaryContextSwitches();
    return WaitUntil([&] { return CountVoluntaryContextSwitches() >= before + times; });
}

bool WaitForThreadCount(int a_maxCount)
{
    return WaitUntil([a_maxCount] { return CountThreads() <= a_maxCount; });
}
