// The child process of a COsThread, and the lines that it writes.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "os/base/os_deadline.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/process/os_coschild.h"

// Options of COsThread::Spawn. For programs that only tell us something: without it they outlive a
// process that is killed.
inline constexpr unsigned OS_SPAWNFLAGS_ENDSWITHTHREAD = 0x10000; // the one that starts it
// For programs that work for us until we let them go: a host that handles Ctrl-C itself keeps them.
// Those that end with a thread are apart, too.
inline constexpr unsigned OS_SPAWNFLAGS_APART = 0x20000;
// For a program that serves everybody, and shall outlive whoever happens to start it.
inline constexpr unsigned OS_SPAWNFLAGS_SERVICE = 0x40000;

// One thread starts the child and reads; any other may cancel the read, ask and stop.
class COsSpawnImpl {
public:
    static constexpr const char* ms_missing = "m_posthreadimpl is null...";

    // a_user: as whom, only for root.
    EOSSTS Spawn(unsigned a_flags, const char* a_program,
                 const std::vector<std::string>& a_arguments,
                 const std::optional<OsUser>& a_user = {});
    EOSSTS Read(unsigned char* a_buffer, unsigned a_size, unsigned* a_read, int a_milliseconds);
    EOSSTS ReadLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read, int a_milliseconds);
    void ReadCancel();
    EOSSTS Wait(int a_milliseconds);
    void Stop(int a_milliseconds);
    uint64_t ProcessId();
    bool HasEnded();
    int ExitCode();

private:
    EOSSTS WaitForOutput(const OsDeadline& a_deadline);
    EOSSTS ReadSome(unsigned char* a_buffer, size_t a_size, size_t* a_read,
                    const OsDeadline& a_deadline);
    EOSSTS TakeLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read);
    std::shared_ptr<OsChild> Child();
    int CancelEvent();

    OsMutex m_mutex;
    std::shared_ptr<OsChild> m_child OS_GUARDED_BY(m_mutex);
    OsFd
        m_cancel OS_GUARDED_BY(m_mutex); // an eventfd, which keeps a cancel until a read reports it

    OsFd m_input;
    OsFd m_output;
    std::string m_text; // read, and not handed out yet
    bool m_isLineCut = false;
};
