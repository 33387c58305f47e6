// Benchmark of allocating and releasing 4 KiB while 2,000 other blocks are allocated: the memory
// manager, compared with the heap.

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <vector>

#include "os/base/memory/os_cosmem.h"

namespace {

// Both benchmarks hand a pair of functions, one that takes a block and one that releases it, to a
// shared template that does the timing. The template first fills a list with live blocks, times
// take and release pairs, and then releases the list, so only the pairs are measured.
constexpr size_t s_blockSize = 4096;
constexpr size_t s_liveBlocks = 2000;

template <class Take, class Release>
void MeasureAllocation(benchmark::State& a_state, Take a_take, Release a_release)
{
    std::vector<void*> live(s_liveBlocks);
    for (void*& block : live) {
        block = a_take();
    }
    for (auto _ : a_state) {
        void* block = a_take();
        benchmark::DoNotOptimize(block);
        a_release(block);
    }
    for (void* block : live) {
        a_release(block);
    }
}

void MemManager(benchmark::State& a_state)
{
    COsMem mem(OS_MEM_METHOD_MALLOC, 1);
    MeasureAllocation(
        a_state, [] { return OsMemAlloc(s_blockSize); }, [](void* a_block) { OsMemFree(a_block); });
}
BENCHMARK(MemManager);

void MemHeap(benchmark::State& a_state)
{
    // Uses calloc, so the measured time includes getting zeroed memory.
    MeasureAllocation(
        a_state, [] { return std::calloc(1, s_blockSize); }, [](void* a_block) { free(a_block); });
}
BENCHMARK(MemHeap);

} // namespace
