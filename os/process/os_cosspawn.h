// COsSpawnImpl: the implementation of COsThread::Spawn and of the other functions of COsThread that
// control a child process.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "os/base/os_deadline.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/process/os_coschild.h"

// Flag for COsThread::Spawn: the child process ends when the thread that called Spawn ends, even if
// this process is killed. Use this flag for programs that only provide data for this process.
inline constexpr unsigned OS_SPAWNFLAGS_ENDSWITHTHREAD = 0x10000;
// Flag for COsThread::Spawn: Ctrl-C in the terminal doesn't end the child process. Use this flag
// for programs that the driver ends itself. The host process may survive Ctrl-C, and the driver
// then still needs these programs. OS_SPAWNFLAGS_ENDSWITHTHREAD includes this flag.
inline constexpr unsigned OS_SPAWNFLAGS_APART = 0x20000;
// Flag for COsThread::Spawn: the child process inherits no terminal and no open files. Use this
// flag for a service that continues to run when this process has ended.
inline constexpr unsigned OS_SPAWNFLAGS_SERVICE = 0x40000;

// The child process of a COsThread. The functions work like the Spawn functions of COsThread. Only
// one thread at a time may use Spawn, Read and ReadLine. Any thread may call the other functions at
// any time.
class COsSpawnImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posthreadimpl is null...";

    // Starts the child process. If a_user is given, the program runs as this user. Only a process
    // of root can do that.
    EOSSTS Spawn(unsigned a_flags, const char* a_program,
                 const std::vector<std::string>& a_arguments,
                 const std::optional<OsUser>& a_user = {});
    EOSSTS Read(unsigned char* a_buffer, unsigned a_size, unsigned* a_read, int a_milliseconds);
    EOSSTS ReadLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read, int a_milliseconds);
    void CancelRead();
    EOSSTS Wait(int a_milliseconds);
    void Stop(int a_milliseconds);
    uint64_t GetChildProcessId();
    bool HasEnded();
    int ExitCode();

private:
    EOSSTS WaitForOutput(const OsDeadline& a_deadline);
    EOSSTS WaitAndReadOutput(unsigned char* a_buffer, size_t a_size, size_t* a_read,
                             const OsDeadline& a_deadline);
    EOSSTS PopLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read);
    std::shared_ptr<OsChildProcess> GetChild();
    int GetCancelEventFd();

    OsMutex m_mutex;
    std::shared_ptr<OsChildProcess> m_child OS_GUARDED_BY(m_mutex);
    // An eventfd that CancelRead sets. The current or next read then returns OS_STS_CANCELLED and
    // resets it.
    OsFd m_cancelEvent OS_GUARDED_BY(m_mutex);

    // The write end of the pipe for the child's standard input. Nothing is written to the pipe, but
    // it stays open so that the child doesn't read an end of file.
    OsFd m_input;
    // The read end of the pipe for the child's output.
    OsFd m_output;
    std::string m_unreadOutput;    // output that ReadLine hasn't returned yet
    bool m_isSkippingLine = false; // true while the rest of a very long line is being skipped
};
