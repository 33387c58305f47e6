// OsMonitorListener: the program that a device monitor works for, and which hears of scanners.

#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <string>

#include "os/base/os_mutex.h"

class OsMonitorListener {
public:
    using Callback = int (*)(const char* a_message, void* a_context);
    OsMonitorListener(Callback a_callback, void* a_context) // null: it doesn't want messages
        : m_callback(a_callback), m_context(a_context)
    {
    }

    // News come from several threads. One of them does all the work, in its order, with no lock
    // held, so the program hears one thing after the other and may call whatever it wants.
    using Work = std::function<void()>;
    void Open();
    void Do(Work a_work);
    void Close(); // what waits is forgotten, and nothing is taken any more

    void Tell(const std::string& a_message) const;

    // Who is logged in, as messages tell.
    std::string UserName();
    void SetUserName(const std::string& a_name);

private:
    bool Next(Work* a_work);

    const Callback m_callback;
    void* const m_context;

    OsMutex m_lock;
    bool m_isOpen OS_GUARDED_BY(m_lock) = false;
    bool m_isBusy OS_GUARDED_BY(m_lock) = false; // somebody works
    std::deque<Work> m_waiting OS_GUARDED_BY(m_lock);
    std::string m_userName OS_GUARDED_BY(m_lock);
};

// Events outlive whoever caused them: was this one there before we were? Not when the clock has
// been set back since. Seconds since 1970; a_tolerance in seconds.
bool OsIsOldEvent(int64_t a_timestamp, long a_tolerance);
