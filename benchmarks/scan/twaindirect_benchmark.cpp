// Benchmark of a TWAIN Direct task that sets 30 attributes, compared with a <setmany> that changes
// the same 30 settings, and a <set> that changes one.

#include <benchmark/benchmark.h>

#include <string>

#include "tests/support/running_driver.h"

// The table holds two different values for each setting, and a value index of 0 or 1 selects one
// column of it. Three functions turn a column into a task: one setting, all settings as separate
// commands, or all settings as attributes in JSON. MeasureTask takes one of these functions,
// builds the tasks for both columns and sends them alternately to a driver that all the benchmarks
// share.
static constexpr struct {
    const char* id;
    const char* values[2];
} s_settings[] = {
    {"addborder", {"true", "false"}},
    {"adftimeoutenabled", {"false", "true"}},
    {"adfunique", {"false", "true"}},
    {"imagedeskew", {"true", "false"}},
    {"paperondemand", {"true", "false"}},
    {"backgroundadjustmode", {"none", "automaticbasic"}},
    {"blankimagemode", {"none", "content"}},
    {"blankimagesize", {"2048", "3072"}},
    {"colorbrightness", {"-49", "-48"}},
    {"multifeedlengthenabled", {"true", "false"}},
    {"colorbalanceblue", {"-49", "-48"}},
    {"colorbalancegreen", {"-49", "-48"}},
    {"colorbalancemode", {"none", "automaticbasic"}},
    {"colorbalancered", {"-49", "-48"}},
    {"colorbrightnessmode", {"none", "automaticbasic"}},
    {"coloroutputromm", {"true", "false"}},
    {"colorsharpen", {"1", "2"}},
    {"colortable", {"file01", "file02"}},
    {"compressionmode", {"none", "jpeg"}},
    {"contrast", {"-49", "-48"}},
    {"diagimagetest", {"off", "on"}},
    {"diaglockcamera", {"off", "on"}},
    {"documenttype", {"textwithgraphics", "text"}},
    {"lowpowermodetimeout", {"6", "7"}},
    {"powerofftimeout", {"10", "20"}},
    {"forcepreviewrescan", {"off", "on"}},
    {"foregroundboldnessmode", {"none", "automaticbasic"}},
    {"imageheight", {"601", "602"}},
    {"imagewidth", {"601", "602"}},
    {"imageoffsetx", {"1", "2"}},
};

// Builds the command for one table row. For example, Set(0, 1) sets addborder to false.
static std::string Set(size_t a_settingIndex, int a_valueIndex)
{
    const auto& [id, values] = s_settings[a_settingIndex];
    return std::string("<set><id>") + id + "</id><valuecurrent>" + values[a_valueIndex] +
           "</valuecurrent></set>";
}

// Gives the single command the signature that MeasureTask expects. It uses the first row,
// addborder.
static std::string CreateSetTask(int a_valueIndex) { return Set(0, a_valueIndex); }

static std::string CreateSetManyTask(int a_valueIndex)
{
    std::string task = "<setmany>";
    for (size_t setting = 0; setting < std::size(s_settings); ++setting) {
        task += Set(setting, a_valueIndex);
    }
    return task + "</setmany>";
}

static std::string CreateTwainDirectTask(int a_valueIndex)
{
    std::string attributes;
    for (const auto& [id, values] : s_settings) {
        // Puts a comma before each attribute except the first, because JSON allows none after the
        // last. Every value is written as a JSON string, even numbers such as -49.
        attributes += (attributes.empty() ? "" : ",") + std::string(R"({"attribute":")") + id +
                      R"(","values":[{"value":")" + values[a_valueIndex] + R"("}]})";
    }
    // The CDATA section lets the JSON stand inside the XML without escaping. The closing brackets
    // mirror the nesting from the attributes out to the actions, so a new level needs its own pair
    // at the matching place.
    return R"(<twaindirect><task><![CDATA[{"actions":[{"action":"configure","streams":[{"vendor":)"
           R"("example.morva","sources":[{"pixelFormats":[{"pixelFormat":"rgb_24","attributes":[)" +
           attributes + "]}]}]}]}]}]]></task></twaindirect>";
}

// Sends the tasks a_createTask(0) and a_createTask(1) in turn. They contain different values, so
// that each task changes the settings.
static void MeasureTask(benchmark::State& a_state, std::string (*a_createTask)(int))
{
    static RunningDriver driver; // shared, because a closed driver can't be opened again
    // Evaluated once, at the first call, like the driver. If opening fails, the second command
    // isn't sent, and every benchmark reports an error.
    static const bool isOpen =
        driver.Open().Status() == "success" &&
        driver.SendCommands("<set><id>windowenabledlist</id><list><value>"
                            "frontcolor_00</value><value>rearcolor_00</value>"
                            "</list></set>")
                .Status() == "success";
    // Both texts are built before the loop, so the timing covers sending them but not creating
    // them.
    const std::string tasks[] = {a_createTask(0), a_createTask(1)};
    int count = 0;
    for (auto step : a_state) {
        // The count is raised first, so the passes send task 1, then 0, then 1 again.
        if (!isOpen || driver.SendCommands(tasks[++count % 2]).Status() != "success") {
            a_state.SkipWithError("not set");
        }
    }
}
BENCHMARK_CAPTURE(MeasureTask, Settings_SetOne, CreateSetTask)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(MeasureTask, Settings_SetMany, CreateSetManyTask)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(MeasureTask, Settings_TwainDirect, CreateTwainDirectTask)
    ->Unit(benchmark::kMicrosecond);
