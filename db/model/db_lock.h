// The lock of the capability database: one for the process, as there is one database.

#pragma once

#include <atomic>
#include <mutex>
#include <utility>

#include "os/base/os_mutex.h"

class CDbPass;

// What a thread does with the database.
struct DbThread {
    unsigned states = 0;     // bits of EDBSTATE
    CDbPass* pass = nullptr; // the change to which capabilities react right now
};
DbThread& DbFindThread(); // the caller's

// Operations call each other, so a thread may take it again, which costs next to nothing; and
// device libraries are called from within operations, so it can be let go whole, however often it
// was taken.
class OS_LOCK_CHECK(capability("mutex")) CDbLock {
public:
    void lock() OS_LOCK_CHECK(acquire_capability())
    {
        if (!IsMine()) {
            Take(0);
        }
        ++m_depth;
    }
    void unlock() OS_LOCK_CHECK(release_capability())
    {
        if (--m_depth == 0) {
            Give();
        }
    }
    // The caller's. Each rule asks for it, so it is at hand while the lock is held.
    DbThread& Thread() { return IsMine() ? *m_thread : DbFindThread(); }

private:
    friend class CDbCallOut;
    bool IsMine() const
    {
        return m_owner.load(std::memory_order_relaxed) == __builtin_thread_pointer();
    }
    void Take(int a_depth)
    {
        m_mutex.lock();
        m_owner.store(__builtin_thread_pointer(), std::memory_order_relaxed);
        m_thread = &DbFindThread();
        m_depth = a_depth;
    }
    void Give()
    {
        m_owner.store(nullptr, std::memory_order_relaxed);
        m_mutex.unlock();
    }
    int LetGo()
    {
        const int depth = std::exchange(m_depth, 0);
        Give();
        return depth;
    }

    std::mutex m_mutex;
    std::atomic<void*> m_owner = nullptr; // only its owner finds itself here
    DbThread* m_thread = nullptr;         // the owner's
    int m_depth = 0;
};

inline CDbLock g_dbLock;

// Stands around each call of somebody else's code. Its thread holds the lock, and other threads
// may change any value meanwhile.
class CDbCallOut {
public:
    CDbCallOut() OS_REQUIRES(g_dbLock) : m_depth(g_dbLock.LetGo()) {}
    ~CDbCallOut() { g_dbLock.Take(m_depth); }
    CDbCallOut(const CDbCallOut&) = delete;
    CDbCallOut& operator=(const CDbCallOut&) = delete;

private:
    const int m_depth;
};
