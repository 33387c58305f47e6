// g_dbLock, the database lock: protects all settings.

#pragma once

#include <atomic>
#include <mutex>
#include <utility>

#include "os/base/os_mutex.h"

class CDbPass;

// The state of one thread that uses the database.
struct DbThread {
    unsigned states = 0;     // operations that are in progress, as bits 1 << EDBSTATE
    CDbPass* pass = nullptr; // the change to which settings are reacting, or null
};
DbThread& DbFindThread(); // of the calling thread

// The lock of the database. A thread may lock it several times, because functions of the database
// call each other. This costs next to nothing. The functions also call device libraries. During
// these calls, CDbCallOut releases the lock completely, however often it was locked.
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
    // Returns the state of the calling thread. Rules call this very often, so the lock stores a
    // pointer to the state of the thread that holds it.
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
    // Releases the lock completely. Returns how often it was locked, so that Take can restore this.
    int LetGo()
    {
        const int depth = std::exchange(m_depth, 0);
        Give();
        return depth;
    }

    std::mutex m_mutex;
    std::atomic<void*> m_owner = nullptr; // the thread that holds the lock, or null
    DbThread* m_thread = nullptr;         // the state of that thread
    int m_depth = 0;                      // how often that thread has locked this
};

inline CDbLock g_dbLock;

// Releases the database lock while this object exists, and acquires it again afterwards. Every call
// of code outside the database, such as a device library, needs such an object. Other threads may
// change any value during the call.
class CDbCallOut {
public:
    CDbCallOut() OS_REQUIRES(g_dbLock) : m_depth(g_dbLock.LetGo()) {}
    ~CDbCallOut() { g_dbLock.Take(m_depth); }
    CDbCallOut(const CDbCallOut&) = delete;
    CDbCallOut& operator=(const CDbCallOut&) = delete;

private:
    const int m_depth;
};
