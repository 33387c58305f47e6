// The lock of the capability database: one for the process, as there is one database.

#pragma once

#include <mutex>
#include <utility>

#include "os/base/os_mutex.h"

// Operations call each other, so a thread may take it again; and device libraries are called from
// within operations, so it can be let go whole, however often it was taken.
class OS_LOCK_CHECK(capability("mutex")) CDbLock {
public:
    void lock() OS_LOCK_CHECK(acquire_capability())
    {
        m_mutex.lock();
        ++m_depth;
    }
    void unlock() OS_LOCK_CHECK(release_capability())
    {
        --m_depth;
        m_mutex.unlock();
    }

private:
    friend class CDbCallOut;
    int LetGo()
    {
        const int depth = std::exchange(m_depth, 0);
        for (int i = 0; i < depth; ++i) {
            m_mutex.unlock();
        }
        return depth;
    }
    void TakeBack(int a_depth)
    {
        for (int i = 0; i < a_depth; ++i) {
            m_mutex.lock();
        }
        m_depth = a_depth;
    }

    std::recursive_mutex m_mutex;
    int m_depth = 0;
};

inline CDbLock g_dbLock;

// Stands around each call of somebody else's code. Its thread holds the lock, and other threads
// may change any value meanwhile.
class CDbCallOut {
public:
    CDbCallOut() OS_REQUIRES(g_dbLock) : m_depth(g_dbLock.LetGo()) {}
    ~CDbCallOut() { g_dbLock.TakeBack(m_depth); }
    CDbCallOut(const CDbCallOut&) = delete;
    CDbCallOut& operator=(const CDbCallOut&) = delete;

private:
    const int m_depth;
};
