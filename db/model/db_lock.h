// The lock of the capability database: one for the process, as there is one database.

#pragma once

#include <atomic>
#include <mutex>
#include <pthread.h>
#include <utility>

#include "os/base/os_mutex.h"

// Operations call each other, so a thread may take it again, which costs next to nothing; and
// device libraries are called from within operations, so it can be let go whole, however often it
// was taken.
class OS_LOCK_CHECK(capability("mutex")) CDbLock {
public:
    void lock() OS_LOCK_CHECK(acquire_capability())
    {
        if (m_owner.load(std::memory_order_relaxed) != pthread_self()) {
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

private:
    friend class CDbCallOut;
    void Take(int a_depth)
    {
        m_mutex.lock();
        m_owner.store(pthread_self(), std::memory_order_relaxed);
        m_depth = a_depth;
    }
    void Give()
    {
        m_owner.store({}, std::memory_order_relaxed);
        m_mutex.unlock();
    }
    int LetGo()
    {
        const int depth = std::exchange(m_depth, 0);
        Give();
        return depth;
    }

    std::mutex m_mutex;
    std::atomic<pthread_t> m_owner = {}; // only its owner finds itself here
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
