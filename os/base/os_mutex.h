// Locks whose use the compiler checks: what a lock guards says so, and clang refuses every road
// that touches it without the lock.
//
//     OsMutex m_lock;
//     int m_count OS_GUARDED_BY(m_lock) = 0;
//     void Grow() OS_REQUIRES(m_lock); // called with the lock held
//     ...
//     const OsGuard guard(m_lock);

#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "os/base/os_cancel.h"
#include "os/base/os_cosspin.h"

#ifdef __clang__
#define OS_LOCK_CHECK(...) __attribute__((__VA_ARGS__))
#else
#define OS_LOCK_CHECK(...)
#endif

#define OS_GUARDED_BY(a_lock) OS_LOCK_CHECK(guarded_by(a_lock))
#define OS_POINTEE_GUARDED_BY(a_lock) OS_LOCK_CHECK(pt_guarded_by(a_lock))
#define OS_REQUIRES(...) OS_LOCK_CHECK(requires_capability(__VA_ARGS__))
#define OS_EXCLUDES(...) OS_LOCK_CHECK(locks_excluded(__VA_ARGS__))
#define OS_ACQUIRES(...) OS_LOCK_CHECK(acquire_capability(__VA_ARGS__))
#define OS_RELEASES(...) OS_LOCK_CHECK(release_capability(__VA_ARGS__))
// For what the checker can't follow: a lock that travels between functions. Say why.
#define OS_UNCHECKED_LOCKING OS_LOCK_CHECK(no_thread_safety_analysis)

template <class Lock>
class OS_LOCK_CHECK(capability("mutex")) OsCheckedLock {
public:
    void lock() OS_LOCK_CHECK(acquire_capability()) { m_lock.lock(); }
    bool try_lock() OS_LOCK_CHECK(try_acquire_capability(true)) { return m_lock.try_lock(); }
    void unlock() OS_LOCK_CHECK(release_capability()) { m_lock.unlock(); }

private:
    friend class OsCondition;
    Lock m_lock;
};
using OsMutex = OsCheckedLock<std::mutex>;
using OsRecursiveMutex = OsCheckedLock<std::recursive_mutex>;
// For short sections that neither wait nor allocate; see os_cosspin.h.
using OsSpinLock = OsCheckedLock<OsSpinWord>;

// Holds a lock as long as it lives; Unlock and Relock open a gap in it, to call out.
template <class Lock>
class OS_LOCK_CHECK(scoped_lockable) OsGuard {
public:
    explicit OsGuard(Lock& a_lock) OS_ACQUIRES(a_lock) : m_lock(a_lock) { m_lock.lock(); }
    ~OsGuard() OS_LOCK_CHECK(release_capability())
    {
        if (m_isHeld) {
            m_lock.unlock();
        }
    }
    OsGuard(const OsGuard&) = delete;
    OsGuard& operator=(const OsGuard&) = delete;

    void Relock() OS_LOCK_CHECK(acquire_capability())
    {
        m_lock.lock();
        m_isHeld = true;
    }
    void Unlock() OS_LOCK_CHECK(release_capability())
    {
        m_isHeld = false;
        m_lock.unlock();
    }

private:
    Lock& m_lock;
    bool m_isHeld = true;
};

// Waits for a change of what a lock guards. Others may wake it too, so callers loop:
//     while (m_running != 0) { m_idle.Wait(m_lock); }
class OsCondition {
public:
    void Wait(OsMutex& a_lock) OS_REQUIRES(a_lock)
    {
        Lent lent(a_lock);
        const OsMayCancel here;
        m_condition.wait(lent.lock);
    }
    // False when the time is over.
    bool WaitUntil(OsMutex& a_lock, std::chrono::steady_clock::time_point a_end) OS_REQUIRES(a_lock)
    {
        Lent lent(a_lock);
        const OsMayCancel here;
        return m_condition.wait_until(lent.lock, a_end) == std::cv_status::no_timeout;
    }
    void NotifyAll() { m_condition.notify_all(); }

private:
    // The lock as the condition wants it. It is the caller's again afterwards, also when the thread
    // ends here.
    struct Lent {
        explicit Lent(OsMutex& a_lock) : lock(a_lock.m_lock, std::adopt_lock) {}
        ~Lent() { lock.release(); }
        std::unique_lock<std::mutex> lock;
    };

    std::condition_variable m_condition;
};
