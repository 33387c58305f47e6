#include "tests/support/scarce_memory.h"

#include <cstdlib>
#include <new>

static thread_local int t_remainingSuccesses = INT_MAX;
static thread_local int t_remainingFailures = 0;
static thread_local bool t_hasFailed = false;

FailingAllocations::FailingAllocations(int a_successCount, int a_failureCount)
{
    t_remainingSuccesses = a_successCount;
    t_remainingFailures = a_failureCount;
    t_hasFailed = false;
}
FailingAllocations::~FailingAllocations() { t_remainingSuccesses = INT_MAX; }
bool FailingAllocations::HasFailed() { return t_hasFailed; }

// Counts an allocation. Returns false if the allocation must fail.
[[maybe_unused]] static bool IsNextAllocationAllowed()
{
    if (t_remainingSuccesses == 0 && t_remainingFailures > 0) {
        t_remainingFailures -= t_remainingFailures == INT_MAX ? 0 : 1;
        t_hasFailed = true;
        return false;
    }
    t_remainingSuccesses -= t_remainingSuccesses == INT_MAX || t_remainingSuccesses == 0 ? 0 : 1;
    return true;
}
[[maybe_unused]] static void* AllocateOrFail(std::size_t a_size)
{
    return IsNextAllocationAllowed() ? std::malloc(a_size == 0 ? 1 : a_size) : nullptr;
}

// These operators replace those of the whole program, so the library uses them, too. The address
// sanitizer needs its own operators.
#ifndef __SANITIZE_ADDRESS__
void* operator new(std::size_t a_size)
{
    void* const block = AllocateOrFail(a_size);
    return block == nullptr ? throw std::bad_alloc() : block;
}
void* operator new(std::size_t a_size, const std::nothrow_t&) noexcept
{
    return AllocateOrFail(a_size);
}
void operator delete(void* a_block) noexcept { std::free(a_block); }
void operator delete(void* a_block, std::size_t) noexcept { std::free(a_block); }

#ifndef __SANITIZE_THREAD__ // the thread sanitizer needs its own functions
// Replaces calloc() for the tested library, whose memory manager allocates its blocks with it. The
// function is hidden, so that other libraries still use calloc() of the C library.
extern "C" void* __libc_calloc(size_t a_count, size_t a_size);
__attribute__((visibility("hidden"))) void* CallocOrFail(size_t a_count,
                                                         size_t a_size) __asm__("calloc");
void* CallocOrFail(size_t a_count, size_t a_size)
{
    return IsNextAllocationAllowed() ? __libc_calloc(a_count, a_size) : nullptr;
}
#endif
#endif
