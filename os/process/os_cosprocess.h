// What the system tells about a process or a thread, our own or a stranger's, without taking
// an exit status from anybody.

#pragma once

#include <cstdint>

struct OsProcessLife {
    bool isAlive = false;
    uint64_t startTicks = 0; // since the system started; tells two users of one id apart
};

// A process is its first thread, whose id is the process id.
OsProcessLife OsProcessGetLife(uint64_t a_pid, uint64_t a_tid);

// Puts the calling thread on the processors that were chosen for all threads.
void OsApplyGlobalAffinity();
