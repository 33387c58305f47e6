// Stands in for what is still being written; weak, so that the real thing replaces it.

#include "os/base/os_coslog.h"

__attribute__((weak)) void COsLog::Message(const char*, int, unsigned, const char*, ...) {}
