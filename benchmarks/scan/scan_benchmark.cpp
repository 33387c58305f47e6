// Benchmark of scanning color pages of 25 MB through the driver, compared with calling the
// simulator directly. The image files are released without being read.
//
// If the environment variable SIMULATOR_MIREL is set, the scans use the imaging component. To
// compare the times, use --benchmark_repetitions=9.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <dlfcn.h>
#include <functional>

#include "db/model/db_cfgtags.h"
#include "os/config/os_coscfg.h"
#include "tests/simulator/device_library.h"
#include "tests/support/running_driver.h"

static const std::string s_sheets = "sheets 50";
static const bool s_isWithMirel = getenv("SIMULATOR_MIREL") != nullptr;

static void MeasurePages(benchmark::State& a_state, const std::function<size_t()>& a_scan)
{
    size_t pages = 0;
    for (auto step : a_state) {
        pages = a_scan();
    }
    a_state.counters["pages"] = static_cast<double>(pages);
}

// Returns the driver for all benchmarks, because a closed driver can't be opened again.
static RunningDriver& GetOpenDriver()
{
    static RunningDriver driver({}, s_isWithMirel ? "" : nullptr);
    static const bool isOpen = [] {
        driver.Open();
        driver.SendCommands("<set><id>windowenabledlist</id><list><value>frontcolor_00</value>"
                            "<value>rearcolor_00</value></list></set>");
        driver.Set("imageresolutionx", "300_dpi");
        return driver.Set("compressionmode", "none").Status() == "success";
    }();
    benchmark::DoNotOptimize(isOpen);
    return driver;
}

static void Batch_Driver(benchmark::State& a_state)
{
    RunningDriver& driver = GetOpenDriver();
    driver.ControlSimulator(s_sheets);
    // The last reply isn't a page.
    MeasurePages(a_state, [&] { return driver.RunScan().size() - 1; });
}
BENCHMARK(Batch_Driver)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

// Scans the same pages as Batch_Driver. If a_isOff is "1", the scans aren't recorded in the
// scanner's history.
static void Batch_Record(benchmark::State& a_state, const char* a_isOff)
{
    RunningDriver& driver = GetOpenDriver();
    driver.ControlSimulator(s_sheets);
    std::ignore = g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_HISTORY_OFF, a_isOff);
    MeasurePages(a_state, [&] { return driver.RunScan().size() - 1; });
}
BENCHMARK_CAPTURE(Batch_Record, With, "0")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1);
BENCHMARK_CAPTURE(Batch_Record, Without, "1")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1);

// Calls the imaging component directly, without the driver.
class DirectMirel {
public:
    DirectMirel()
    {
        const std::string device = DeviceLibrary::GetPath("tav900");
        const std::string path = device.substr(0, device.rfind('/')) + "/mirel.so";
        m_entry = reinterpret_cast<decltype(m_entry)>(
            dlsym(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL), "MirEntry"));
        for (const char* const task : {"interfaceopen", "sessionbegin", "resourcebegin"}) {
            SendTask(task);
        }
    }
    std::string SendTask(const std::string& a_command, const std::string& a_arguments = "")
    {
        return m_entry(
            ("<task id='7'><" + a_command + ">" + a_arguments + "</" + a_command + "></task>")
                .c_str());
    }
    // Passes an image to the component, and releases all images that the component makes of it.
    void ProcessImage(const DeviceReply& a_image)
    {
        SendTask("setinput", a_image["reportimage"]);
        for (std::string output = SendTask("getoutput"); ReadElement(output, "status") == "success";
             output = SendTask("getoutput")) {
            SendTask("imageend",
                     "<imagefilename>" + ReadElement(output, "imagefilename") + "</imagefilename>");
        }
    }

private:
    const char* (*m_entry)(const char*);
};

// Scans with the simulator's device library, without the driver. Uses the model "tav900", because
// the driver of the other benchmarks may still be using the simulated "tav100".
static void Batch_Simulator(benchmark::State& a_state)
{
    static DeviceLibrary library("tav900"); // shared, so that each page is drawn only once
    static DirectMirel mirel;
    library.ControlSimulator(s_sheets);
    const auto window = [](const std::string& a_side) {
        return "<cameraid>" + a_side +
               "</cameraid><imageformat>rgb_24</imageformat><imageresolutionx>300_dpi"
               "</imageresolutionx><compressionmode>none</compressionmode>";
    };
    MeasurePages(a_state, [&] {
        library.BeginScan({window("front"), window("rear")});
        mirel.SendTask("scanbegin");
        size_t pages = 0;
        for (DeviceReply reply; reply.status != "endofoutput"; reply = library.Next()) {
            if (reply.status == "success") {
                if (s_isWithMirel) {
                    mirel.ProcessImage(reply);
                }
                library.ReleaseImage(reply);
                ++pages;
            }
        }
        mirel.SendTask("scanend");
        return pages;
    });
}
BENCHMARK(Batch_Simulator)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);
