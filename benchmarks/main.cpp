// Runs the benchmarks: scancore_benchmarks --benchmark_filter='COsXml.*'

#include <benchmark/benchmark.h>

BENCHMARK_MAIN();
