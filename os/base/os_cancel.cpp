// Switches the cancelling of the calling thread.

#include "os/base/os_cancel.h"

#include <pthread.h>

static thread_local int t_forbidden = 0; // the number of OsNoCancel that live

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

#ifdef __SANITIZE_THREAD__ // whoever is cancelled in its own poll seems to keep all locks for ever
extern "C" int __poll(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds);
#define poll __poll
#endif

int OsPoll(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds)
{
    const OsMayCancel here;
    return poll(a_descriptors, a_count, a_milliseconds);
}
