#include "tests/support/scarce_memory.h"

#include <cstdlib>
#include <new>

static thread_local int t_good = INT_MAX;
static thread_local int t_bad = 0;
static thread_local bool t_hasFailed = false;

ScarceMemory::ScarceMemory(int a_good, int a_bad)
{
    t_good = a_good;
    t_bad = a_bad;
    t_hasFailed = false;
}
ScarceMemory::~ScarceMemory() { t_good = INT_MAX; }
bool ScarceMemory::HasFailed() { return t_hasFailed; }

// Counts an allocation. Returns false if the allocation must fail.
[[maybe_unused]] static bool IsTaken()
{
    if (t_good == 0 && t_bad > 0) {
        t_bad -= t_bad == INT_MAX ? 0 : 1;
        t_hasFailed = true;
        return false;
    }
    t_good -= t_good == INT_MAX || t_good == 0 ? 0 : 1;
    return true;
}
[[maybe_unused]] static void* Take(std::size_t a_size)
{
    return IsTaken() ? std::malloc(a_size == 0 ? 1 : a_size) : nullptr;
}

// These operators replace those of the whole program, so the library uses them, too. The address
// sanitizer needs its own operators.
#ifndef __SANITIZE_ADDRESS__
void* operator new(std::size_t a_size)
{
    void* const block = Take(a_size);
    return block == nullptr ? throw std::bad_alloc() : block;
}
void* operator new(std::size_t a_size, const std::nothrow_t&) noexcept { return Take(a_size); }
void operator delete(void* a_block) noexcept { std::free(a_block); }
void operator delete(void* a_block, std::size_t) noexcept { std::free(a_block); }

#ifndef __SANITIZE_THREAD__ // the thread sanitizer needs its own functions
// The memory manager allocates its blocks here. The function is hidden, so that only the library
// uses it and other libraries keep the function of the C library.
extern "C" void* __libc_calloc(size_t a_count, size_t a_size);
__attribute__((visibility("hidden"))) void* ScarceCalloc(size_t a_count,
                                                         size_t a_size) __asm__("calloc");
void* ScarceCalloc(size_t a_count, size_t a_size)
{
    return IsTaken() ? __libc_calloc(a_count, a_size) : nullptr;
}
#endif
#endif
