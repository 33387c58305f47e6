// COsThread: one thread, or one child process, and what can be asked about processes.

#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

enum EOSTHREADCMD : int {
    OS_THREADCMD_RUN = 1,
    OS_THREADCMD_HALT = 2,
    OS_THREADCMD_HALTGUI = 5, // ends the user-interface dispatcher too
};

enum EOSTHREADSTATE : int { OS_THREADSTATE_RUNNING = 1, OS_THREADSTATE_ENDED = 3 };

// Options of Spawn, a bit set. Others are accepted without effect.
enum : unsigned {
    OS_SPAWNFLAGS_TERMINAL = 4,
    OS_SPAWNFLAGS_ALTSEARCH = 32, // shared libraries are found in the program's own folder
    OS_SPAWNFLAGS_PIPES = 1024,
};

// Receives the COsThread that runs it; GetArg gives the argument of Start.
using OsThreadProc = void* (*)(void* a_thread);

template <class T, class Result>
T* OsClassOf(Result (T::*)());

// A member function as the procedure of a thread; the argument of Start is its object:
//     m_thread.Start("LogAccept", OsThreadMethod<&COsLogCollectorImpl::Run>, this)
template <auto t_method>
void* OsThreadMethod(void* a_thread);

class COsThreadImpl;
class COsSpawnImpl;

class OS_EXPORT COsThread {
public:
    COsThread();
    ~COsThread(); // halts the thread; a child process runs on

    EOSSTS Start(const char* a_name, OsThreadProc a_procedure, void* a_arg);
    // Asks the thread to halt, wakes it, waits, and cancels it when the time is over. That ends it
    // where it waits by this library. Who waits otherwise, such as for a file, has to wake himself:
    // his thread would outlive this object.
    // With a_ignoreSelf a thread that stops itself is left alone.
    EOSSTS Stop(bool a_ignoreSelf, int a_milliseconds);
    EOSSTS ThreadWait(int a_milliseconds);
    // Both for whoever owns it. It may have ended by itself, or never have begun.
    void End(int a_milliseconds); // Stop, which always succeeds
    void Halt();                  // asks it to end, and wakes it

    // For the procedure: it runs while GetCommand gives OS_THREADCMD_RUN.
    void* GetArg() const;
    EOSTHREADCMD GetCommand() const;
    EOSSTS WaitForEvent(int a_milliseconds, const char* a_file = nullptr, int a_line = 0);
    void Rest(int a_milliseconds); // until the time is over, or somebody wakes it
    void Exit();                   // does not return: release everything first
    // Tells the owner that waits in StartAndWait how the start went.
    void ReportReady(EOSSTS a_status);

    // Starts the thread and waits until it reports; OS_STS_TIMEOUT when it stays silent,
    // OS_STS_FAILED when it ends without a report. The thread is stopped on failure.
    EOSSTS StartAndWait(const char* a_name, OsThreadProc a_procedure, void* a_arg,
                        int a_milliseconds);

    EOSSTS SetCommand(EOSTHREADCMD a_command, bool a_signal);
    void SetEvent(int a_set);
    EOSTHREADSTATE GetState() const;
    int GetStatus() const; // 2 while the system knows the thread, else 1
    uint64_t GetId() const;
    int GetUserStatus() const;
    void SetUserStatus(int a_value);

    uint64_t AffinityGetMask();
    EOSSTS AffinitySetMask(uint64_t a_mask);
    static EOSSTS AffinitySetMaskCurrentThread(uint64_t a_mask);
    static void AffinitySetGlobalMask(uint64_t a_mask);

    // A child process. The program is a path. The arguments begin with its argv[0] and end with
    // a null, or an empty one. It runs on when this object goes.
    EOSSTS Spawn(unsigned a_flags, const char* a_program, const char* a_arg0, ...)
        __attribute__((sentinel));
    EOSSTS SpawnRead(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                     int a_milliseconds);
    // OS_STS_NOROOM: the line is longer, and this is its beginning; the next call gives the next
    // one.
    EOSSTS SpawnReadLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                         int a_milliseconds);
    void SpawnReadCancel();
    EOSSTS SpawnWait(int a_milliseconds);
    void SpawnStop(int a_milliseconds);
    bool SpawnIsRunning();
    uint64_t SpawnProcessId();
    bool SpawnHasEnded(); // false also when there was none
    int SpawnExitCode();

    static uint64_t GetThreadId();
    static uint64_t GetProcessId();
    static bool IsThreadRunning(uint64_t a_id);
    // For own children only; any other process: OsProcessIsAlive.
    static bool IsProcessRunning(uint64_t a_pid, bool a_valueIfJustEnded);
    static bool IsProcessElevated();
    static int GetProcessIntegrity();
    static int64_t GetProcessStartTime(uint64_t a_pid); // 0: no such process
    static EOSSTS FindProcessByName(const char* a_names, int a_reserved, uint64_t* a_pids,
                                    unsigned a_count, const char* a_user);
    static EOSSTS SetPowerState(bool a_hibernate, int a_seconds, int a_reserved1, int a_reserved2);
    static void DebugBreak();
    static bool IsWow64() { return false; }
    static void CleanupStdInOut() {}

private:
    OsPtr<COsThreadImpl> m_impl;
    OsPtr<COsSpawnImpl> m_child;
};

template <auto t_method>
void* OsThreadMethod(void* a_thread)
{
    using Class = std::remove_pointer_t<decltype(OsClassOf(t_method))>;
    (static_cast<Class*>(static_cast<COsThread*>(a_thread)->GetArg())->*t_method)();
    return nullptr;
}

// True while a process of that id lives, whoever started it; a zombie does not live.
OS_EXPORT bool OsProcessIsAlive(uint64_t a_pid);

#ifdef SCANCORE_INSIDE
void OsThreadCleanupStatic();
// Collects the children that have ended, also those whose COsThread has gone; one that still has
// it keeps its exit code. Children that the host started are left to the host.
void OsProcessReapOrphans();
#endif
