// Functions that return information about any process or thread of the computer. They never collect
// the exit status of a child process.

#pragma once

#include <cstdint>
#include <string>
#include <sys/types.h>

// The state of a process or thread.
struct OsProcessState {
    // Also false for a zombie: a process that has ended, but whose exit status hasn't been
    // collected.
    bool isAlive = false;
    // True if the process is running, but the system hides its start time from the current user.
    // startTicks is then 0.
    bool isStartTimeHidden = false;
    // The time at which the process or thread was started, in clock ticks since the start of the
    // system.
    uint64_t startTicks = 0;
};

// Returns the state of thread a_tid in process a_pid. For the state of the process itself, pass its
// process id as a_tid, too.
OsProcessState OsProcessGetThreadState(uint64_t a_pid, uint64_t a_tid);

// A number that identifies a process by its process id and its start time, so it stays unique even
// if the system reuses the process id. Processes can exchange these numbers. 0 means no process.
using OsProcessIdentity = uint64_t;
// Returns a number that contains a_pid and the start time of the process. If the process isn't
// running, OsProcessIsRunning returns false for this number.
OsProcessIdentity OsProcessGetIdentity(uint64_t a_pid);
// Returns true if the process that a_identity identifies is still running. If the system hides the
// start time of the process, the function returns true as long as any process has the same process
// id.
bool OsProcessIsRunning(OsProcessIdentity a_identity);
// Returns the process id that a_identity contains.
inline uint64_t OsProcessIdFromIdentity(OsProcessIdentity a_identity) { return a_identity >> 32; }

// Returns true if a process of user a_userId runs a_programPath, the path of an executable file or
// a script. To find a script, the function checks which files the running interpreters execute.
bool OsIsProgramRunning(const std::string& a_programPath, uid_t a_userId);

// Restricts the calling thread to the processors that COsThread::AffinitySetGlobalMask has set.
// Every new COsThread calls this function.
void OsApplyCpuAffinityToThisThread();
