// Reads and sets the processors on which threads run.

#include <atomic>
#include <sched.h>
#include <tuple>
#include <unistd.h>

#include "os/process/os_cosprocess.h"
#include "os/process/os_costhread.h"

namespace {

constexpr int s_maskBits = 64;
std::atomic<uint64_t> s_globalMask{0}; // processors for new threads, one bit for each; 0: all

bool HasOneProcessor() { return sysconf(_SC_NPROCESSORS_ONLN) < 2; }

cpu_set_t ToCpuSet(uint64_t a_mask)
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

// Returns the processors that a thread may use, one bit for each. Returns 0 if the thread doesn't
// exist.
uint64_t GetThreadAffinity(uint64_t a_threadId)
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

EOSSTS SetThreadAffinity(uint64_t a_threadId, uint64_t a_mask)
{
    const cpu_set_t set = ToCpuSet(a_mask);
    if (sched_setaffinity(static_cast<pid_t>(a_threadId), sizeof(set), &set) != 0) {
        OS_LOG_SEVERE("sched_setaffinity failed...%d", static_cast<int>(a_threadId));
        return OS_STS_FAILED;
    }
    sched_yield();
    return OS_STS_SUCCESS;
}

// Sets the processors that a thread may use. If a_mask is 0, the thread keeps its current ones.
EOSSTS SetOrKeepThreadAffinity(uint64_t a_threadId, uint64_t a_mask)
{
    if (HasOneProcessor()) {
        return OS_STS_SUCCESS;
    }
    const uint64_t mask = a_mask == 0 ? GetThreadAffinity(a_threadId) : a_mask;
    return mask == 0 ? OS_STS_FAILED : SetThreadAffinity(a_threadId, mask);
}

} // namespace

void OsApplyCpuAffinityToThisThread()
{
    const uint64_t wanted = s_globalMask;
    if (wanted == 0 || HasOneProcessor()) {
        return;
    }
    const uint64_t self = COsThread::GetThreadId();
    if (const uint64_t mask = wanted & GetThreadAffinity(self); mask != 0) {
        // Ignore a failure: the thread then keeps its current processors.
        std::ignore = SetThreadAffinity(self, mask);
    }
}

uint64_t COsThread::AffinityGetMask()
{
    // Check the id: with 0, GetThreadAffinity would return the mask of the calling thread.
    const uint64_t id = GetId();
    return id == 0 || HasOneProcessor() ? 0 : GetThreadAffinity(id);
}

EOSSTS COsThread::AffinitySetMask(uint64_t a_mask)
{
    const uint64_t id = GetId();
    return id == 0 ? OS_STS_FAILED : SetOrKeepThreadAffinity(id, a_mask);
}

EOSSTS COsThread::AffinitySetMaskCurrentThread(uint64_t a_mask)
{
    AffinitySetGlobalMask(a_mask);
    // The first thread has the same id as the process.
    return SetOrKeepThreadAffinity(GetProcessId(), a_mask);
}

void COsThread::AffinitySetGlobalMask(uint64_t a_mask) { s_globalMask = a_mask; }
