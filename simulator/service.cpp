// The commands for settings, meters and buttons.

#include <ctime>
#include <utility>

#include "simulator/handlers.h"
#include "simulator/xml.h"

// Returns the time in the format "2026/01/31 09:05:00.000".
static std::string GetCurrentTimeText(bool a_isUtc)
{
    const time_t now = time(nullptr);
    tm parts = {};
    a_isUtc ? gmtime_r(&now, &parts) : localtime_r(&now, &parts);
    char text[64];
    strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S.000", &parts);
    return text;
}

// Returns the value that a setting has until it is changed.
static std::string GetDefaultValue(const Device& a_device, std::string_view a_setting)
{
    if (a_setting == "timedate" || a_setting == "timedateutc") {
        return GetCurrentTimeText(a_setting == "timedateutc");
    }
    if (a_setting == "paperdetected") {
        return a_device.feeder.sheets > 0 ? "true" : "false";
    }
    if (a_setting == "iascanner") {
        return {};
    }
    return a_setting.starts_with("magnification") ? "10000"
           : a_setting == "indexingdocument"      ? "1"
                                                  : "0";
}

Reply GetConfig(Device* a_device, std::string_view a_content)
{
    const std::string_view element = FindElementContent(a_content, "id");
    if (element.empty()) {
        return {"fail", {}};
    }
    const auto set = a_device->config.find(element);
    const std::string value =
        set == a_device->config.end() ? GetDefaultValue(*a_device, element) : set->second;
    return {"success", CreateElement("reportconfig", CreateElement(element, value))};
}

Reply SetConfig(Device* a_device, std::string_view a_content)
{
    for (const Element& element : ParseElements(a_content)) {
        a_device->config[std::string(element.name)] = element.content;
    }
    return {};
}

Reply GetOcpButton(Device* a_device, std::string_view)
{
    return {"success",
            CreateElement("reportocpbutton",
                          CreateElement("ocpbutton", std::exchange(a_device->button, 0)))};
}

// Returns the key of a setting in Device::config. Keys for the feeder are plain element names. Keys
// for other parts of the scanner begin with the name of the part.
static std::string GetConfigKey(std::string_view a_deviceType, std::string_view a_setting)
{
    return (a_deviceType.empty() || a_deviceType == "adf" ? "" : std::string(a_deviceType) + ":") +
           std::string(a_setting);
}

static Reply GetSettingsOfDeviceType(const Device& a_device, std::string_view a_deviceType,
                                     std::string_view a_namePrefix, std::string_view a_reportName)
{
    std::string elements;
    for (const auto& [key, value] : a_device.config) {
        const std::string_view element = std::string_view(key).substr(key.find(':') + 1);
        if (element.starts_with(a_namePrefix) && key == GetConfigKey(a_deviceType, element)) {
            elements += CreateElement(element, value);
        }
    }
    return {"success", CreateElement(a_reportName, elements)};
}

static Reply SetSettingsOfDeviceType(Device* a_device, std::string_view a_deviceType,
                                     std::string_view a_content)
{
    for (const Element& element : ParseElements(a_content)) {
        if (element.name != "devicetype") {
            a_device->config[GetConfigKey(a_deviceType, element.name)] = element.content;
        }
    }
    return {};
}

Reply PassThrough(Device* a_device, std::string_view a_content)
{
    const Element task = ParseFirstElement(a_content);
    const std::string_view part = FindElementContent(task.content, "devicetype");
    if (task.name == "getmeter") {
        return GetSettingsOfDeviceType(*a_device, part, "meter", "reportmeter");
    }
    if (task.name == "getserialnumber") {
        return GetSettingsOfDeviceType(*a_device, part, "serialnumber", "reportserialnumber");
    }
    if (task.name == "setmeter" || task.name == "setserialnumber") {
        return SetSettingsOfDeviceType(a_device, part, task.content);
    }
    if (task.name == "appinput") {
        a_device->scan.EjectParkedSheet();
    }
    return {};
}
