#include "tests/support/thread_count.h"

#include <filesystem>

#include "tests/support/wait_until.h"

int CountThreads()
{
    return static_cast<int>(
        std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

bool AreThreadsDownTo(int a_count)
{
    return WaitUntil([a_count] { return CountThreads() <= a_count; });
}
