// COsThread: runs a function in a separate thread, or a program in a child process. Also contains
// static functions about threads and processes.

#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

// The command that a thread reads with COsThread::GetCommand. The thread must return from its
// procedure if the command isn't OS_THREADCMD_RUN.
enum EOSTHREADCMD : int {
    OS_THREADCMD_RUN = 1,
    OS_THREADCMD_HALT = 2,
    OS_THREADCMD_HALTGUI = 5, // like OS_THREADCMD_HALT; not used by this library
};

enum EOSTHREADSTATE : int { OS_THREADSTATE_RUNNING = 1, OS_THREADSTATE_ENDED = 3 };

// Flags for COsThread::Spawn; os_cosspawn.h defines more. Unknown flags are ignored.
enum : unsigned {
    OS_SPAWNFLAGS_TERMINAL = 4,   // run the program in a new terminal window
    OS_SPAWNFLAGS_ALTSEARCH = 32, // let the program find shared libraries in its own folder
    OS_SPAWNFLAGS_PIPES = 1024,   // let SpawnRead and SpawnReadLine read the program's output
};

// A function that runs in a new thread, see COsThread::Start. a_thread points to the COsThread
// object of this thread. Its function GetArg returns the a_arg that was passed to Start.
using OsThreadProc = void* (*)(void* a_thread);

// Lets OsThreadMethod find out the class of a member function. Never called, so it has no body.
template <class T, class Result>
T* OsDeduceClass(Result (T::*)());

// A thread procedure that calls the member function t_method. Pass the object as the a_arg of
// Start:
//     m_thread.Start("LogAccept", OsThreadMethod<&COsLogCollectorImpl::Run>, this)
template <auto t_method>
void* OsThreadMethod(void* a_thread);

class COsThreadImpl;
class COsSpawnImpl;

class OS_EXPORT COsThread {
public:
    COsThread();
    ~COsThread(); // stops the thread; a child process continues to run

    // Starts a thread that calls a_procedure. The log shows the thread as a_name. Fails if the
    // thread of this object is still running.
    EOSSTS Start(const char* a_name, OsThreadProc a_procedure, void* a_arg);
    // Sends OS_THREADCMD_HALT to the thread, wakes it, and waits until it ends. If the thread is
    // still running after a_milliseconds, it is cancelled.
    //
    // If the thread may be blocked outside of this library's waiting functions, for example while
    // it reads a file, end that operation before you call Stop. Such a thread can't be cancelled
    // (see OsAllowCancelScope), and may continue to run even after this object has been deleted.
    //
    // If the thread itself calls Stop, it ends immediately, or ignores the call if a_ignoreSelf is
    // true.
    EOSSTS Stop(bool a_ignoreSelf, int a_milliseconds);
    // Waits until the thread ends by itself. Returns OS_STS_TIMEOUT if the thread is still running
    // after a_milliseconds. A negative value means no time limit. If a_milliseconds is 0, always
    // returns OS_STS_TIMEOUT, even if the thread has ended.
    EOSSTS ThreadWait(int a_milliseconds);
    // Stops the thread like Stop(true, a_milliseconds), but returns no status. The call is also
    // allowed if the thread has ended or was never started.
    void End(int a_milliseconds);
    // Sends OS_THREADCMD_HALT to the thread and wakes it, but doesn't wait until it ends.
    void Halt();

    // The following functions, up to ReportReady, are called by the thread itself.

    // Returns the a_arg that was passed to Start.
    void* GetArg() const;
    // Returns what the thread should do. If this isn't OS_THREADCMD_RUN, return from the procedure.
    EOSTHREADCMD GetCommand() const;
    // Waits until another thread wakes this thread, for example with SetEvent or Halt. Returns
    // OS_STS_TIMEOUT if that doesn't happen within a_milliseconds; -1 means no time limit. Errors
    // are logged with a_file and a_line.
    EOSSTS WaitForEvent(int a_milliseconds, const char* a_file = nullptr, int a_line = 0);
    void Rest(int a_milliseconds); // like WaitForEvent, but returns no status
    // Ends the calling thread, which must be the thread of this object. Doesn't return. The
    // destructors of the thread's local objects are called.
    void Exit();
    // Reports that the thread is ready, or that its start has failed. StartAndWait then returns
    // a_startStatus.
    void ReportReady(EOSSTS a_startStatus);

    // Starts the thread, waits until it calls ReportReady, and returns the reported status. Returns
    // OS_STS_TIMEOUT after a_startTimeoutMs, and OS_STS_FAILED if the thread ends without a report.
    // If the result isn't OS_STS_SUCCESS, the function stops the thread.
    EOSSTS StartAndWait(const char* a_name, OsThreadProc a_procedure, void* a_arg,
                        int a_startTimeoutMs);

    // Sets the command that GetCommand returns. If a_signal is true, also wakes the thread.
    // However, if the thread has already been told to halt, a call with a_signal = true changes
    // nothing and returns OS_STS_BUSY.
    EOSSTS SetCommand(EOSTHREADCMD a_command, bool a_signal);
    // With a_set = 1, wakes the thread from WaitForEvent. With a_set = 0, undoes this if the thread
    // hasn't woken up yet.
    void SetEvent(int a_set);
    EOSTHREADSTATE GetState() const;
    int GetStatus() const; // 2 while the thread is running, otherwise 1
    // Returns the system's id of the thread, even after its end. Returns 0 if no thread was
    // started.
    uint64_t GetId() const;
    // Returns the number that SetUserStatus has stored. COsThread itself doesn't use this number.
    int GetUserStatus() const;
    void SetUserStatus(int a_value);

    // Returns the processors on which the thread may run, as a mask with one bit for each
    // processor. Returns 0 if the thread isn't running, or if the computer has only one processor.
    uint64_t AffinityGetMask();
    EOSSTS AffinitySetMask(uint64_t a_mask);
    // Sets the processors for the first thread of the process, and for every COsThread that is
    // started later. Despite the function's name, it doesn't matter which thread calls it.
    static EOSSTS AffinitySetMaskCurrentThread(uint64_t a_mask);
    // Sets the processors for every COsThread that is started later.
    static void AffinitySetGlobalMask(uint64_t a_mask);

    // Starts a child process. Deleting this object doesn't end the child. a_program is a path. The
    // arguments start with argv[0], and end with a null pointer or an empty string. Fails if the
    // previous child is still running.
    EOSSTS Spawn(unsigned a_flags, const char* a_program, const char* a_arg0, ...)
        __attribute__((sentinel));
    // Waits up to a_milliseconds for output of the child, and reads it. Returns OS_STS_CANCELLED if
    // the child has closed its output, or after a call of SpawnReadCancel.
    EOSSTS SpawnRead(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                     int a_milliseconds);
    // Like SpawnRead, but reads one line, including its newline. If the line doesn't fit into
    // a_buffer, returns its beginning and OS_STS_NOROOM, and skips the rest. Returns
    // OS_STS_PEERDIED after the last line. Text after the last newline is lost.
    EOSSTS SpawnReadLine(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                         int a_milliseconds);
    // Makes the current or next SpawnRead or SpawnReadLine return OS_STS_CANCELLED. SpawnReadLine
    // first returns the lines that it has already received. Call this from another thread.
    void SpawnReadCancel();
    EOSSTS SpawnWait(int a_milliseconds); // waits until the child ends, or returns OS_STS_TIMEOUT
    // Ends the child with SIGTERM. If it is still running after a_milliseconds, ends it with
    // SIGKILL.
    void SpawnStop(int a_milliseconds);
    bool SpawnIsRunning();
    // Returns the id of the process that Spawn has started, or 0 if this process isn't running.
    uint64_t SpawnProcessId();
    bool SpawnHasEnded(); // false if no child was started
    int SpawnExitCode();  // 0 while the child is running

    // Returns the system's id of the calling thread.
    static uint64_t GetThreadId();
    static uint64_t GetProcessId();
    static bool IsThreadRunning(uint64_t a_id);
    // Returns true if process a_pid is a running child of this process. For other processes, use
    // OsProcessIsAlive. If this call is the first to detect that a child started by Spawn has
    // ended, it returns a_valueIfJustEnded.
    static bool IsProcessRunning(uint64_t a_pid, bool a_valueIfJustEnded);
    // Returns true if this process runs as root.
    static bool IsProcessElevated();
    // Returns a number for the rights of this process: 6 if the process runs as root, otherwise 4.
    // The log shows these numbers as "system" and "medium".
    static int GetProcessIntegrity();
    // Returns the start time of a process in seconds since 1970 (UTC), or 0 if the process isn't
    // running. If a_pid is 0, uses this process. If the system hides the start time, returns the
    // time at which the system was started.
    static int64_t GetProcessStartTime(uint64_t a_pid);
    // Finds a running process whose command line contains one of the names in a_names: up to four
    // names, separated by "|". If a_user isn't null, searches only the processes of this user.
    // Returns OS_STS_FAILED if it finds no process.
    //
    // a_pids is an array with a_count elements. The first one receives the process id, and the
    // others 0.
    static EOSSTS FindProcessByName(const char* a_names, int a_reserved, uint64_t* a_pids,
                                    unsigned a_count, const char* a_user);
    // Suspends the computer for a_seconds: to disk if a_hibernate is true, otherwise to standby.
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
    using Class = std::remove_pointer_t<decltype(OsDeduceClass(t_method))>;
    (static_cast<Class*>(static_cast<COsThread*>(a_thread)->GetArg())->*t_method)();
    return nullptr;
}

// Returns true if a process with this id is running, regardless of which program has started it.
// Returns false for a zombie, a process that has ended but whose exit status hasn't been collected.
OS_EXPORT bool OsProcessIsAlive(uint64_t a_pid);

#ifdef SCANCORE_INSIDE
void OsThreadCleanupStatic();
// Collects the exit status of all children that this library has started and that have ended, so
// that no zombies remain. A COsThread can still return the exit code of its child afterwards.
void OsProcessReapEndedChildren();
#endif
