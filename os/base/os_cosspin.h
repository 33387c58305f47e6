// OsRawSpinLock, a spin lock for the threads of one process.

#pragma once

#include <atomic>
#include <cstdint>
#include <sched.h>

// A spin lock, which isn't recursive. Use it only for short sections, because threads that wait for
// it keep a processor busy. OsSpinLock is the same lock with declarations for clang's thread safety
// analysis.
class OsRawSpinLock {
public:
    void lock()
    {
        while (!try_lock()) {
            sched_yield();
        }
    }
    bool try_lock() { return m_word.exchange(1, std::memory_order_acquire) == 0; }
    void unlock() { m_word.store(0, std::memory_order_release); }
    bool IsHeld() const { return m_word.load(std::memory_order_relaxed) != 0; }

private:
    std::atomic<uint32_t> m_word{0};
};
