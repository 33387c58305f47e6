// Starts a child process, reads its output, and stops it.

#include "os/process/os_cosspawn.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"

namespace {

constexpr const char* s_terminal = "/usr/bin/gnome-terminal";
constexpr size_t s_longestLine = 65'536;
// How long SpawnStop waits for the end of a process after SIGKILL.
constexpr int s_killMilliseconds = 1'000;

// Creates a pipe. Child processes don't inherit its ends; OsChildProcess::Start copies the end that
// the child needs.
bool CreatePipe(OsFd* a_readEnd, OsFd* a_writeEnd)
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        return false;
    }
    *a_readEnd = OsFd(ends[0]);
    *a_writeEnd = OsFd(ends[1]);
    return true;
}

// Returns the arguments that make the terminal program run a_program.
std::vector<std::string> GetTerminalArguments(const std::string& a_program,
                                              const std::vector<std::string>& a_arguments)
{
    const bool isPath = a_program.starts_with('.') || a_program.starts_with('/');
    std::vector<std::string> result = {s_terminal, "-x", (isPath ? "" : "./") + a_program};
    result.insert(result.end(), a_arguments.begin() + 1, a_arguments.end());
    return result;
}

// Returns the environment variable that lets the child find shared libraries in the folder of its
// program. Returns an empty string if no variable is needed.
std::string GetLibraryPathVariable(unsigned a_flags, const std::string& a_program)
{
    if ((a_flags & OS_SPAWNFLAGS_ALTSEARCH) == 0) {
        return {};
    }
    if (!a_program.starts_with('/')) {
        OS_LOG_ERROR("Can't apply OS_SPAWNFLAGS_ALTSEARCH to a relative pathname...<%s>",
                     a_program.c_str());
        return {};
    }
    return "LD_LIBRARY_PATH=" + a_program.substr(0, a_program.rfind('/'));
}

void LogCommand(unsigned a_flags, const OsChildProcess::Command& a_command,
                const std::string& a_libraryPath)
{
    OS_LOG_DEBUG("Spawn: a_lSpawnFlags...0x%08x", a_flags);
    OS_LOG_DEBUG("Spawn: alt search......%s", a_libraryPath.empty() ? "--" : a_libraryPath.c_str());
    OS_LOG_DEBUG("Spawn: a_szProgram.....%s", a_command.program.c_str());
    for (size_t i = 0; i < a_command.arguments.size(); ++i) {
        OS_LOG_DEBUG("Spawn: aszArgs[%zu]......%s", i, a_command.arguments[i].c_str());
    }
}

} // namespace

std::shared_ptr<OsChildProcess> COsSpawnImpl::GetChild()
{
    const OsGuard guard(m_mutex);
    return m_child;
}

int COsSpawnImpl::GetCancelEventFd()
{
    const OsGuard guard(m_mutex);
    if (!m_cancelEvent) {
        m_cancelEvent = OsFd(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    }
    return m_cancelEvent.Get();
}

EOSSTS COsSpawnImpl::Spawn(unsigned a_flags, const char* a_program,
                           const std::vector<std::string>& a_arguments,
                           const std::optional<OsUser>& a_user)
{
    if (GetChildProcessId() != 0) {
        OS_LOG_ERROR("Spawn: This object already has something spawned...");
        return OS_STS_FAILED;
    }
    const bool isInTerminal = (a_flags & OS_SPAWNFLAGS_TERMINAL) != 0;
    OsChildProcess::Command command;
    command.program = isInTerminal ? s_terminal : a_program;
    command.arguments = isInTerminal ? GetTerminalArguments(a_program, a_arguments) : a_arguments;
    command.isService = (a_flags & OS_SPAWNFLAGS_SERVICE) != 0;
    if (access(command.program.c_str(), X_OK) != 0) {
        OS_LOG_ERROR(errno == ENOENT ? "Spawn: file not found...<%s> <%s>"
                                     : "Spawn: can't execute...<%s> <%s>",
                     command.program.c_str(), a_program);
        return OS_STS_FAILED;
    }
    const std::string search = GetLibraryPathVariable(a_flags, a_program);
    command.environment =
        COsCfg::ChildEnvironment(search.empty() ? std::vector<std::string>() : std::vector{search});
    command.user = a_user;
    command.endsWithThread = (a_flags & OS_SPAWNFLAGS_ENDSWITHTHREAD) != 0;
    command.hasOwnProcessGroup = (a_flags & OS_SPAWNFLAGS_APART) != 0;
    LogCommand(a_flags, command, search);

    m_unreadOutput.clear();
    m_isSkippingLine = false;
    m_input = OsFd();
    m_output = OsFd();
    OsFd childInput;
    OsFd childOutput;
    if ((a_flags & OS_SPAWNFLAGS_PIPES) != 0) {
        if (!CreatePipe(&childInput, &m_input) || !CreatePipe(&m_output, &childOutput)) {
            OS_LOG_ERROR("Spawn: pipe failed...<%s> <%s>", command.program.c_str(), a_program);
            return OS_STS_FAILED;
        }
        command.input = childInput.Get();
        command.output = childOutput.Get();
    }
    const std::shared_ptr<OsChildProcess> child = OsChildProcess::Start(std::move(command));
    if (child == nullptr) {
        OS_LOG_ERROR("posix_spawnp failed...<%s>", a_program);
        return OS_STS_FAILED;
    }
    OS_LOG_DEBUG("Spawn: <%s> <%s>, pid=%d", a_program, a_arguments.front().c_str(), child->Pid());
    const OsGuard guard(m_mutex);
    m_child = child;
    return OS_STS_SUCCESS;
}

// Waits until the child has written something or closed its output.
EOSSTS COsSpawnImpl::WaitForOutput(const OsDeadline& a_deadline)
{
    pollfd waits[] = {{GetCancelEventFd(), POLLIN, 0}, {m_output.Get(), POLLIN, 0}};
    for (;;) {
        // When the child has ended, its own child processes may still keep its output open. In this
        // case, don't wait for more output.
        const bool hasEnded = GetChildProcessId() == 0;
        const int slice = hasEnded ? 0 : a_deadline.GetWaitMs();
        if (OsPollCancellable(waits, std::size(waits), slice) < 0 && errno != EINTR) {
            OS_LOG_ERROR("thr>>> select failed...%d", errno);
            return OS_STS_PEERDIED;
        }
        if (waits[0].revents != 0) {
            eventfd_t count = 0;
            eventfd_read(waits[0].fd, &count);
            OS_LOG_DEBUG("thr>>> select canceled...");
            return OS_STS_CANCELLED;
        }
        if (waits[1].revents != 0) {
            return OS_STS_SUCCESS;
        }
        if (hasEnded) {
            return OS_STS_PEERDIED;
        }
        if (slice == 0) {
            return OS_STS_TIMEOUT;
        }
    }
}

EOSSTS COsSpawnImpl::WaitAndReadOutput(unsigned char* a_buffer, size_t a_size, size_t* a_read,
                                       const OsDeadline& a_deadline)
{
    *a_read = 0;
    if (!m_output) {
        OS_LOG_ERROR("thr>>> not set up for standard io...");
        return OS_STS_FAILED;
    }
    if (const EOSSTS status = WaitForOutput(a_deadline); status != OS_STS_SUCCESS) {
        return status;
    }
    const ssize_t got = read(m_output.Get(), a_buffer, a_size);
    if (got <= 0) {
        OS_LOG_DEBUG("thr>>> pipe closed...");
        return OS_STS_PEERDIED;
    }
    *a_read = static_cast<size_t>(got);
    return OS_STS_SUCCESS;
}

EOSSTS COsSpawnImpl::Read(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                          int a_milliseconds)
{
    size_t got = 0;
    const EOSSTS status = WaitAndReadOutput(a_buffer, a_size, &got, OsDeadline(a_milliseconds));
    *a_read = static_cast<unsigned>(got);
    return status == OS_STS_PEERDIED ? OS_STS_CANCELLED : status;
}

// Moves the next line from m_unreadOutput to a_buffer. Returns OS_STS_NOTAVAILABLE if more
// output must be read first. If the line doesn't fit, copies only its
// beginning, drops the rest, and returns OS_STS_NOROOM.
EOSSTS COsSpawnImpl::PopLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read)
{
    for (;;) {
        const size_t end = m_unreadOutput.find('\n');
        const bool isWhole = end != std::string::npos;
        if (!isWhole && m_unreadOutput.size() < s_longestLine) {
            return OS_STS_NOTAVAILABLE;
        }
        const std::string line = m_unreadOutput.substr(0, isWhole ? end + 1 : end);
        m_unreadOutput.erase(0, line.size());
        if (!std::exchange(m_isSkippingLine, !isWhole)) {
            *a_read =
                static_cast<unsigned>(line.copy(reinterpret_cast<char*>(a_buffer), a_size - 1));
            return isWhole && *a_read == line.size() ? OS_STS_SUCCESS : OS_STS_NOROOM;
        }
    }
}

EOSSTS COsSpawnImpl::ReadLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                              int a_milliseconds)
{
    *a_read = 0;
    if (a_size < 2) {
        OS_LOG_ERROR("Buffer is too small...%u", a_size);
        return OS_STS_FAILED;
    }
    std::memset(a_buffer, 0, a_size);
    const OsDeadline deadline(a_milliseconds);
    EOSSTS line = PopLine(a_buffer, a_size, a_read);
    while (line == OS_STS_NOTAVAILABLE) {
        unsigned char block[4096];
        size_t got = 0;
        const EOSSTS status = WaitAndReadOutput(block, sizeof(block), &got, deadline);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
        m_unreadOutput.append(reinterpret_cast<const char*>(block), got);
        line = PopLine(a_buffer, a_size, a_read);
    }
    return line;
}

void COsSpawnImpl::CancelRead() { eventfd_write(GetCancelEventFd(), 1); }

EOSSTS COsSpawnImpl::Wait(int a_milliseconds)
{
    const std::shared_ptr<OsChildProcess> child = GetChild();
    const OsDeadline deadline(std::max(a_milliseconds, 0));
    while (child != nullptr && !child->HasEnded()) {
        const int slice = deadline.GetWaitMs();
        if (slice == 0) {
            return OS_STS_TIMEOUT;
        }
        child->Wait(slice);
    }
    return OS_STS_SUCCESS;
}

void COsSpawnImpl::Stop(int a_milliseconds)
{
    const std::shared_ptr<OsChildProcess> child = GetChild();
    if (child == nullptr) {
        return;
    }
    child->SendSignal(SIGTERM);
    if (Wait(a_milliseconds) == OS_STS_SUCCESS) {
        return;
    }
    child->SendSignal(SIGKILL);
    if (Wait(s_killMilliseconds) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("the process doesn't end...%d", child->Pid());
        const OsGuard guard(m_mutex);
        m_child.reset(); // OsProcessReapEndedChildren collects the exit status later
    }
}

uint64_t COsSpawnImpl::GetChildProcessId()
{
    const std::shared_ptr<OsChildProcess> child = GetChild();
    return child == nullptr || child->HasEnded() ? 0 : static_cast<uint64_t>(child->Pid());
}

bool COsSpawnImpl::HasEnded()
{
    const std::shared_ptr<OsChildProcess> child = GetChild();
    return child != nullptr && child->HasEnded();
}

int COsSpawnImpl::ExitCode()
{
    const std::shared_ptr<OsChildProcess> child = GetChild();
    return child != nullptr && child->HasEnded() ? child->ExitCode() : 0;
}

EOSSTS COsThread::Spawn(unsigned a_flags, const char* a_program, const char* a_arg0, ...)
{
    if (a_program == nullptr || a_arg0 == nullptr) {
        OS_LOG_ERROR("Spawn: %s is NULL...", a_program == nullptr ? "a_szProgram" : "a_szArg0");
        return OS_STS_FAILED;
    }
    va_list more;
    va_start(more, a_arg0);
    const auto spawn = [&](COsSpawnImpl& a_child) {
        std::vector<std::string> arguments = {a_arg0};
        for (const char* next = va_arg(more, const char*); next != nullptr && *next != '\0';
             next = va_arg(more, const char*)) {
            arguments.emplace_back(next);
        }
        return a_child.Spawn(a_flags, a_program, arguments);
    };
    const EOSSTS status = OsCallImpl(m_child, spawn);
    va_end(more);
    return status;
}
EOSSTS COsThread::SpawnRead(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                            int a_milliseconds)
{
    return OsCallImpl(m_child, &COsSpawnImpl::Read, a_buffer, a_size, a_read, a_milliseconds);
}
// If memory is short, returns OS_STS_FAILED. OS_STS_NOROOM would mean that the line is too long.
EOSSTS COsThread::SpawnReadLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                                int a_milliseconds)
{
    const OsMemoryShortageDetector shortage;
    const EOSSTS status =
        OsCallImpl(m_child, &COsSpawnImpl::ReadLine, a_buffer, a_size, a_read, a_milliseconds);
    return shortage.HasOccurred() ? OS_STS_FAILED : status;
}
void COsThread::SpawnReadCancel() { OsCallImpl(m_child, &COsSpawnImpl::CancelRead); }
EOSSTS COsThread::SpawnWait(int a_milliseconds)
{
    return OsCallImpl(m_child, &COsSpawnImpl::Wait, a_milliseconds);
}
void COsThread::SpawnStop(int a_milliseconds)
{
    OsCallImpl(m_child, &COsSpawnImpl::Stop, a_milliseconds);
}
bool COsThread::SpawnIsRunning() { return SpawnProcessId() != 0; }
uint64_t COsThread::SpawnProcessId()
{
    return OsCallImpl(m_child, &COsSpawnImpl::GetChildProcessId);
}
bool COsThread::SpawnHasEnded() { return OsCallImpl(m_child, &COsSpawnImpl::HasEnded); }
int COsThread::SpawnExitCode() { return OsCallImpl(m_child, &COsSpawnImpl::ExitCode); }
