// IsEmulated: detects that the tests run in an emulator instead of on a real kernel and processor.

#pragma once

#include <sys/syscall.h>
#include <unistd.h>

// Returns true if the tests run in an emulator. Skip a test there only if the emulator doesn't
// support what the test needs, and give the reason:
//     if (IsEmulated()) {
//         GTEST_SKIP() << "the emulator doesn't know IP_MULTICAST_IF";
//     }
inline bool IsEmulated()
{
    void* list = nullptr;
    size_t length = 0;
    // The emulator lacks this system call.
    return syscall(SYS_get_robust_list, 0, &list, &length) != 0;
}
