// A lock for those who don't wait for ever:
//     const OsTimedGuard guard(m_lock, patience);
//     if (!guard.IsHeld()) {
//         return "busy";
//     }

#pragma once

#include "os/base/os_mutex.h"

class OS_LOCK_CHECK(capability("mutex")) OsTimedMutex {
public:
    void lock() OS_LOCK_CHECK(acquire_capability()) { m_lock.lock(); }
    void unlock() OS_LOCK_CHECK(release_capability()) { m_lock.unlock(); }

private:
    friend class OsTimedGuard;
    std::timed_mutex m_lock;
};

// The compiler takes the lock for held: whoever didn't get it has to leave.
class OS_LOCK_CHECK(scoped_lockable) OsTimedGuard {
public:
    OsTimedGuard(OsTimedMutex& a_lock, std::chrono::milliseconds a_patience) OS_ACQUIRES(a_lock)
        : m_lock(a_lock.m_lock, a_patience)
    {
    }
    ~OsTimedGuard() OS_LOCK_CHECK(release_capability()) {}
    OsTimedGuard(const OsTimedGuard&) = delete;
    OsTimedGuard& operator=(const OsTimedGuard&) = delete;

    bool IsHeld() const { return m_lock.owns_lock(); }

private:
    std::unique_lock<std::timed_mutex> m_lock;
};
