// A lack of memory, for one thread.

#pragma once

// While it lives, this thread's allocation number a_good and all that follow fail.
class ScarceMemory {
public:
    explicit ScarceMemory(int a_good);
    ~ScarceMemory();
    ScarceMemory(const ScarceMemory&) = delete;
    ScarceMemory& operator=(const ScarceMemory&) = delete;

    static bool HasFailed(); // one at least, since the last one was made
};
