// A batch of color pages through the driver, beside the simulated scanner called directly. Each
// page has 25 MB, and both take and release it in its file.

#include <benchmark/benchmark.h>

#include <functional>

#include "tests/simulator/device_library.h"
#include "tests/support/running_driver.h"

static const std::string s_sheets = "sheets 50";

static void Measure(benchmark::State& a_state, const std::function<size_t()>& a_scan)
{
    size_t pages = 0;
    for (auto step : a_state) {
        pages = a_scan();
    }
    a_state.counters["pages"] = static_cast<double>(pages);
}

// A process has one driver in its life.
static RunningDriver& Driver()
{
    static RunningDriver driver;
    static const bool isOpen = [] {
        driver.Open();
        driver.Do("<set><id>windowenabledlist</id><list><value>frontcolor_00</value>"
                  "<value>rearcolor_00</value></list></set>");
        driver.Set("imageresolutionx", "300_dpi");
        return driver.Set("compressionmode", "none").Status() == "success";
    }();
    benchmark::DoNotOptimize(isOpen);
    return driver;
}

static void Batch_Driver(benchmark::State& a_state)
{
    RunningDriver& driver = Driver();
    driver.Control(s_sheets);
    Measure(a_state, [&] { return driver.Scan().size() - 1; }); // the last one is the end
}
BENCHMARK(Batch_Driver)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1)
    ->Repetitions(9);

// The larger model's library, since the driver has the other one open.
static void Batch_Simulator(benchmark::State& a_state)
{
    static DeviceLibrary library("tav900"); // it draws a page only once, as the driver's does
    library.Control(s_sheets);
    const auto window = [](const std::string& a_side) {
        return "<cameraid>" + a_side +
               "</cameraid><imageformat>rgb_24</imageformat><imageresolutionx>300_dpi"
               "</imageresolutionx><compressionmode>none</compressionmode>";
    };
    Measure(a_state, [&] {
        library.Begin({window("front"), window("rear")});
        size_t pages = 0;
        for (const DeviceReply& reply : library.Finish()) {
            pages += reply.status == "success" ? 1 : 0;
        }
        return pages;
    });
}
BENCHMARK(Batch_Simulator)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1)
    ->Repetitions(9);
