// Locks that clang checks at compile time. Declare which lock protects a variable, and which lock a
// function needs. clang then reports each access without the lock:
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

// For variables: names the lock that protects the variable, or the data to which it points.
#define OS_GUARDED_BY(a_lock) OS_LOCK_CHECK(guarded_by(a_lock))
#define OS_POINTEE_GUARDED_BY(a_lock) OS_LOCK_CHECK(pt_guarded_by(a_lock))
// For functions: names the locks that the caller must hold or must not hold, or that the function
// acquires or releases.
#define OS_REQUIRES(...) OS_LOCK_CHECK(requires_capability(__VA_ARGS__))
#define OS_EXCLUDES(...) OS_LOCK_CHECK(locks_excluded(__VA_ARGS__))
#define OS_ACQUIRES(...) OS_LOCK_CHECK(acquire_capability(__VA_ARGS__))
#define OS_RELEASES(...) OS_LOCK_CHECK(release_capability(__VA_ARGS__))
// Turns clang's check off for a function, for example if one function acquires a lock and another
// one releases it. Give the reason in a comment.
#define OS_UNCHECKED_LOCKING OS_LOCK_CHECK(no_thread_safety_analysis)

// A lock of the class Lock, with the declarations for clang's thread safety analysis.
template <class Lock>
class OS_LOCK_CHECK(capability("mutex")) OsAnnotatedLock {
public:
    void lock() OS_LOCK_CHECK(acquire_capability()) { m_lock.lock(); }
    bool try_lock() OS_LOCK_CHECK(try_acquire_capability(true)) { return m_lock.try_lock(); }
    void unlock() OS_LOCK_CHECK(release_capability()) { m_lock.unlock(); }

private:
    friend class OsCondition;
    Lock m_lock;
};
using OsMutex = OsAnnotatedLock<std::mutex>;
using OsRecursiveMutex = OsAnnotatedLock<std::recursive_mutex>;
// A lock only for short sections, because threads that wait for it keep a processor busy. It isn't
// recursive.
using OsSpinLock = OsAnnotatedLock<OsRawSpinLock>;

// Holds a lock while this object exists. Unlock releases the lock before the end of the scope, for
// example to call other code; Relock acquires it again.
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

// A condition variable for use with OsMutex. A wait may also end without a notification, so check
// the condition in a loop:
//     while (m_isHeld) { m_released.Wait(m_lock); }
// The calling thread can be cancelled while it waits.
class OsCondition {
public:
    void Wait(OsMutex& a_lock) OS_REQUIRES(a_lock)
    {
        BorrowedLock lent(a_lock);
        const OsAllowCancelScope here;
        m_condition.wait(lent.lock);
    }
    // Returns false if the wait ended because a_end was reached.
    bool WaitUntil(OsMutex& a_lock, std::chrono::steady_clock::time_point a_end) OS_REQUIRES(a_lock)
    {
        BorrowedLock lent(a_lock);
        const OsAllowCancelScope here;
        return m_condition.wait_until(lent.lock, a_end) == std::cv_status::no_timeout;
    }
    void NotifyAll() { m_condition.notify_all(); }

private:
    // Lends the caller's lock to the condition variable, which needs a std::unique_lock. The
    // destructor returns the lock to the caller, still locked, even if the thread is cancelled
    // while it waits.
    struct BorrowedLock {
        explicit BorrowedLock(OsMutex& a_lock) : lock(a_lock.m_lock, std::adopt_lock) {}
        ~BorrowedLock() { lock.release(); }
        std::unique_lock<std::mutex> lock;
    };

    std::condition_variable m_condition;
};
