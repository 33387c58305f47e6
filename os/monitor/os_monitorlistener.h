// OsClientNotifier: reports scanners and button events to the program that uses a monitor.

#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <string>

#include "os/base/os_mutex.h"

class OsClientNotifier {
public:
    using Callback = int (*)(const char* a_message, void* a_context);
    // a_callback receives the XML messages about connected scanners and pressed buttons. It may be
    // null.
    OsClientNotifier(Callback a_callback, void* a_context)
        : m_callback(a_callback), m_context(a_context)
    {
    }

    // A function that is passed to RunInOrder, for example to report a connected scanner with
    // SendMessage. RunInOrder calls these functions one at a time, in the order in which they were
    // passed, while no lock is held.
    using Work = std::function<void()>;
    // Enables RunInOrder, which does nothing before this call.
    void Open();
    // Calls a_work. If RunInOrder is already calling another function, returns immediately, and
    // a_work is called after that function.
    void RunInOrder(Work a_work);
    // Discards the functions that RunInOrder hasn't called yet. Afterwards, RunInOrder does nothing
    // until Open is called again.
    void Close();

    // Passes a_message to the client's callback, if there is one.
    void SendMessage(const std::string& a_message) const;

    // Returns the name of the logged-in user, for messages to the client.
    std::string GetUserName();
    void SetUserName(const std::string& a_name);

private:
    bool Next(Work* a_work);

    const Callback m_callback;
    void* const m_context;

    OsMutex m_lock;
    bool m_isOpen OS_GUARDED_BY(m_lock) = false;
    bool m_isBusy OS_GUARDED_BY(m_lock) = false; // a thread is calling functions
    std::deque<Work> m_waiting OS_GUARDED_BY(m_lock);
    std::string m_userName OS_GUARDED_BY(m_lock);
};

// Returns true if an event is older than this process and must be ignored. Events are stored in
// files, so a new process also finds old events. a_eventTime is in seconds since 1970.
//
// Events that are at most a_toleranceSeconds seconds older than the process are accepted. If the
// clock was set back after the start of the process, all events are accepted.
bool OsIsEventOlderThanProcess(int64_t a_eventTime, long a_toleranceSeconds);
