// Controls when a thread of the library can be cancelled with pthread_cancel: only while it waits.
// At all other times cancellation is disabled. Otherwise a cancelled thread could leave a file, a
// lock or a list half changed, and a cancellation inside a destructor would terminate the process.

#pragma once

#include <poll.h>

// Allows the calling thread to be cancelled while this object exists. Create such an object around
// each wait, and around calls of external code that may hang, such as a device library. It has no
// effect while an OsBlockCancelScope exists in the thread.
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

// Prevents the cancellation of the calling thread while this object exists, even during waits. This
// is needed in two places: while an object is being deleted, because its destructor may wait for
// other threads; and in the functions that the host process calls, because the host process may
// cancel its threads at any time.
class OsBlockCancelScope {
public:
    OsBlockCancelScope();
    ~OsBlockCancelScope();
    OsBlockCancelScope(const OsBlockCancelScope&) = delete;
    OsBlockCancelScope& operator=(const OsBlockCancelScope&) = delete;

private:
    int m_oldState = 0;
};
