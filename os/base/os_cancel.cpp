// Allows and prevents the cancellation of the calling thread.

#include "os/base/os_cancel.h"

#include <pthread.h>

static thread_local int t_forbidden = 0; // number of OsNoCancel objects in this thread

OsMayCancel::OsMayCancel()
{
    pthread_setcancelstate(t_forbidden == 0 ? PTHREAD_CANCEL_ENABLE : PTHREAD_CANCEL_DISABLE,
                           &m_before);
}
OsMayCancel::~OsMayCancel() { pthread_setcancelstate(m_before, nullptr); }

OsNoCancel::OsNoCancel()
{
    ++t_forbidden;
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_before);
}
OsNoCancel::~OsNoCancel()
{
    pthread_setcancelstate(m_before, nullptr);
    --t_forbidden;
}

void OsCancelPoint()
{
    const OsMayCancel here;
    pthread_testcancel();
}

// ThreadSanitizer replaces poll() by its own function. A thread that is cancelled in that function
// never releases its locks, so call the original function.
#ifdef __SANITIZE_THREAD__
extern "C" int __poll(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds);
#define poll __poll
#endif

int OsPoll(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds)
{
    const OsMayCancel here;
    return poll(a_descriptors, a_count, a_milliseconds);
}
