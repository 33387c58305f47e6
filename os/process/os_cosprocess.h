// What the system tells about a process or a thread, our own or a stranger's, without taking
// an exit status from anybody.

#pragma once

#include <cstdint>
#include <string>
#include <sys/types.h>

struct OsProcessLife {
    bool isAlive = false;
    bool isHidden = false;   // the system tells no more of it: a stranger's, on some computers
    uint64_t startTicks = 0; // since the system started; tells two users of one id apart
};

// A process is its first thread, whose id is the process id.
OsProcessLife OsProcessGetLife(uint64_t a_pid, uint64_t a_tid);

// One process for good: the system gives its id to another one later. Small enough for what
// processes share; 0 is nobody.
using OsProcessMark = uint64_t;
OsProcessMark OsProcessGetMark(uint64_t a_pid); // of one that has ended, too
bool OsProcessLives(OsProcessMark a_mark);
inline uint64_t OsProcessIdOf(OsProcessMark a_mark) { return a_mark >> 32; }

// Does a process of that user run this program? Of a script it is the interpreter that runs.
bool OsProcessRunsProgram(const std::string& a_program, uid_t a_user);

// Puts the calling thread on the processors that were chosen for all threads.
void OsApplyGlobalAffinity();
