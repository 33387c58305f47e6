// Settings, logs, diagnostics: what the driver asks of a scanner beside scanning.

#include <ctime>
#include <fstream>
#include <utility>

#include "simulator/colors.h"
#include "simulator/handlers.h"
#include "simulator/xml.h"

// 2026/01/31 09:05:00.000
static std::string Time(bool a_isUtc)
{
    const time_t now = time(nullptr);
    tm parts = {};
    a_isUtc ? gmtime_r(&now, &parts) : localtime_r(&now, &parts);
    char text[64];
    strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S.000", &parts);
    return text;
}

// What nobody has set.
static std::string Default(const Device& a_device, std::string_view a_element)
{
    if (a_element == "timedate" || a_element == "timedateutc") {
        return Time(a_element == "timedateutc");
    }
    if (a_element == "paperdetected") {
        return a_device.feeder.sheets > 0 ? "true" : "false";
    }
    return a_element.starts_with("magnification") ? "10000" : "0";
}

Reply GetConfig(Device* a_device, std::string_view a_content)
{
    const std::string_view element = Content(a_content, "id");
    if (element.empty()) {
        return {"fail", {}};
    }
    const auto set = a_device->config.find(element);
    const std::string value =
        set == a_device->config.end() ? Default(*a_device, element) : set->second;
    return {"success", Tag("reportconfig", Tag(element, value))};
}

Reply SetConfig(Device* a_device, std::string_view a_content)
{
    for (const Element& element : Elements(a_content)) {
        a_device->config[std::string(element.name)] = element.content;
    }
    return {};
}

// A real file, as the driver reads it. It goes when the interface closes.
static std::string WriteLog(const Device& a_device, std::string_view a_name)
{
    const std::string path = a_device.folder + "/" + std::string(a_name) + ".log";
    std::ofstream file(path);
    file << a_device.model << " " << a_name << "\n";
    for (const auto& [element, value] : a_device.config) {
        file << element << ": " << value << "\n";
    }
    return path;
}

Reply GetLog(Device* a_device, std::string_view a_content)
{
    const std::string_view type = Content(a_content, "logtype");
    return {"success", Tag("reportlog", Tag("logtype", type) +
                                            TagText("filename", WriteLog(*a_device, "scanner")))};
}

Reply GetDebugLog(Device* a_device, std::string_view)
{
    return {"success", Tag("reportdebuglog", TagText("logfilename", WriteLog(*a_device, "debug")))};
}

Reply GetEcdo(Device*, std::string_view a_content) { return ReportColors(a_content); }

Reply GetOcpButton(Device* a_device, std::string_view)
{
    return {"success",
            Tag("reportocpbutton", Tag("ocpbutton", std::exchange(a_device->button, 0)))};
}

Reply DiagnosticRun(Device* a_device, std::string_view a_content)
{
    const std::string_view type = Content(a_content, "diagnostictype");
    if (type == "diaggetinputs") {
        const std::string file = WriteLog(*a_device, "inputs");
        return {"success", Tag("reportdiagnostic", TagText("filename", file))};
    }
    return {"success", Tag("reportdiagnostic",
                           Tag("diagnostictype", type) +
                               Tag("diagnosticvalue", Content(a_content, "diagnosticvalue")))};
}

Reply PassThrough(Device* a_device, std::string_view a_content)
{
    if (Has(a_content, "appinput")) {
        a_device->scan.MoveParkedSheet();
    }
    return {};
}
