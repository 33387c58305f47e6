// Whether an emulator runs these tests, in place of the kernel and a processor of their kind.

#pragma once

#include <sys/syscall.h>
#include <unistd.h>

// Emulators are slow and know some calls too little, this one not at all. What can't be tested
// there is skipped there alone, and says why:
//     if (IsEmulated()) {
//         GTEST_SKIP() << "the emulator doesn't know IP_MULTICAST_IF";
//     }
inline bool IsEmulated()
{
    void* list = nullptr;
    size_t length = 0;
    return syscall(SYS_get_robust_list, 0, &list, &length) != 0;
}
