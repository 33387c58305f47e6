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

static std::string ListSettings(const Device& a_device, std::string_view a_namePrefix)
{
    std::string text;
    for (const auto& [element, value] : a_device.config) {
        if (element.starts_with(a_namePrefix)) {
            text += element + ": " + value + "\n";
        }
    }
    return text;
}

static std::string CreateLogText(const Device& a_device, std::string_view a_logType)
{
    const std::string title = a_device.model + " " + std::string(a_logType) + "\n";
    return title + (a_logType == "meter"     ? ListSettings(a_device, "meter")
                    : a_logType == "version" ? "firmware: 1.4.2\n"
                                             : a_device.activity);
}

// The trace log consists of two files. The first one starts with a header that isn't part of the
// log, to test whether the driver uses <dataoffset>.
static std::string WriteTraceLogs(const Device& a_device)
{
    constexpr std::string_view head = "HEAD";
    const std::string text = CreateLogText(a_device, "trace");
    const auto file = [&](std::string_view a_name, std::string_view a_head) {
        return CreateElement(
            "datafile",
            CreateCdataElement("filename", Write(a_device, a_name, std::string(a_head) + text)) +
                CreateElement("datasize", text.size()) +
                CreateElement("dataoffset", a_head.size()));
    };
    return file("trace", head) + file("trace2", "");
}

Reply GetLog(Device* a_device, std::string_view a_content)
{
    const std::string_view type = FindElementContent(a_content, "logtype");
    const std::string files =
        type == "trace" ? WriteTraceLogs(*a_device)
                        : CreateCdataElement(
                              "filename", Write(*a_device, type, CreateLogText(*a_device, type)));
    return {"success", CreateElement("reportlog", CreateElement("logtype", type) + files)};
}

Reply GetDebugLog(Device* a_device, std::string_view)
{
    const std::string file = Write(*a_device, "debug", ListSettings(*a_device, ""));
    return {"success", CreateElement("reportdebuglog", CreateCdataElement("logfilename", file))};
}

Reply ClearLog(Device* a_device, std::string_view a_content)
{
    if (FindElementContent(a_content, "logtype") == "activity") {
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
    return {"success", CreateElement("reportcalibrateend",
                                     CreateElement("magnificationtestresultfront", 10012) +
                                         CreateElement("magnificationtestresultrear", 10012))};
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
    ++a_device->diagnosticDepth;
    return {};
}

Reply DiagnosticEnd(Device* a_device, std::string_view)
{
    if (a_device->diagnosticDepth == 0) {
        return {"invalidstate", {}};
    }
    --a_device->diagnosticDepth;
    return {};
}

static std::string CreateTimeElements(const Device& a_device)
{
    std::string times;
    for (const char* const time : {"diagendtime", "diagruntimeout"}) {
        if (const auto set = a_device.config.find(time); set != a_device.config.end()) {
            times += CreateElement(time, set->second);
        }
    }
    return times;
}

Reply DiagnosticRun(Device* a_device, std::string_view a_content)
{
    const std::string type(FindElementContent(a_content, "diagnostictype"));
    const std::string_view value = FindElementContent(a_content, "diagnosticvalue");
    if (a_device->diagnosticDepth == 0) {
        return {"invalidstate", {}};
    }
    if (type == "diaggetinputs") {
        std::string inputs = "paper: " + std::to_string(a_device->feeder.sheets > 0) + "\n";
        for (const auto& [part, place] : a_device->partPositions) {
            inputs += part + ": " + place + "\n";
        }
        return {"success",
                CreateElement("reportdiagnostic",
                              CreateCdataElement("filename", Write(*a_device, "inputs", inputs)))};
    }
    std::string report = CreateTimeElements(*a_device) + CreateElement("diagnostictype", type);
    if (!value.empty()) {
        a_device->partPositions[type] = value;
        report += CreateElement("diagnosticvalue", value);
    }
    return {"success", CreateElement("reportdiagnostic", report)};
}
