// Child processes: started from argument lists, and collected without taking a status that
// somebody else waits for.

#include "os/process/os_coschild.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "os/base/os_mutex.h"
#include "os/process/os_costhread.h"

namespace {

OsMutex s_mutex; // guards the state of every child, too
std::vector<std::shared_ptr<OsChild>> s_running OS_GUARDED_BY(s_mutex);

std::vector<char*> Pointers(std::vector<std::string>& a_texts)
{
    std::vector<char*> result;
    for (std::string& text : a_texts) {
        result.push_back(text.data());
    }
    result.push_back(nullptr);
    return result;
}

// What the child gets instead of what its parent has.
class SpawnSettings {
public:
    explicit SpawnSettings(const OsChild::Command& a_command)
    {
        posix_spawn_file_actions_init(&files);
        if (a_command.input >= 0) {
            posix_spawn_file_actions_adddup2(&files, a_command.input, STDIN_FILENO);
        }
        if (a_command.output >= 0) {
            posix_spawn_file_actions_adddup2(&files, a_command.output, STDOUT_FILENO);
            posix_spawn_file_actions_adddup2(&files, a_command.output, STDERR_FILENO);
        }
        // A host that blocks or ignores signals must not make its children deaf to our stop.
        sigset_t signals;
        posix_spawnattr_init(&attributes);
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigaddset(&signals, SIGTERM);
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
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
};

} // namespace

std::shared_ptr<OsChild> OsChild::Start(Command a_command)
{
    OsProcessReapOrphans();
    const SpawnSettings settings(a_command);
    pid_t pid = 0;
    const int error =
        posix_spawn(&pid, a_command.program.c_str(), &settings.files, &settings.attributes,
                    Pointers(a_command.arguments).data(), Pointers(a_command.environment).data());
    if (error != 0) {
        errno = error;
        return nullptr;
    }
    const OsGuard guard(s_mutex);
    return s_running.emplace_back(std::make_shared<OsChild>(pid));
}

std::shared_ptr<OsChild> OsChild::Find(pid_t a_pid)
{
    const OsGuard guard(s_mutex);
    const auto found =
        std::find_if(s_running.begin(), s_running.end(),
                     [a_pid](const auto& a_child) { return a_child->m_pid == a_pid; });
    return found == s_running.end() ? nullptr : *found;
}

// Under the lock: true when it has ended.
bool OsChild::Collect()
{
    int status = 0;
    const pid_t got = m_hasEnded ? 0 : waitpid(m_pid, &status, WNOHANG);
    if (got == m_pid) {
        m_hasEnded = true;
        m_exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        OS_LOG_DEBUG("process has exited...%d 0x%x", m_pid, status);
    } else if (got < 0 && errno != EINTR) {
        m_hasEnded = true;
        m_exitCode = -1; // the host collected it: nobody can tell any more
        OS_LOG_DEBUG("waitpid failed...%d", m_pid);
    }
    return m_hasEnded;
}

bool OsChild::HasEnded()
{
    const OsGuard guard(s_mutex);
    if (!m_hasEnded && Collect()) {
        std::erase_if(s_running, [this](const auto& a_child) { return a_child.get() == this; });
    }
    return m_hasEnded;
}

void OsChild::Signal(int a_signal)
{
    const OsGuard guard(s_mutex);
    if (!Collect()) {
        kill(m_pid, a_signal); // not collected yet, so the id is still its own
    }
}

void OsProcessReapOrphans()
{
    const OsGuard guard(s_mutex);
    std::erase_if(s_running, [](const auto& a_child) { return a_child->Collect(); });
}
