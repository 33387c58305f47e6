// Benchmark of writing a line to the log, compared with the three necessary system calls: open,
// write and close.

#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "tests/support/installed_tree.h"

namespace {

// Two benchmarks append one line per pass to a file in a temporary folder. The first sends it
// through a COsLog that is created once, before the timed loop; the second opens, writes and
// closes the file itself in each pass.
void LogLine(benchmark::State& a_state)
{
    const TemporaryRoot tree;
    COsLog log("benchmark", tree.Path("tav.log").c_str(), 1, nullptr);
    int count = 0;
    for (auto _ : a_state) {
        log.Message(OS_SOURCE, __LINE__, OS_LOGFLAG_DEBUG, "image %d of <%s>", ++count, "batch");
    }
}
BENCHMARK(LogLine);

void LogLineWithoutCOsLog(benchmark::State& a_state)
{
    const TemporaryRoot tree;
    const std::string path = tree.Path("tav.log");
    const char line[] = "00042 130911123 os_coslog_benchmark                 22     0 T12345 S9 V. "
                        "image 100000 of <batch>\r\n";
    for (auto _ : a_state) {
        // O_CREAT makes the file in the first pass, and O_APPEND lets later passes add to it.
        const int file = open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
        benchmark::DoNotOptimize(write(file, line, std::strlen(line)));
        close(file);
    }
}
BENCHMARK(LogLineWithoutCOsLog);

} // namespace
