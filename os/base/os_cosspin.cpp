// Spin locks. A thread that holds one must not be cancelled: nobody could ever take it again.

#include "os/base/os_cosspin.h"

#include <pthread.h>
#include <sched.h>

namespace {
thread_local int t_noCancelDepth = 0;
thread_local int t_cancelState = PTHREAD_CANCEL_ENABLE;

void CancelOff()
{
    if (t_noCancelDepth++ == 0) {
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &t_cancelState);
    }
}

void CancelRestore()
{
    if (--t_noCancelDepth == 0) {
        pthread_setcancelstate(t_cancelState, nullptr);
    }
}
} // namespace

OsNoCancel::OsNoCancel() { CancelOff(); }
OsNoCancel::~OsNoCancel() { CancelRestore(); }

bool OsSpinWord::try_lock()
{
    CancelOff();
    uint32_t expected = 0;
    if (m_word.compare_exchange_strong(expected, 1, std::memory_order_acquire)) {
        return true;
    }
    CancelRestore();
    return false;
}

void OsSpinWord::lock()
{
    while (!try_lock()) {
        sched_yield();
    }
}

void OsSpinWord::unlock()
{
    m_word.store(0, std::memory_order_release);
    CancelRestore();
}

OsMayCancel::OsMayCancel()
{
    pthread_setcancelstate(t_noCancelDepth == 0 ? PTHREAD_CANCEL_ENABLE : PTHREAD_CANCEL_DISABLE,
                           &m_before);
}
OsMayCancel::~OsMayCancel() { pthread_setcancelstate(m_before, nullptr); }

void OsCancelPoint()
{
    const OsMayCancel here;
    pthread_testcancel();
}
