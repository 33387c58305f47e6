// Descriptors that a forked process must not keep.

#pragma once

#include <atomic>

// A process that is forked without a new program has copies of all our descriptors, and with them
// our locks and ports, also when we have ended. While this lives, such a process finds an empty
// file in the place of the descriptor. For what only serves us: what the process may go on writing
// stays its own.
//
// Who locks a file after that makes both, the descriptor and this, under an OsNoFork: a process
// that is forked in between would share the lock.
class OsForkGuard {
public:
    explicit OsForkGuard(int a_fd);
    ~OsForkGuard();
    OsForkGuard(const OsForkGuard&) = delete;
    OsForkGuard& operator=(const OsForkGuard&) = delete;

private:
    std::atomic<int>* m_place = nullptr;
};

// While one lives, no other thread forks this process. For a few calls of the system.
class OsNoFork {
public:
    OsNoFork();
    ~OsNoFork();
    OsNoFork(const OsNoFork&) = delete;
    OsNoFork& operator=(const OsNoFork&) = delete;
};
