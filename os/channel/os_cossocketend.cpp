// How the ends of a stream wait, and how their waits are ended.

#include "os/channel/os_cossocketend.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <sys/eventfd.h>
#include <unistd.h>

#include "os/process/os_costhread.h"

OsWaitGate::OsWaitGate() : m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void OsWaitGate::EndWaits()
{
    std::lock_guard guard(m_lock);
    m_isNextInputEnded = m_running[OS_SOCKETWAY_IN] == 0;
    m_leaving = m_running[OS_SOCKETWAY_IN] + m_running[OS_SOCKETWAY_OUT];
    m_endedUpTo = std::max<uint64_t>(m_endedUpTo, m_entered);
    if (m_leaving > 0) {
        eventfd_write(m_wake.Get(), 1);
    }
}

void OsWaitGate::EndAllFromNowOn()
{
    std::lock_guard guard(m_lock);
    m_endedUpTo = UINT64_MAX;
    m_leaving = UINT_MAX;
    eventfd_write(m_wake.Get(), 1);
}

OsWait::OsWait(OsWaitGate& a_gate, OsSocketWay a_way) : m_gate(a_gate), m_way(a_way)
{
    std::lock_guard guard(m_gate.m_lock);
    if (a_way == OS_SOCKETWAY_IN && m_gate.m_isNextInputEnded.exchange(false)) {
        return; // over before it began
    }
    ++m_gate.m_running[a_way];
    m_number = ++m_gate.m_entered;
}

OsWait::~OsWait()
{
    if (m_number == 0) {
        return;
    }
    std::lock_guard guard(m_gate.m_lock);
    --m_gate.m_running[m_way];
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

bool COsSocketEnd::PeerHasGone() const
{
    const uint64_t pid = m_watchedPid;
    return pid != 0 && !OsProcessIsAlive(pid);
}
