// How the ends of a connection wait, and how other threads cancel these waits.

#include "os/channel/os_cossocketend.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <sys/eventfd.h>
#include <unistd.h>

OsWaitGate::OsWaitGate() : m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void OsWaitGate::EndWaits()
{
    const OsGuard guard(m_lock);
    m_isNextEnded = m_running == 0;
    m_leaving = m_running;
    m_endedUpTo = std::max<uint64_t>(m_endedUpTo, m_entered);
    if (m_leaving > 0) {
        eventfd_write(m_wake.Get(), 1);
    }
}

void OsWaitGate::EndAllFromNowOn()
{
    const OsGuard guard(m_lock);
    m_endedUpTo = UINT64_MAX;
    m_leaving = UINT_MAX;
    eventfd_write(m_wake.Get(), 1);
}

OsWait::OsWait(OsWaitGate& a_gate) : m_gate(a_gate)
{
    const OsGuard guard(m_gate.m_lock);
    if (m_gate.m_isNextEnded.exchange(false)) {
        return; // this wait is cancelled from the start
    }
    ++m_gate.m_running;
    m_number = ++m_gate.m_entered;
}

OsWait::~OsWait()
{
    if (m_number == 0) {
        return;
    }
    const OsGuard guard(m_gate.m_lock);
    --m_gate.m_running;
    if (IsEnded() && --m_gate.m_leaving == 0) {
        eventfd_t ignored = 0;
        eventfd_read(m_gate.m_wake.Get(), &ignored);
    }
}

EOSSTS OsWaitGate::Poll(int a_descriptor, short a_events, int a_milliseconds) const
{
    pollfd descriptors[] = {{m_wake.Get(), POLLIN, 0}, {a_descriptor, a_events, 0}};
    const int ready = OsPoll(descriptors, std::size(descriptors), a_milliseconds);
    if (ready < 0 && errno != EINTR) {
        return OS_STS_FAILED;
    }
    return ready == 0 ? OS_STS_TIMEOUT : OS_STS_SUCCESS;
}

void COsSocketEnd::WatchProcess(uint64_t a_pid)
{
    m_watched = a_pid == 0 ? 0 : OsProcessGetMark(a_pid);
}

bool COsSocketEnd::PeerHasGone() const
{
    const OsProcessMark watched = m_watched;
    return watched != 0 && !OsProcessLives(watched);
}

void COsSocketEnd::EndAllWaits()
{
    m_input.EndAllFromNowOn();
    m_output.EndAllFromNowOn();
}
