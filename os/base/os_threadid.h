// The system's ids of the threads in this process.

#pragma once

#include <cstdint>

uint64_t OsGetThreadId();                       // of the calling thread
inline thread_local bool g_isCOsThread = false; // a COsThread has started the calling thread
bool OsIsThreadRunning(uint64_t a_id);
