// A batch of color pages through the device session, beside the simulated scanner called directly.
// Each page has 25 MB, and both take and release it in its file.

#include <benchmark/benchmark.h>

#include "tests/dev/device_session.h"
#include "tests/simulator/device_library.h"

static constexpr int s_pages = 100;

static void Batch_Session(benchmark::State& a_state)
{
    DeviceSession session({"sheets " + std::to_string(s_pages / 2 * 20)});
    std::ignore = session.Open();
    std::ignore = session.database.SetCurrentLongFromId(DB_ID_PAGECOUNT, s_pages / 2);
    for (const auto& [bin, isOn] : {std::pair{DB_BIN_BITONAL_FRONT, false},
                                    {DB_BIN_BITONAL_REAR, false},
                                    {DB_BIN_COLOR_FRONT, true},
                                    {DB_BIN_COLOR_REAR, true}}) {
        std::ignore = session.database.SetCurrentLongFromIdBin(
            DB_ID_CAMERAENABLE, bin,
            isOn ? DB_ID_CAMERAENABLE_ENUM_TRUE : DB_ID_CAMERAENABLE_ENUM_FALSE);
        if (isOn) {
            std::ignore = session.database.SetCurrentLongFromIdBin(DB_ID_XRESOLUTION, bin,
                                                                   DB_ID_XRESOLUTION_ENUM_300_DPI);
            std::ignore = session.database.SetCurrentLongFromIdBin(DB_ID_COMPRESSION, bin,
                                                                   DB_ID_COMPRESSION_ENUM_NONE);
        }
    }
    std::vector<ScannedImage> images;
    for (auto step : a_state) {
        images.clear();
        std::ignore = session.Begin();
        std::ignore = session.Finish(&images);
        session.device.ScanEnd();
        session.device.ResourceEnd();
    }
    a_state.counters["pages"] = static_cast<double>(images.size());
    a_state.counters["bytes"] = images.empty() ? 0 : std::stod(images.front()["imagesize"]);
}
BENCHMARK(Batch_Session)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1)
    ->Repetitions(9);

static void Batch_Simulator(benchmark::State& a_state)
{
    DeviceLibrary library("tav100", {"sheets " + std::to_string(s_pages / 2 * 20)});
    library.Do("setconfig", "<sheetcount>" + std::to_string(s_pages / 2) + "</sheetcount>");
    const auto window = [](const std::string& a_side) {
        return "<cameraid>" + a_side +
               "</cameraid><imageformat>rgb_24</imageformat><imageresolutionx>300_dpi"
               "</imageresolutionx><compressionmode>none</compressionmode>";
    };
    size_t pages = 0;
    std::string bytes = "0";
    for (auto step : a_state) {
        pages = 0;
        library.Begin({window("front"), window("rear")});
        for (const DeviceReply& reply : library.Finish()) {
            if (reply.status == "success") {
                ++pages;
                bytes = reply["imagesize"];
            }
        }
        library.Do("scanend");
    }
    a_state.counters["pages"] = static_cast<double>(pages);
    a_state.counters["bytes"] = std::stod(bytes);
}
BENCHMARK(Batch_Simulator)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(1)
    ->Repetitions(9);
