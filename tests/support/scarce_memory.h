// ScarceMemory: makes memory allocations of one thread fail.

#pragma once

#include <climits>

// While the object exists, the first a_good allocations of this thread succeed. The next a_bad
// allocations fail, and after them allocations succeed again.
class ScarceMemory {
public:
    explicit ScarceMemory(int a_good, int a_bad = INT_MAX);
    ~ScarceMemory();
    ScarceMemory(const ScarceMemory&) = delete;
    ScarceMemory& operator=(const ScarceMemory&) = delete;

    // Returns true if an allocation has failed since the last ScarceMemory was created.
    static bool HasFailed();
};
