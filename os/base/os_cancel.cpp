// Allows and prevents the cancellation of the calling thread.

#include "os/base/os_cancel.h"

#include <pthread.h>

static thread_local int t_blockerCount = 0; // number of OsBlockCancelScope objects in this thread

OsAllowCancelScope::OsAllowCancelScope()
{
    pthread_setcancelstate(t_blockerCount == 0 ? PTHREAD_CANCEL_ENABLE : PTHREAD_CANCEL_DISABLE,
                           &m_oldState);
}
OsAllowCancelScope::~OsAllowCancelScope() { pthread_setcancelstate(m_oldState, nullptr); }

OsBlockCancelScope::OsBlockCancelScope()
{
    ++t_blockerCount;
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_oldState);
}
OsBlockCancelScope::~OsBlockCancelScope()
{
    pthread_setcancelstate(m_oldState, nullptr);
    --t_blockerCount;
}

void OsExitThreadIfCancelled()
{
    const OsAllowCancelScope here;
    pthread_testcancel();
}

// ThreadSanitizer replaces poll() by its own function. A thread that is cancelled in that function
// never releases its locks, so call the original function.
#ifdef __SANITIZE_THREAD__
extern "C" int __poll(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds);
#define poll __poll
#endif

int OsPollCancellable(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds)
{
    const OsAllowCancelScope here;
    return poll(a_descriptors, a_count, a_milliseconds);
}
