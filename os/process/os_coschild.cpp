// Starts child processes and collects their exit status. Never collects the exit status of a child
// that the host process has started.

#include "os/process/os_coschild.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <string_view>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/base/os_cancel.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_openfile.h"
#include "os/file/os_fileio.h"
#include "os/process/os_costhread.h"

namespace {

OsMutex s_mutex; // protects s_runningChildren and the members of all OsChildProcess objects
std::vector<std::shared_ptr<OsChildProcess>> s_runningChildren OS_GUARDED_BY(s_mutex);

std::vector<char*> GetStringPointers(std::vector<std::string>& a_texts)
{
    std::vector<char*> result;
    for (std::string& text : a_texts) {
        result.push_back(text.data());
    }
    result.push_back(nullptr);
    return result;
}

// The settings for posix_spawn: files, signals and session of the child.
class SpawnSettings {
public:
    explicit SpawnSettings(const OsChildProcess::Command& a_command)
    {
        posix_spawn_file_actions_init(&files);
        if (a_command.input >= 0) {
            posix_spawn_file_actions_adddup2(&files, a_command.input, STDIN_FILENO);
        }
        if (a_command.output >= 0) {
            posix_spawn_file_actions_adddup2(&files, a_command.output, STDOUT_FILENO);
            posix_spawn_file_actions_adddup2(&files, a_command.output, STDERR_FILENO);
        }
        // If the host process blocks or ignores SIGTERM, the child must not inherit this. Otherwise
        // SIGTERM wouldn't end the child.
        sigset_t signals;
        posix_spawnattr_init(&attributes);
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigaddset(&signals, SIGTERM);
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        int flags = POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;
        if (a_command.isService) {
            flags |= POSIX_SPAWN_SETSID;
            DetachFromParent();
        } else if (a_command.hasOwnProcessGroup) {
            flags |= POSIX_SPAWN_SETPGROUP;
        }
        posix_spawnattr_setflags(&attributes, static_cast<short>(flags));
    }
    ~SpawnSettings()
    {
        posix_spawnattr_destroy(&attributes);
        posix_spawn_file_actions_destroy(&files);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;

private:
    void DetachFromParent()
    {
        posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDWR, 0);
        posix_spawn_file_actions_adddup2(&files, STDIN_FILENO, STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(&files, STDIN_FILENO, STDERR_FILENO);
        posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
        posix_spawn_file_actions_addchdir_np(&files, "/");
    }
};

// Returns the environment for a program of a_user. Only harmless variables are taken from
// a_environment, because the others could contain passwords of root.
std::vector<std::string> GetUserEnvironment(const std::vector<std::string>& a_environment,
                                            const OsUser& a_user)
{
    // If the program opens a driver, the driver needs TERM: without it, COsCfg::IsService returns
    // true.
    constexpr std::string_view harmless[] = {
        "PATH=",  "SHELL=",   "TERM=",       "LANG=",      "LANGUAGE=",     "LC_",
        "TZ=",    "DISPLAY=", "XAUTHORITY=", "TAV_DEBUG=", "TAV_DEBUGDIR=", "TAV_OVERRIDEINI=",
        "TMPDIR="};
    std::vector<std::string> result = {"HOME=" + a_user.home, "USER=" + a_user.name,
                                       "LOGNAME=" + a_user.name};
    for (const std::string& entry : a_environment) {
        if (std::ranges::any_of(harmless,
                                [&](auto a_start) { return entry.starts_with(a_start); })) {
            result.push_back(entry);
        }
    }
    return result;
}

// Turns a forked child process of root into a process of a_user. The process keeps neither root's
// terminal nor any open files, except the standard files and *a_errorPipe, whose number changes.
// Calls only functions that are allowed between fork and exec. Returns false on failure.
bool LeaveRoot(const OsUser& a_user, int* a_errorPipe)
{
    constexpr int firstOther = STDERR_FILENO + 1;
    if (*a_errorPipe != firstOther) {
        if (dup3(*a_errorPipe, firstOther, O_CLOEXEC) < 0) {
            return false;
        }
        *a_errorPipe = firstOther;
    }
    closefrom(firstOther + 1);
    // A service may let all users write to its new files. The files of a_user need protection.
    const mode_t mask = umask(S_IWGRP | S_IWOTH);
    if ((mask & S_IWOTH) != 0) {
        umask(mask);
    }
    return setsid() >= 0 && a_user.SwitchProcessToUser() && chdir("/") == 0;
}

// Runs in a forked child process, and replaces it by the program. Calls only functions that are
// allowed between fork and exec. If the program can't be started, writes errno to the pipe
// a_errorPipe.
[[noreturn]] void ExecuteProgram(const OsChildProcess::Command& a_command, char* const* a_arguments,
                                 char* const* a_environment, pid_t a_parent, int a_errorPipe)
{
    sigset_t none;
    sigemptyset(&none);
    signal(SIGTERM, SIG_DFL);
    signal(SIGPIPE, SIG_DFL);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    const auto give = [](int a_file, int a_as) {
        // If a_file is equal to a_as, dup2 does nothing, and exec would close the file.
        return a_file < 0 || (a_file == a_as ? fcntl(a_as, F_SETFD, 0) : dup2(a_file, a_as)) >= 0;
    };
    if (give(a_command.input, STDIN_FILENO) && give(a_command.output, STDOUT_FILENO) &&
        give(a_command.output, STDERR_FILENO) &&
        (a_command.user
             ? LeaveRoot(*a_command.user, &a_errorPipe)
             : !(a_command.hasOwnProcessGroup || a_command.endsWithThread) || setpgid(0, 0) == 0) &&
        (!a_command.endsWithThread || prctl(PR_SET_PDEATHSIG, SIGTERM) == 0)) {
        if (a_command.endsWithThread && getppid() != a_parent) {
            _exit(0); // the parent process ended before prctl was called
        }
        execve(a_command.program.c_str(), a_arguments, a_environment);
    }
    const int error = errno;
    [[maybe_unused]] const ssize_t written = write(a_errorPipe, &error, sizeof error);
    _exit(127);
}

// Starts a program with fork and exec, because posix_spawn can't switch to another user, and can't
// end the program together with the thread that starts it. Returns 0, or an errno value.
int StartByFork(OsChildProcess::Command& a_command, pid_t* a_pid)
{
    OsFd nothing;
    if (a_command.user) {
        a_command.environment = GetUserEnvironment(a_command.environment, *a_command.user);
        nothing = OsOpenFile("/dev/null", O_RDWR);
        if (!nothing) {
            return errno;
        }
        for (int* const file : {&a_command.input, &a_command.output}) {
            *file = *file < 0 ? nothing.Get() : *file;
        }
    }
    const std::vector<char*> arguments = GetStringPointers(a_command.arguments);
    const std::vector<char*> environment = GetStringPointers(a_command.environment);
    // If the program can't be started, the child writes the error to this pipe. If it can, exec
    // closes the pipe.
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        return errno;
    }
    const OsFd answer(ends[0]);
    OsFd report(ends[1]);
    const pid_t parent = getpid();
    *a_pid = fork();
    if (*a_pid == 0) {
        ExecuteProgram(a_command, arguments.data(), environment.data(), parent, report.Get());
    }
    int error = *a_pid < 0 ? errno : 0;
    report.Reset();
    size_t length = 0;
    if (*a_pid > 0 && OsReadAll(answer.Get(), &error, sizeof error, &length) && length > 0) {
        waitpid(*a_pid, nullptr, 0);
    }
    return error;
}

int StartByPosixSpawn(OsChildProcess::Command& a_command, pid_t* a_pid)
{
    const SpawnSettings settings(a_command);
    return posix_spawn(a_pid, a_command.program.c_str(), &settings.files, &settings.attributes,
                       GetStringPointers(a_command.arguments).data(),
                       GetStringPointers(a_command.environment).data());
}

} // namespace

std::shared_ptr<OsChildProcess> OsChildProcess::Start(Command a_command)
{
    OsProcessReapEndedChildren();
    pid_t pid = 0;
    const int error = a_command.user || a_command.endsWithThread
                          ? StartByFork(a_command, &pid)
                          : StartByPosixSpawn(a_command, &pid);
    if (error != 0) {
        errno = error;
        return nullptr;
    }
    const OsGuard guard(s_mutex);
    return s_runningChildren.emplace_back(std::make_shared<OsChildProcess>(pid));
}

std::shared_ptr<OsChildProcess> OsChildProcess::Find(pid_t a_pid)
{
    const OsGuard guard(s_mutex);
    const auto found =
        std::find_if(s_runningChildren.begin(), s_runningChildren.end(),
                     [a_pid](const auto& a_child) { return a_child->m_pid == a_pid; });
    return found == s_runningChildren.end() ? nullptr : *found;
}

bool OsChildProcess::CollectExitStatusIfEnded()
{
    int status = 0;
    const pid_t got = m_hasEnded ? 0 : waitpid(m_pid, &status, WNOHANG);
    if (got == m_pid) {
        m_hasEnded = true;
        m_exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        OS_LOG_DEBUG("process has exited...%d 0x%x", m_pid, status);
    } else if (got < 0 && errno != EINTR) {
        m_hasEnded = true;
        m_exitCode = -1; // unknown: the host process has collected the exit status
        OS_LOG_DEBUG("waitpid failed...%d", m_pid);
    }
    return m_hasEnded;
}

bool OsChildProcess::HasEnded()
{
    const OsGuard guard(s_mutex);
    // Wait and SendSignal can also collect the exit status, but they leave the child in
    // s_runningChildren. So remove the child here even if its exit status was collected earlier.
    if (CollectExitStatusIfEnded()) {
        std::erase_if(s_runningChildren,
                      [this](const auto& a_child) { return a_child.get() == this; });
    }
    return m_hasEnded;
}

// Waits until the child ends: its pidfd then becomes readable. Old kernels have no pidfds. There,
// the function only sleeps for a short time, and the caller checks again.
void OsChildProcess::Wait(int a_milliseconds)
{
    constexpr int shortTime = 1;
    OsFd process;
    {
        const OsGuard guard(s_mutex);
        if (CollectExitStatusIfEnded()) {
            return;
        }
        process = OsFd(static_cast<int>(syscall(SYS_pidfd_open, m_pid, 0)));
    }
    if (!process) {
        COsTime::Sleep(std::min(a_milliseconds, shortTime));
        return;
    }
    pollfd end = {process.Get(), POLLIN, 0};
    OsPollCancellable(&end, 1, a_milliseconds);
}

void OsChildProcess::SendSignal(int a_signal)
{
    const OsGuard guard(s_mutex);
    if (!CollectExitStatusIfEnded()) {
        // The exit status hasn't been collected yet, so the process id can't belong to another
        // process.
        kill(m_pid, a_signal);
    }
}

void OsProcessReapEndedChildren()
{
    const OsGuard guard(s_mutex);
    std::erase_if(s_runningChildren,
                  [](const auto& a_child) { return a_child->CollectExitStatusIfEnded(); });
}
