// Locks an OsSyncGroup, and waits for changes in the group.

#include "os/process/os_cossyncgroup.h"

#include <cerrno>
#include <climits>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

bool OsSyncGroup::Initialise(EOSSYNCSTRUCT a_structure)
{
    pthread_mutexattr_t attributes;
    if (pthread_mutexattr_init(&attributes) != 0) {
        return false;
    }
    // Processes share a robust mutex: if a process ends while it holds the mutex, another process
    // can still lock it.
    const bool isReady = a_structure == OS_SYNCSTRUCT_UNNAMED ||
                         (pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED) == 0 &&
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

void OsSyncGroupLock::Lock()
{
    timespec deadline{};
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += 10; // long enough, unless the owner of the lock is suspended
#ifdef __SANITIZE_THREAD__ // the sanitizer doesn't support pthread_mutex_clocklock
    const int status = pthread_mutex_lock(&m_group.mutex);
#else
    const int status = pthread_mutex_clocklock(&m_group.mutex, CLOCK_MONOTONIC, &deadline);
#endif
    m_isHeld = status == 0 || status == EOWNERDEAD;
    if (status == EOWNERDEAD) {
        pthread_mutex_consistent(&m_group.mutex);
        m_group.RemoveEndedProcesses();
    } else if (!m_isHeld) {
        OS_LOG_SEVERE("sync>>> Lock failed...%d", status);
    }
}

void OsSyncGroupLock::Unlock()
{
    if (m_isHeld) {
        m_isHeld = false;
        pthread_mutex_unlock(&m_group.mutex);
    }
}

bool OsSyncGroupLock::WaitUntilWoken(int a_milliseconds)
{
    const uint32_t seen = m_group.changes;
    Unlock();
    // The kernel expects two values of type long here, even on 32-bit systems where time_t has 64
    // bits.
    const long time[2] = {a_milliseconds / 1000, a_milliseconds % 1000 * 1'000'000L};
    const bool isOver = syscall(SYS_futex, &m_group.changes, FUTEX_WAIT, seen, time, 0, 0) != 0 &&
                        errno == ETIMEDOUT;
    OsExitThreadIfCancelled();
    Lock();
    return !isOver;
}

void OsSyncGroupLock::UnlockAndWakeWaiters()
{
    ++m_group.changes;
    Unlock();
    syscall(SYS_futex, &m_group.changes, FUTEX_WAKE, INT_MAX, 0, 0, 0);
}
