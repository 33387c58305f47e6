// On which processors threads run.

#include <atomic>
#include <sched.h>
#include <tuple>
#include <unistd.h>

#include "os/process/os_cosprocess.h"
#include "os/process/os_costhread.h"

namespace {

constexpr int s_maskBits = 64;
std::atomic<uint64_t> s_globalMask{0}; // for threads that start later; 0: none was set

bool HasOneProcessor() { return sysconf(_SC_NPROCESSORS_ONLN) < 2; }

cpu_set_t ToSet(uint64_t a_mask)
{
    cpu_set_t set;
    CPU_ZERO(&set);
    for (int i = 0; i < s_maskBits; ++i) {
        if ((a_mask >> i & 1) != 0) {
            CPU_SET(i, &set);
        }
    }
    return set;
}

// 0 when the thread isn't there.
uint64_t GetMask(uint64_t a_threadId)
{
    cpu_set_t set;
    CPU_ZERO(&set);
    if (sched_getaffinity(static_cast<pid_t>(a_threadId), sizeof(set), &set) != 0) {
        OS_LOG_SEVERE("sched_getaffinity failed...");
        return 0;
    }
    uint64_t mask = 0;
    for (int i = 0; i < s_maskBits; ++i) {
        mask |= CPU_ISSET(i, &set) ? uint64_t{1} << i : 0;
    }
    return mask;
}

EOSSTS SetMask(uint64_t a_threadId, uint64_t a_mask)
{
    const cpu_set_t set = ToSet(a_mask);
    if (sched_setaffinity(static_cast<pid_t>(a_threadId), sizeof(set), &set) != 0) {
        OS_LOG_SEVERE("sched_setaffinity failed...%d", static_cast<int>(a_threadId));
        return OS_STS_FAILED;
    }
    sched_yield();
    return OS_STS_SUCCESS;
}

// No mask means the one that the thread has.
EOSSTS SetMaskOrKeep(uint64_t a_threadId, uint64_t a_mask)
{
    if (HasOneProcessor()) {
        return OS_STS_SUCCESS;
    }
    const uint64_t mask = a_mask == 0 ? GetMask(a_threadId) : a_mask;
    return mask == 0 ? OS_STS_FAILED : SetMask(a_threadId, mask);
}

} // namespace

void OsApplyGlobalAffinity()
{
    const uint64_t wanted = s_globalMask;
    if (wanted == 0 || HasOneProcessor()) {
        return;
    }
    const uint64_t self = COsThread::GetThreadId();
    if (const uint64_t mask = wanted & GetMask(self); mask != 0) {
        std::ignore = SetMask(self, mask); // the thread runs anyway
    }
}

uint64_t COsThread::AffinityGetMask()
{
    const uint64_t id = GetId(); // 0 would be the caller
    return id == 0 || HasOneProcessor() ? 0 : GetMask(id);
}

EOSSTS COsThread::AffinitySetMask(uint64_t a_mask)
{
    const uint64_t id = GetId();
    return id == 0 ? OS_STS_FAILED : SetMaskOrKeep(id, a_mask);
}

EOSSTS COsThread::AffinitySetMaskCurrentThread(uint64_t a_mask)
{
    AffinitySetGlobalMask(a_mask);
    return SetMaskOrKeep(GetProcessId(), a_mask); // the first thread of the process
}

void COsThread::AffinitySetGlobalMask(uint64_t a_mask) { s_globalMask = a_mask; }
