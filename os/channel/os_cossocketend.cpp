// How the endpoints of a connection wait, and how other threads cancel these waits.

#include "os/channel/os_cossocketend.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <sys/eventfd.h>
#include <unistd.h>

OsWaitCanceller::OsWaitCanceller() : m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void OsWaitCanceller::CancelRunningOrNext()
{
    const OsGuard guard(m_lock);
    m_isNextCancelled = m_runningCount == 0;
    m_cancelledCount = m_runningCount;
    m_lastCancelled = std::max<uint64_t>(m_lastCancelled, m_lastNumber);
    if (m_cancelledCount > 0) {
        eventfd_write(m_wake.Get(), 1);
    }
}

void OsWaitCanceller::CancelPermanently()
{
    const OsGuard guard(m_lock);
    m_lastCancelled = UINT64_MAX;
    m_cancelledCount = UINT_MAX;
    eventfd_write(m_wake.Get(), 1);
}

OsCancellableWait::OsCancellableWait(OsWaitCanceller& a_canceller) : m_canceller(a_canceller)
{
    const OsGuard guard(m_canceller.m_lock);
    if (m_canceller.m_isNextCancelled.exchange(false)) {
        return; // this wait is cancelled from the start
    }
    ++m_canceller.m_runningCount;
    m_number = ++m_canceller.m_lastNumber;
}

OsCancellableWait::~OsCancellableWait()
{
    if (m_number == 0) {
        return;
    }
    const OsGuard guard(m_canceller.m_lock);
    --m_canceller.m_runningCount;
    if (IsWaitCancelled() && --m_canceller.m_cancelledCount == 0) {
        eventfd_t ignored = 0;
        eventfd_read(m_canceller.m_wake.Get(), &ignored);
    }
}

EOSSTS OsWaitCanceller::Poll(int a_descriptor, short a_events, int a_timeoutMs) const
{
    pollfd descriptors[] = {{m_wake.Get(), POLLIN, 0}, {a_descriptor, a_events, 0}};
    const int ready = OsPollCancellable(descriptors, std::size(descriptors), a_timeoutMs);
    if (ready < 0 && errno != EINTR) {
        return OS_STS_FAILED;
    }
    return ready == 0 ? OS_STS_TIMEOUT : OS_STS_SUCCESS;
}

void COsSocketEndpoint::SetPeerProcess(uint64_t a_pid)
{
    m_peerProcess = a_pid == 0 ? 0 : OsProcessGetIdentity(a_pid);
}

bool COsSocketEndpoint::HasPeerEnded() const
{
    const OsProcessIdentity watched = m_peerProcess;
    return watched != 0 && !OsProcessIsRunning(watched);
}

void COsSocketEndpoint::CancelWaitsPermanently()
{
    m_inputWaits.CancelPermanently();
    m_outputWaits.CancelPermanently();
}
