// FailingAllocations: makes memory allocations of one thread fail.

#pragma once

#include <climits>

// While the object exists, the first a_successCount allocations of this thread succeed. The next
// a_failureCount allocations fail, and after them allocations succeed again.
class FailingAllocations {
public:
    explicit FailingAllocations(int a_successCount, int a_failureCount = INT_MAX);
    ~FailingAllocations();
    FailingAllocations(const FailingAllocations&) = delete;
    FailingAllocations& operator=(const FailingAllocations&) = delete;

    // Returns true if an allocation has failed since the last FailingAllocations was created.
    static bool HasFailed();
};
