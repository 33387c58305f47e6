// One line of the log, beside the three system calls that it can't do without.

#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "os/base/os_coslog.h"

namespace {

constexpr const char* s_path = "/tmp/scancore_benchmark.log";

void LogLine(benchmark::State& a_state)
{
    COsLog log("benchmark", s_path, 1, nullptr);
    int count = 0;
    for (auto _ : a_state) {
        log.Message(OS_SOURCE, __LINE__, OS_LOGFLAG_DEBUG, "image %d of <%s>", ++count, "batch");
    }
    unlink(s_path);
}
BENCHMARK(LogLine);

void LogLineByHand(benchmark::State& a_state)
{
    const char line[] = "00042 130911123 os_coslog_benchmark                 22     0 T12345 S9 V. "
                        "image 100000 of <batch>\r\n";
    for (auto _ : a_state) {
        const int file = open(s_path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
        benchmark::DoNotOptimize(write(file, line, std::strlen(line)));
        close(file);
    }
    unlink(s_path);
}
BENCHMARK(LogLineByHand);

} // namespace
