// A lack of memory, for one thread.

#pragma once

#include <climits>

// While it lives, a_bad allocations of this thread fail after the first a_good.
class ScarceMemory {
public:
    explicit ScarceMemory(int a_good, int a_bad = INT_MAX);
    ~ScarceMemory();
    ScarceMemory(const ScarceMemory&) = delete;
    ScarceMemory& operator=(const ScarceMemory&) = delete;

    static bool HasFailed(); // one at least, since the last one was made
};
