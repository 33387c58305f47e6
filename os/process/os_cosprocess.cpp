// Reads information about processes and threads from /proc.

#include "os/process/os_cosprocess.h"

#include <algorithm>
#include <cinttypes>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <pthread.h>
#include <pwd.h>
#include <string>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <time.h>
#include <tuple>
#include <unistd.h>
#include <vector>

#include "os/base/os_costime.h"
#include "os/base/os_fd.h"
#include "os/base/os_threadid.h"
#include "os/base/text/os_cosstring.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_coschild.h"
#include "os/process/os_costhread.h"

// Reads the beginning of a file into a_buffer. Returns an empty string on failure. Allocates no
// memory, because the library must be able to check whether a process is running even if memory is
// short.
static std::string_view ReadProcFile(char (&a_buffer)[4096], const char* a_path)
{
    const OsFd file(open(a_path, O_RDONLY | O_CLOEXEC));
    const ssize_t length = file ? read(file.Get(), a_buffer, sizeof(a_buffer) - 1) : 0;
    const std::string_view text(a_buffer, static_cast<size_t>(std::max<ssize_t>(length, 0)));
    a_buffer[text.size()] = '\0';
    return text;
}

static std::string ReadFileStart(const std::string& a_path)
{
    char text[4096];
    return std::string(ReadProcFile(text, a_path.c_str()));
}

OsProcessState OsProcessGetThreadState(uint64_t a_pid, uint64_t a_tid)
{
    char path[64];
    char text[4096];
    std::snprintf(path, sizeof path, "/proc/%" PRIu64 "/task/%" PRIu64 "/stat", a_pid, a_tid);
    ReadProcFile(text, path);
    // The program's name is in parentheses and may contain any characters. The other fields follow
    // the last parenthesis.
    const char* fields = strrchr(text, ')');
    char state = 0;
    long threads = 0;
    unsigned long long startTicks = 0;
    if (fields == nullptr ||
        sscanf(fields,
               ") %c %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %ld %*s %llu",
               &state, &threads, &startTicks) != 3) {
        // The system may hide the processes of other users in /proc. For a running thread, tgkill
        // succeeds, or fails with EPERM if this process may not send signals to it.
        const bool isThere =
            tgkill(static_cast<pid_t>(a_pid), static_cast<pid_t>(a_tid), 0) == 0 || errno == EPERM;
        return {.isAlive = isThere, .isStartTimeHidden = isThere};
    }
    // If only the first thread of a process has ended, the system shows the process as a zombie,
    // although its other threads are still running.
    const bool hasEnded = strchr("ZXx", state) != nullptr && (a_pid != a_tid || threads < 2);
    return {.isAlive = !hasEnded, .startTicks = startTicks};
}

bool OsProcessIsAlive(uint64_t a_pid) { return OsProcessGetThreadState(a_pid, a_pid).isAlive; }

OsProcessIdentity OsProcessGetIdentity(uint64_t a_pid)
{
    const OsProcessState life = OsProcessGetThreadState(a_pid, a_pid);
    const uint32_t start = life.isAlive ? static_cast<uint32_t>(life.startTicks) << 1 | 1 : 0;
    return a_pid << 32 | start;
}

bool OsProcessIsRunning(OsProcessIdentity a_identity)
{
    const uint64_t pid = OsProcessIdFromIdentity(a_identity);
    return static_cast<uint32_t>(a_identity) != 0 &&
           (OsProcessGetIdentity(pid) == a_identity ||
            OsProcessGetThreadState(pid, pid).isStartTimeHidden);
}

uint64_t COsThread::GetThreadId() { return OsGetThreadId(); }

uint64_t COsThread::GetProcessId() { return static_cast<uint64_t>(getpid()); }

bool COsThread::IsThreadRunning(uint64_t a_id) { return OsIsThreadRunning(a_id); }

bool COsThread::IsProcessElevated() { return geteuid() == 0; }

int COsThread::GetProcessIntegrity() { return IsProcessElevated() ? 6 : 4; }

int64_t COsThread::GetProcessStartTime(uint64_t a_pid)
try {
    const uint64_t pid = a_pid == 0 ? GetProcessId() : a_pid;
    const OsProcessState life = OsProcessGetThreadState(pid, pid);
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
OS_CATCH(0)

bool COsThread::IsProcessRunning(uint64_t a_pid, bool a_valueIfJustEnded)
{
    const pid_t pid = static_cast<pid_t>(a_pid);
    if (const auto child = OsChildProcess::Find(pid); child != nullptr) {
        return !child->HasEnded() || a_valueIfJustEnded;
    }
    // If the process is a child that the host process has started, WNOWAIT leaves the exit status
    // to the host process.
    siginfo_t info{};
    return a_pid != 0 && waitid(P_PID, pid, &info, WEXITED | WNOHANG | WNOWAIT) == 0 &&
           info.si_pid == 0;
}

// Finds the id of a user. Returns false if the user doesn't exist.
static bool FindUserId(const char* a_userName, uid_t* a_userId)
{
    passwd entry{};
    passwd* found = nullptr;
    char texts[16'384];
    if (getpwnam_r(a_userName, &entry, texts, sizeof(texts), &found) != 0 || found == nullptr) {
        return false;
    }
    *a_userId = entry.pw_uid;
    return true;
}

// Splits a_names, a list of program names that are separated by "|". Returns at most four names,
// without their folders.
static std::vector<std::string> SplitProgramNames(std::string_view a_names)
{
    constexpr size_t limit = 4;
    std::vector<std::string> names;
    while (!a_names.empty() && names.size() < limit) {
        const std::string_view path = OsStrPopToken(&a_names, '|');
        const std::string_view name = path.substr(path.rfind('/') + 1);
        if (!path.empty()) {
            names.emplace_back(name.empty() ? path : name);
        }
    }
    return names;
}

EOSSTS COsThread::FindProcessByName(const char* a_names, int /*a_reserved*/, uint64_t* a_pids,
                                    unsigned a_count, const char* a_user)
try {
    if (a_names == nullptr) {
        OS_LOG_SEVERE("a_szName is null...");
        return OS_STS_FAILED;
    }
    if (a_pids != nullptr) {
        std::fill_n(a_pids, a_count, 0);
    }
    const bool isForUser = a_user != nullptr && *a_user != '\0';
    uid_t user = 0;
    if (isForUser && !FindUserId(a_user, &user)) {
        return OS_STS_FAILED;
    }
    const std::vector<std::string> names = SplitProgramNames(a_names);
    uint64_t found = 0;
    OsForEachEntry("/proc", [&](const OsFolderEntry& a_entry) {
        struct stat state;
        const bool isWanted =
            COsString::IsNum(a_entry.name.c_str()) &&
            (!isForUser || (stat(a_entry.path.c_str(), &state) == 0 && state.st_uid == user));
        // The command line of the process. It is empty if the process has ended.
        std::string line = isWanted ? ReadFileStart(a_entry.path + "/cmdline") : std::string();
        std::replace(line.begin(), line.end(), '\0', ' ');
        if (std::any_of(names.begin(), names.end(), [&line](const std::string& a_name) {
                return COsString::StrIstr(line.c_str(), a_name.c_str()) != nullptr;
            })) {
            found = std::strtoull(a_entry.name.c_str(), nullptr, 10);
        }
        return found == 0;
    });
    if (found != 0 && a_pids != nullptr && a_count > 0) {
        a_pids[0] = found;
    }
    return found == 0 ? OS_STS_FAILED : OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)

static bool IsSameFile(const std::string& a_path, const struct stat& a_file)
{
    struct stat state;
    return stat(a_path.c_str(), &state) == 0 && state.st_dev == a_file.st_dev &&
           state.st_ino == a_file.st_ino;
}

// Returns the path of the script that an interpreter runs: its first argument that isn't an option.
// a_processFolder is the folder of the interpreter's process in /proc.
static std::string GetScriptOfInterpreter(const std::string& a_processFolder)
{
    const std::string text = ReadFileStart(a_processFolder + "/cmdline");
    std::string_view line = text;
    std::ignore = OsStrPopToken(&line, '\0');
    std::string_view argument;
    do {
        argument = OsStrPopToken(&line, '\0');
    } while (argument.starts_with('-'));
    return std::string(argument);
}

bool OsIsProgramRunning(const std::string& a_programPath, uid_t a_userId)
{
    struct stat program;
    if (a_programPath.empty() || stat(a_programPath.c_str(), &program) != 0) {
        return false;
    }
    const bool isScript = ReadFileStart(a_programPath).starts_with("#!");
    bool isFound = false;
    OsForEachEntry("/proc", [&](const OsFolderEntry& a_entry) {
        struct stat state;
        if (COsString::IsNum(a_entry.name.c_str()) && stat(a_entry.path.c_str(), &state) == 0 &&
            state.st_uid == a_userId) {
            const std::string file =
                isScript ? GetScriptOfInterpreter(a_entry.path) : a_entry.path + "/exe";
            isFound = !file.empty() && IsSameFile(file, program);
        }
        return !isFound;
    });
    return isFound;
}

EOSSTS COsThread::SetPowerState(bool a_hibernate, int a_seconds, int /*a_reserved1*/,
                                int /*a_reserved2*/)
try {
    constexpr int limit = 60'000;
    COsThread program;
    const std::string seconds = std::to_string(a_seconds);
    if (program.Spawn(0, "/usr/sbin/rtcwake", "rtcwake", "-m", a_hibernate ? "disk" : "standby",
                      "-s", seconds.c_str(), nullptr) == OS_STS_SUCCESS) {
        std::ignore = program.SpawnWait(limit); // SetPowerState returns success anyway
    }
    COsTime::Sleep(2'000);
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)

void COsThread::DebugBreak() { raise(SIGTRAP); }
