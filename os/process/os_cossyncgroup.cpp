// The lock of a group of events and mutexes, and the wait for a change in it.

#define OS_SOURCE "os_cossync"
#include "os/process/os_cossyncgroup.h"

#include <cerrno>
#include <climits>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

bool OsSyncGroup::Initialise(EOSSYNCSTRUCT a_structure)
{
    const bool isShared = a_structure != OS_SYNCSTRUCT_UNNAMED;
    pthread_mutexattr_t attributes;
    if (pthread_mutexattr_init(&attributes) != 0) {
        return false;
    }
    const bool isReady =
        !isShared || (pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED) == 0 &&
                      pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST) == 0);
    if (!isReady) {
        OS_LOG_SEVERE("sync>>> pthread_mutexattr_setpshared failed...");
    }
    const bool isMade = isReady && pthread_mutex_init(&mutex, &attributes) == 0;
    pthread_mutexattr_destroy(&attributes);
    if (!isMade) {
        OS_LOG_SEVERE("sync>>> pthread_mutex_init failed...");
        return false;
    }
    mutexSize = sizeof(mutex);
    structure = a_structure;
    size = sizeof(OsSyncGroup);
    return true;
}

void OsSyncGroup::WakeWaiters() { syscall(SYS_futex, &changes, FUTEX_WAKE, INT_MAX, 0, 0, 0); }

void OsSyncGroupLock::Lock()
{
    m_noCancel.emplace();
    timespec deadline{};
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += 10; // it is never held for long, unless its owner was halted
    const int status = pthread_mutex_clocklock(&m_group.mutex, CLOCK_MONOTONIC, &deadline);
    if (status == EOWNERDEAD) {
        pthread_mutex_consistent(&m_group.mutex);
    }
    m_held = status == 0 || status == EOWNERDEAD;
    if (!m_held) {
        m_noCancel.reset();
        OS_LOG_SEVERE("sync>>> Lock failed...%d", status);
    }
}

void OsSyncGroupLock::Unlock()
{
    if (m_held) {
        m_held = false;
        pthread_mutex_unlock(&m_group.mutex);
        m_noCancel.reset();
    }
}

void OsSyncGroupLock::WaitForChange(int64_t a_nanoseconds)
{
    const uint32_t seen = m_group.changes;
    Unlock();
    // The kernel's own record of this call: two words of the machine, also where time_t is 64 bits.
    const long time[2] = {static_cast<long>(a_nanoseconds / 1'000'000'000),
                          static_cast<long>(a_nanoseconds % 1'000'000'000)};
    syscall(SYS_futex, &m_group.changes, FUTEX_WAIT, seen, time, 0, 0);
    pthread_testcancel();
    Lock();
}
