// The commands for settings, meters and buttons.

#include <ctime>
#include <utility>

#include "simulator/handlers.h"
#include "simulator/xml.h"

// Returns the time in the format "2026/01/31 09:05:00.000".
static std::string Time(bool a_isUtc)
{
    const time_t now = time(nullptr);
    tm parts = {};
    a_isUtc ? gmtime_r(&now, &parts) : localtime_r(&now, &parts);
    char text[64];
    strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S.000", &parts);
    return text;
}

// Returns the value that a setting has until it is changed.
static std::string Default(const Device& a_device, std::string_view a_element)
{
    if (a_element == "timedate" || a_element == "timedateutc") {
        return Time(a_element == "timedateutc");
    }
    if (a_element == "paperdetected") {
        return a_device.feeder.sheets > 0 ? "true" : "false";
    }
    if (a_element == "iascanner") {
        return {};
    }
    return a_element.starts_with("magnification") ? "10000"
           : a_element == "indexingdocument"      ? "1"
                                                  : "0";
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

Reply GetOcpButton(Device* a_device, std::string_view)
{
    return {"success",
            Tag("reportocpbutton", Tag("ocpbutton", std::exchange(a_device->button, 0)))};
}

// Returns the key of a setting in Device::config. Keys for the feeder are plain element names. Keys
// for other parts of the scanner begin with the name of the part.
static std::string Owned(std::string_view a_part, std::string_view a_element)
{
    return (a_part.empty() || a_part == "adf" ? "" : std::string(a_part) + ":") +
           std::string(a_element);
}

static Reply GetOfPart(const Device& a_device, std::string_view a_part, std::string_view a_what,
                       std::string_view a_report)
{
    std::string elements;
    for (const auto& [key, value] : a_device.config) {
        const std::string_view element = std::string_view(key).substr(key.find(':') + 1);
        if (element.starts_with(a_what) && key == Owned(a_part, element)) {
            elements += Tag(element, value);
        }
    }
    return {"success", Tag(a_report, elements)};
}

static Reply SetOfPart(Device* a_device, std::string_view a_part, std::string_view a_content)
{
    for (const Element& element : Elements(a_content)) {
        if (element.name != "devicetype") {
            a_device->config[Owned(a_part, element.name)] = element.content;
        }
    }
    return {};
}

Reply PassThrough(Device* a_device, std::string_view a_content)
{
    const Element task = First(a_content);
    const std::string_view part = Content(task.content, "devicetype");
    if (task.name == "getmeter") {
        return GetOfPart(*a_device, part, "meter", "reportmeter");
    }
    if (task.name == "getserialnumber") {
        return GetOfPart(*a_device, part, "serialnumber", "reportserialnumber");
    }
    if (task.name == "setmeter" || task.name == "setserialnumber") {
        return SetOfPart(a_device, part, task.content);
    }
    if (task.name == "appinput") {
        a_device->scan.MoveParkedSheet();
    }
    return {};
}
