// Measures processor time, which other programs on the computer hardly affect.

#pragma once

#include <benchmark/benchmark.h>
#include <functional>
#include <sched.h>
#include <spawn.h>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// Returns the processor time in seconds that this process and its finished child processes have
// used.
inline double GetProcessorSeconds()
{
    double seconds = 0;
    for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage = {};
        getrusage(who, &usage);
        for (const timeval& time : {usage.ru_utime, usage.ru_stime}) {
            seconds += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
        }
    }
    return seconds;
}

// Measures the processor time of a_work, which returns false if it fails. a_bytesPerRun is the
// amount of data that a_work processes. a_prepare runs before each iteration and isn't measured.
//
// Call UseManualTime() for benchmarks that use this function.
template <class Work>
void MeasureProcessorTime(
    benchmark::State& a_state, size_t a_bytesPerRun, const Work& a_work,
    const std::function<void()>& a_prepare = [] {})
{
    cpu_set_t before;
    cpu_set_t one;
    sched_getaffinity(0, sizeof(before), &before);
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof(one), &one);
    for (auto _ : a_state) {
        a_prepare();
        const double start = GetProcessorSeconds();
        if (!a_work()) {
            a_state.SkipWithError("it failed");
        }
        a_state.SetIterationTime(GetProcessorSeconds() - start);
    }
    sched_setaffinity(0, sizeof(before), &before);
    a_state.SetBytesProcessed(static_cast<int64_t>(a_state.iterations() * a_bytesPerRun));
}

// Runs a program and waits until it ends. Returns true if its exit code is 0.
inline bool RunProgramAndCheckExitCode(std::vector<std::string> a_arguments)
{
    std::vector<char*> arguments;
    for (std::string& argument : a_arguments) {
        arguments.push_back(argument.data());
    }
    arguments.push_back(nullptr);
    pid_t pid = 0;
    int status = -1;
    return posix_spawnp(&pid, arguments[0], nullptr, nullptr, arguments.data(), environ) == 0 &&
           waitpid(pid, &status, 0) == pid && status == 0;
}
