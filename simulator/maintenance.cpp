// The commands for logs, calibration and diagnostics.

#include <fstream>

#include "simulator/handlers.h"
#include "simulator/xml.h"

// ---- Logs. Each log is written to a file, which is deleted when the interface is closed.

static std::string Write(const Device& a_device, std::string_view a_name, std::string_view a_text)
{
    const std::string path = a_device.folder + "/" + std::string(a_name) + ".log";
    std::ofstream(path) << a_text;
    return path;
}

static std::string Settings(const Device& a_device, std::string_view a_which)
{
    std::string text;
    for (const auto& [element, value] : a_device.config) {
        if (element.starts_with(a_which)) {
            text += element + ": " + value + "\n";
        }
    }
    return text;
}

static std::string TextOf(const Device& a_device, std::string_view a_type)
{
    const std::string title = a_device.model + " " + std::string(a_type) + "\n";
    return title + (a_type == "meter"     ? Settings(a_device, "meter")
                    : a_type == "version" ? "firmware: 1.4.2\n"
                                          : a_device.activity);
}

// The trace log consists of two files. The first one starts with a header that isn't part of the
// log, to test whether the driver uses <dataoffset>.
static std::string Trace(const Device& a_device)
{
    constexpr std::string_view head = "HEAD";
    const std::string text = TextOf(a_device, "trace");
    const auto file = [&](std::string_view a_name, std::string_view a_head) {
        return Tag("datafile",
                   TagText("filename", Write(a_device, a_name, std::string(a_head) + text)) +
                       Tag("datasize", text.size()) + Tag("dataoffset", a_head.size()));
    };
    return file("trace", head) + file("trace2", "");
}

Reply GetLog(Device* a_device, std::string_view a_content)
{
    const std::string_view type = Content(a_content, "logtype");
    const std::string files =
        type == "trace" ? Trace(*a_device)
                        : TagText("filename", Write(*a_device, type, TextOf(*a_device, type)));
    return {"success", Tag("reportlog", Tag("logtype", type) + files)};
}

Reply GetDebugLog(Device* a_device, std::string_view)
{
    const std::string file = Write(*a_device, "debug", Settings(*a_device, ""));
    return {"success", Tag("reportdebuglog", TagText("logfilename", file))};
}

Reply ClearLog(Device* a_device, std::string_view a_content)
{
    if (Content(a_content, "logtype") == "activity") {
        a_device->activity.clear();
    }
    return {};
}

Reply EolReset(Device* a_device, std::string_view)
{
    a_device->activity.clear();
    std::erase_if(a_device->config, [](const auto& a_setting) {
        return a_setting.first.starts_with("meter") || a_setting.first.starts_with("magnification");
    });
    return {};
}

// ---- Calibration

Reply CalibrateBegin(Device* a_device, std::string_view) { return WarmUp(a_device); }

Reply CalibrateRun(Device* a_device, std::string_view)
{
    if (!a_device->IsFlatbed()) {
        if (a_device->feeder.sheets == 0) {
            return {"fail", {}};
        }
        --a_device->feeder.sheets;
    }
    for (const char* const size : {"magnificationfrontx", "magnificationfronty",
                                   "magnificationrearx", "magnificationreary"}) {
        a_device->config[size] = "10012";
    }
    a_device->activity += "calibrated\n";
    return {};
}

Reply CalibrateEnd(Device*, std::string_view)
{
    return {"success", Tag("reportcalibrateend", Tag("magnificationtestresultfront", 10012) +
                                                     Tag("magnificationtestresultrear", 10012))};
}

Reply CalibrateReset(Device* a_device, std::string_view)
{
    std::erase_if(a_device->config, [](const auto& a_setting) {
        return a_setting.first.starts_with("magnification");
    });
    return {};
}

// ---- Diagnostics

Reply DiagnosticBegin(Device* a_device, std::string_view)
{
    ++a_device->diagnostics;
    return {};
}

Reply DiagnosticEnd(Device* a_device, std::string_view)
{
    if (a_device->diagnostics == 0) {
        return {"invalidstate", {}};
    }
    --a_device->diagnostics;
    return {};
}

static std::string Times(const Device& a_device)
{
    std::string times;
    for (const char* const time : {"diagendtime", "diagruntimeout"}) {
        if (const auto set = a_device.config.find(time); set != a_device.config.end()) {
            times += Tag(time, set->second);
        }
    }
    return times;
}

Reply DiagnosticRun(Device* a_device, std::string_view a_content)
{
    const std::string type(Content(a_content, "diagnostictype"));
    const std::string_view value = Content(a_content, "diagnosticvalue");
    if (a_device->diagnostics == 0) {
        return {"invalidstate", {}};
    }
    if (type == "diaggetinputs") {
        std::string inputs = "paper: " + std::to_string(a_device->feeder.sheets > 0) + "\n";
        for (const auto& [part, place] : a_device->parts) {
            inputs += part + ": " + place + "\n";
        }
        return {"success",
                Tag("reportdiagnostic", TagText("filename", Write(*a_device, "inputs", inputs)))};
    }
    std::string report = Times(*a_device) + Tag("diagnostictype", type);
    if (!value.empty()) {
        a_device->parts[type] = value;
        report += Tag("diagnosticvalue", value);
    }
    return {"success", Tag("reportdiagnostic", report)};
}
