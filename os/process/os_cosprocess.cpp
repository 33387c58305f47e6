// Processes and threads as /proc shows them.

#define OS_SOURCE "os_costhread"
#include "os/process/os_cosprocess.h"

#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include "os/process/os_cossync.h"
#include "os/process/os_costhread.h"

OsProcessLife OsProcessGetLife(uint64_t a_pid, uint64_t a_tid)
{
    OsNoCancel guard;
    const std::string path =
        "/proc/" + std::to_string(a_pid) + "/task/" + std::to_string(a_tid) + "/stat";
    char text[1024];
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    const ssize_t length = file < 0 ? 0 : read(file, text, sizeof(text) - 1);
    if (file >= 0) {
        close(file);
    }
    if (length <= 0) {
        return {};
    }
    text[length] = '\0';

    // The program's name stands in parentheses and may hold anything.
    const char* fields = strrchr(text, ')');
    char state = 0;
    long threads = 0;
    unsigned long long startTicks = 0;
    if (fields == nullptr ||
        sscanf(fields,
               ") %c %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %ld %*s %llu",
               &state, &threads, &startTicks) != 3) {
        return {};
    }
    // Others may still run when the first thread has ended: then it is no zombie's corpse.
    const bool hasEnded = strchr("ZXx", state) != nullptr && (a_pid != a_tid || threads < 2);
    return {!hasEnded, startTicks};
}

bool OsProcessIsAlive(uint64_t a_pid) { return OsProcessGetLife(a_pid, a_pid).isAlive; }

uint64_t COsThread::GetThreadId() { return static_cast<uint64_t>(syscall(SYS_gettid)); }

uint64_t COsThread::GetProcessId() { return static_cast<uint64_t>(getpid()); }

bool COsThread::IsThreadRunning(uint64_t a_id)
{
    return a_id != 0 && syscall(SYS_tgkill, getpid(), static_cast<pid_t>(a_id), 0) == 0;
}

bool COsThread::IsProcessElevated() { return geteuid() == 0; }

int COsThread::GetProcessIntegrity() { return IsProcessElevated() ? 6 : 4; }

int64_t COsThread::GetProcessStartTime(uint64_t a_pid)
{
    const uint64_t pid = a_pid == 0 ? GetProcessId() : a_pid;
    const OsProcessLife life = OsProcessGetLife(pid, pid);
    if (!life.isAlive) {
        return 0;
    }
    timespec now{};
    timespec sinceBoot{};
    clock_gettime(CLOCK_REALTIME, &now);
    clock_gettime(CLOCK_BOOTTIME, &sinceBoot);
    const int64_t milliseconds =
        (now.tv_sec - sinceBoot.tv_sec) * 1000 + (now.tv_nsec - sinceBoot.tv_nsec) / 1'000'000 +
        static_cast<int64_t>(life.startTicks) * 1000 / sysconf(_SC_CLK_TCK);
    return milliseconds / 1000;
}

void COsThread::DebugBreak() { raise(SIGTRAP); }
