// g_dbLock, the database lock: protects all settings.

#pragma once

#include <atomic>
#include <mutex>
#include <utility>

#include "os/base/os_mutex.h"

class CDbReactionPass;

// The state of one thread that uses the database.
struct DbThreadState {
    unsigned states = 0; // operations that are in progress, as bits 1 << EDBSTATE
    CDbReactionPass* reactionPass = nullptr; // the change to which settings are reacting, or null
};
DbThreadState& DbGetThreadState(); // of the calling thread

// The database lock. A thread may lock it several times, which costs next to nothing. For calls of
// device libraries, CDbUnlockScope releases it completely, however often it was locked.
class OS_LOCK_CHECK(capability("mutex")) CDbLock {
public:
    void lock() OS_LOCK_CHECK(acquire_capability())
    {
        if (!IsHeldByThisThread()) {
            Acquire(0);
        }
        ++m_lockCount;
    }
    void unlock() OS_LOCK_CHECK(release_capability())
    {
        if (--m_lockCount == 0) {
            Release();
        }
    }
    // Returns the state of the calling thread. This is fast if the thread holds the lock, because
    // the lock stores a pointer to the state of its holder.
    DbThreadState& GetThreadState()
    {
        return IsHeldByThisThread() ? *m_thread : DbGetThreadState();
    }

private:
    friend class CDbUnlockScope;
    bool IsHeldByThisThread() const
    {
        return m_owner.load(std::memory_order_relaxed) == __builtin_thread_pointer();
    }
    void Acquire(int a_lockCount)
    {
        m_mutex.lock();
        m_owner.store(__builtin_thread_pointer(), std::memory_order_relaxed);
        m_thread = &DbGetThreadState();
        m_lockCount = a_lockCount;
    }
    void Release()
    {
        m_owner.store(nullptr, std::memory_order_relaxed);
        m_mutex.unlock();
    }
    // Releases the lock completely. Returns how often it was locked, so that Acquire can restore
    // this number.
    int ReleaseAndGetLockCount()
    {
        const int depth = std::exchange(m_lockCount, 0);
        Release();
        return depth;
    }

    std::mutex m_mutex;
    std::atomic<void*> m_owner = nullptr; // the thread that holds the lock, or null
    DbThreadState* m_thread = nullptr;    // the state of that thread
    int m_lockCount = 0;                  // how often that thread has locked this
};

inline CDbLock g_dbLock;

// Releases the database lock while this object exists, and acquires it again afterwards. Create
// such an object while you call a device library. Other threads may change any value during the
// call.
class CDbUnlockScope {
public:
    CDbUnlockScope() OS_REQUIRES(g_dbLock) : m_lockCount(g_dbLock.ReleaseAndGetLockCount()) {}
    ~CDbUnlockScope() { g_dbLock.Acquire(m_lockCount); }
    CDbUnlockScope(const CDbUnlockScope&) = delete;
    CDbUnlockScope& operator=(const CDbUnlockScope&) = delete;

private:
    const int m_lockCount;
};
