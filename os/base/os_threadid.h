// The system's numbers of this process's threads.

#pragma once

#include <cstdint>

uint64_t OsThreadId();                          // of the caller
inline thread_local bool g_isOwnThread = false; // a COsThread runs the caller
bool OsIsThreadRunning(uint64_t a_id);
