// OsTimedMutex, a lock that a thread can try to acquire for a limited time:
//     const OsTimedGuard guard(m_lock, timeout);
//     if (!guard.IsHeld()) {
//         return "busy";
//     }

#pragma once

#include <utility>

#include "os/base/os_mutex.h"

class OS_LOCK_CHECK(capability("mutex")) OsTimedMutex {
public:
    void lock() OS_LOCK_CHECK(acquire_capability())
    {
        while (!TryLock(std::chrono::hours(1))) {
        }
    }
    void unlock() OS_LOCK_CHECK(release_capability())
    {
        const OsGuard guard(m_lock);
        m_isHeld = false;
        m_released.NotifyAll();
    }

private:
    friend class OsTimedGuard;
    bool TryLock(std::chrono::milliseconds a_timeout)
    {
        const auto end = std::chrono::steady_clock::now() + a_timeout;
        const OsGuard guard(m_lock);
        while (m_isHeld && m_released.WaitUntil(m_lock, end)) {
        }
        return !std::exchange(m_isHeld, true);
    }

    OsMutex m_lock;
    OsCondition m_released;
    bool m_isHeld OS_GUARDED_BY(m_lock) = false;
};

// Tries for up to a_timeout to acquire a lock. If IsHeld returns false, leave the scope without
// accessing the protected data. clang doesn't detect such an access, because it assumes that the
// lock was acquired.
class OS_LOCK_CHECK(scoped_lockable) OsTimedGuard {
public:
    OsTimedGuard(OsTimedMutex& a_lock, std::chrono::milliseconds a_timeout) OS_ACQUIRES(a_lock)
        : m_lock(a_lock), m_isHeld(a_lock.TryLock(a_timeout))
    {
    }
    ~OsTimedGuard() OS_LOCK_CHECK(release_capability())
    {
        if (m_isHeld) {
            m_lock.unlock();
        }
    }
    OsTimedGuard(const OsTimedGuard&) = delete;
    OsTimedGuard& operator=(const OsTimedGuard&) = delete;

    bool IsHeld() const { return m_isHeld; }

private:
    OsTimedMutex& m_lock;
    const bool m_isHeld;
};
