// The system's numbers of this process's threads.

#pragma once

#include <cstdint>

uint64_t OsThreadId(); // of the caller
bool OsIsThreadRunning(uint64_t a_id);
