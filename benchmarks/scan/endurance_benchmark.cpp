// Benchmark that scans 50,000 small pages in one session. The counters show by how much the memory,
// threads, file descriptors and files have grown since the first 100 pages.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

#include "tests/support/running_driver.h"

namespace fs = std::filesystem;

// Runs one long scan session and reports how the process's resource usage changed. A short scan
// comes first, so that what the driver sets up once is part of the first snapshot and not counted
// as growth. After the timed batches, a second snapshot is taken, and the counters show the
// differences. The snapshots read the process's own entries in /proc, so they cover the driver's
// work inside this process.
struct ResourceUsage {
    long memory = 0; // in kB
    long threads = 0;
    long descriptors = 0;
    long files = 0;
};

static ResourceUsage MeasureResourceUsage(const RunningDriver& a_driver)
{
    ResourceUsage print;
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        // Converts the text after the colon; stol skips the leading blanks and stops before the
        // unit. It must only be called for matching lines, since it throws if no number follows,
        // as in the line with the process name.
        const auto number = [&] { return std::stol(line.substr(line.find(':') + 1)); };
        print.memory = line.starts_with("VmRSS:") ? number() : print.memory;
        print.threads = line.starts_with("Threads:") ? number() : print.threads;
    }
    // The count includes the descriptors that this function itself has open. Both snapshots
    // include them, so they cancel out in the difference.
    print.descriptors = std::distance(fs::directory_iterator("/proc/self/fd"), {});
    print.files = std::distance(fs::recursive_directory_iterator(a_driver.Tree().RootPath()), {});
    return print;
}

static void Endurance(benchmark::State& a_state)
{
    RunningDriver driver({}, getenv("SIMULATOR_MIREL") == nullptr ? nullptr : "");
    driver.Open();
    driver.Set("imagecroppingmode", "fixed");
    driver.SendCommands(
        "<set><id>imagecroppingregion</id><region><imageoffsetx>0</imageoffsetx><imageoffsety>0"
        "</imageoffsety><imagewidth>1200</imagewidth><imageheight>1200</imageheight>"
        "<imageskewangle>0</imageskewangle></region></set>");
    const auto scan = [&](int a_sheets) {
        driver.ControlSimulator("sheets " + std::to_string(a_sheets));
        return driver.RunScan().size() - 1; // without the reply for the end of the scan
    };
    size_t pages = scan(50);
    const ResourceUsage before = MeasureResourceUsage(driver);
    for (auto step : a_state) {
        for (int batch = 0; batch < 25; ++batch) {
            // 25 batches of 1,000 sheets, at two pages per sheet, give 50,000 pages.
            pages += scan(1'000);
        }
    }
    const ResourceUsage after = MeasureResourceUsage(driver);
    a_state.counters["pages"] = static_cast<double>(pages);
    a_state.counters["kB"] = static_cast<double>(after.memory - before.memory);
    a_state.counters["threads"] = static_cast<double>(after.threads - before.threads);
    a_state.counters["descriptors"] = static_cast<double>(after.descriptors - before.descriptors);
    a_state.counters["files"] = static_cast<double>(after.files - before.files);
}
BENCHMARK(Endurance)->Unit(benchmark::kSecond)->UseRealTime()->Iterations(1);
