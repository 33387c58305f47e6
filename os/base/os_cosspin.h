// Spin locks inside the process, and the guard that keeps a thread from being cancelled.

#pragma once

#include <atomic>
#include <cstdint>

// A spin lock for short sections inside one process; not recursive. It stands next to what
// it guards and is held with a guard object: std::lock_guard guard(m_lock);
// A thread that holds one cannot be cancelled.
class OsSpinWord {
public:
    void lock();
    bool try_lock();
    void unlock();
    bool IsHeld() const { return m_word.load(std::memory_order_relaxed) != 0; }

private:
    std::atomic<uint32_t> m_word{0};
};

// Keeps the calling thread from being cancelled while it lives. A destructor that may wait or
// touch a file needs one: a cancel in there would end the whole process.
class OsNoCancel {
public:
    OsNoCancel();
    ~OsNoCancel();
    OsNoCancel(const OsNoCancel&) = delete;
    OsNoCancel& operator=(const OsNoCancel&) = delete;
};

// The one place at which a thread of ours can be cancelled: called by whatever waits. Foreign code
// that may hang, such as a device library, is called while an OsMayCancel lives.
void OsCancelPoint();
class OsMayCancel {
public:
    OsMayCancel();
    ~OsMayCancel();
    OsMayCancel(const OsMayCancel&) = delete;
    OsMayCancel& operator=(const OsMayCancel&) = delete;

private:
    int m_before = 0;
};
