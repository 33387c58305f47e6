// Determines the system's ids of threads.

#include "os/base/os_threadid.h"

#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

// Stores the id, because a system call for each use would be slow. After a fork, determines the id
// again, because the thread has a new id in the child process.
uint64_t OsGetThreadId()
{
    static thread_local uint64_t t_id = 0;
    static const int s_forgets = pthread_atfork(nullptr, nullptr, [] { t_id = 0; });
    if (t_id == 0 || s_forgets != 0) {
        t_id = static_cast<uint64_t>(syscall(SYS_gettid));
    }
    return t_id;
}

bool OsIsThreadRunning(uint64_t a_id)
{
    return a_id != 0 && syscall(SYS_tgkill, getpid(), static_cast<pid_t>(a_id), 0) == 0;
}
