// Controls when a thread can be cancelled with pthread_cancel. Threads of the library can be
// cancelled only while they wait, or while they call external code that may hang. At any other
// time, a cancellation could leave data half changed.

#pragma once

#include <poll.h>

// Allows the calling thread to be cancelled while this object exists, unless the thread also has an
// OsBlockCancelScope. Create such an object around waits, and around calls of external code that
// may hang.
class OsAllowCancelScope {
public:
    OsAllowCancelScope();
    ~OsAllowCancelScope();
    OsAllowCancelScope(const OsAllowCancelScope&) = delete;
    OsAllowCancelScope& operator=(const OsAllowCancelScope&) = delete;

private:
    int m_oldState = 0;
};

// Ends the calling thread if it has been cancelled. Call this function after waits that the system
// doesn't interrupt for a cancellation, such as futex calls.
void OsExitThreadIfCancelled();

// Calls poll(). The calling thread can be cancelled while it waits.
int OsPollCancellable(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds);

// Prevents the cancellation of the calling thread while this object exists, even during waits. Use
// this class while an object is being deleted, and in functions that the host process calls.
class OsBlockCancelScope {
public:
    OsBlockCancelScope();
    ~OsBlockCancelScope();
    OsBlockCancelScope(const OsBlockCancelScope&) = delete;
    OsBlockCancelScope& operator=(const OsBlockCancelScope&) = delete;

private:
    int m_oldState = 0;
};
