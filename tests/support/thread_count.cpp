#include "tests/support/thread_count.h"

#include <chrono>
#include <filesystem>
#include <thread>

using namespace std::chrono_literals;

int CountThreads()
{
    return static_cast<int>(
        std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

bool AreThreadsDownTo(int a_count)
{
    const auto end = std::chrono::steady_clock::now() + 5s;
    while (CountThreads() > a_count && std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(1ms);
    }
    return CountThreads() <= a_count;
}
