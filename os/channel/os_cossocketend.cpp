// How the ends of a stream wait, and how their waits are ended.

#define OS_SOURCE "os_cossocket"
#include "os/channel/os_cossocketend.h"

#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "os/process/os_costhread.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;

OsDeadline::OsDeadline(unsigned a_milliseconds)
    : m_end(a_milliseconds == COsSocket::ms_forever
                ? steady_clock::time_point::max()
                : steady_clock::now() + milliseconds(a_milliseconds))
{
}

int OsDeadline::Slice() const
{
    const auto now = steady_clock::now();
    if (now >= m_end) {
        return 0;
    }
    const auto left = std::chrono::ceil<milliseconds>(
        std::min<steady_clock::duration>(m_end - now, std::chrono::seconds(1)));
    return static_cast<int>(left.count());
}

OsWaitGate::OsWaitGate() : m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

uint64_t OsWaitGate::Enter()
{
    std::lock_guard guard(m_lock);
    ++m_running;
    return ++m_entered;
}

void OsWaitGate::Leave()
{
    std::lock_guard guard(m_lock);
    if (--m_running == 0 && m_endedUpTo <= m_entered) {
        eventfd_t ignored = 0;
        eventfd_read(m_wake.Get(), &ignored);
    }
}

void OsWaitGate::EndWaits()
{
    std::lock_guard guard(m_lock);
    m_endedUpTo = std::max<uint64_t>(m_endedUpTo, m_running > 0 ? m_entered : m_entered + 1);
    eventfd_write(m_wake.Get(), 1);
}

void OsWaitGate::EndAllFromNowOn()
{
    std::lock_guard guard(m_lock);
    m_endedUpTo = UINT64_MAX;
    eventfd_write(m_wake.Get(), 1);
}

EOSSTS OsWaitGate::Poll(int a_descriptor, short a_events, int a_milliseconds) const
{
    pollfd descriptors[] = {{m_wake.Get(), POLLIN, 0}, {a_descriptor, a_events, 0}};
    const int ready = poll(descriptors, std::size(descriptors), a_milliseconds);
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
