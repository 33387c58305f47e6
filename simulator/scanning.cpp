// The commands of a scan, from the scan setup to the end.

#include <algorithm>
#include <cstdlib>

#include "simulator/handlers.h"
#include "simulator/xml.h"

static int GetNumberElement(std::string_view a_text, std::string_view a_name, int a_default = 0)
{
    const std::string content(FindElementContent(a_text, a_name));
    return content.empty() ? a_default : atoi(content.c_str()); // reads "200_dpi" as 200
}

static std::string GetStringElement(std::string_view a_text, std::string_view a_name,
                                    std::string a_default)
{
    const std::string_view content = FindElementContent(a_text, a_name);
    return content.empty() ? a_default : std::string(content);
}

// Returns the quality in percent for a number or a keyword.
static int ParseQuality(std::string_view a_text, int a_default)
{
    struct Named {
        std::string_view word;
        int percent;
    };
    static constexpr Named names[] = {
        {"draft", 40}, {"good", 50}, {"better", 80}, {"best", 90}, {"superior", 100}};
    const auto* name = std::ranges::find(names, a_text, &Named::word);
    if (name != std::end(names)) {
        return name->percent;
    }
    const bool isNumber = !a_text.empty() && a_text.front() >= '0' && a_text.front() <= '9';
    return isNumber ? atoi(std::string(a_text).c_str()) : a_default;
}

Reply SetupBegin(Device* a_device, std::string_view)
{
    a_device->windows.clear();
    a_device->colorDetectingSides.clear();
    return {};
}

Reply CreateCamera(Device* a_device, std::string_view a_content)
{
    // With color detection, the scanner delivers either the color or the bitonal image of this
    // side, but not both.
    if (FindElementContent(a_content, "autocolordetect") == "on") {
        a_device->colorDetectingSides.emplace(FindElementContent(a_content, "cameraid"));
    }
    return {};
}

// Returns the width of the feeder, in which sheets are centered. Returns 0 for a flatbed, on which
// sheets lie in the corner.
static int GetFeederWidth(const Device& a_device)
{
    const std::string_view inquiry = a_device.inquiry;
    const size_t width = inquiry.find("<id>sheetwidth</id>");
    return width == inquiry.npos || a_device.IsFlatbed()
               ? 0
               : GetNumberElement(inquiry.substr(width), "rangemax");
}

Reply WindowAdd(Device* a_device, std::string_view a_content)
{
    Window window;
    window.id = FindElementContent(a_content, "windowid");
    window.camera = GetStringElement(a_content, "cameraid", "front");
    window.format = GetStringElement(a_content, "imageformat", window.format);
    window.compression = GetStringElement(a_content, "compressionmode", window.compression);
    window.quality =
        ParseQuality(FindElementContent(a_content, "compressionjpegquality"), window.quality);
    window.dpi = std::clamp(GetNumberElement(a_content, "imageresolutionx", window.dpi), 50, 1200);
    window.isInverted = FindElementContent(a_content, "invertcolor") == "true";
    const std::string_view cropping = FindElementContent(a_content, "imagecroppingmode");
    window.isFramed = cropping == "fixed" || cropping == "relative";
    window.transport = cropping == "fixed" ? GetFeederWidth(*a_device) : 0;
    window.left = GetNumberElement(a_content, "imageoffsetx");
    window.top = GetNumberElement(a_content, "imageoffsety");
    window.width = GetNumberElement(a_content, "imagewidth");
    window.height = GetNumberElement(a_content, "imageheight");
    window.toggle = GetStringElement(a_content, "patchtogglestate", window.toggle);
    window.isDetectingColor = a_device->colorDetectingSides.contains(window.camera);
    a_device->windows.push_back(window);
    return {};
}

Reply SetWindowOrder(Device* a_device, std::string_view a_content)
{
    std::vector<Window> ordered;
    for (const Element& id : ParseElements(a_content)) {
        for (const Window& window : a_device->windows) {
            if (window.id == id.content) {
                ordered.push_back(window);
            }
        }
    }
    a_device->windows = std::move(ordered);
    return {};
}

// Starts to warm up the lamps if they are cold. They never become cold again by themselves. Returns
// the status "lampswarming" until they are warm.
Reply WarmUp(Device* a_device)
{
    using Clock = std::chrono::steady_clock;
    if (a_device->warmTime == Clock::time_point()) {
        a_device->warmTime = Clock::now() + a_device->warmup;
    }
    const auto rest =
        std::chrono::ceil<std::chrono::seconds>(a_device->warmTime - Clock::now()).count();
    if (rest <= 0) {
        return {};
    }
    return {"lampswarming",
            CreateElement("reportlampstatus", CreateElement("lampwarmuptime", rest))};
}

static int GetNumberSetting(const Device& a_device, std::string_view a_name)
{
    const auto setting = a_device.config.find(a_name);
    return setting == a_device.config.end() ? 0 : atoi(setting->second.c_str());
}

// Stores the first image address (`iastarting`) as the address that the scanner reports
// (`iascanner`), unless the setup is cancelled. Scans don't change the reported address.
Reply SetupEnd(Device* a_device, std::string_view a_content)
{
    const std::string address = a_device->config["iastarting"];
    if (!address.empty() && FindElementContent(a_content, "cancel") != "true") {
        a_device->config["iascanner"] = address;
    }
    return {};
}

Reply ScanBegin(Device* a_device, std::string_view a_content)
{
    if (FindElementContent(a_content, "notificationonly") == "true") {
        return {}; // the scan uses the other device: the feeder or the flatbed
    }
    const Reply lamps = WarmUp(a_device);
    if (lamps.status != "success") {
        return lamps;
    }
    if (a_device->IsFlatbed()) {
        a_device->feeder.sheets = 1; // the sheet on the glass
    }
    const auto toggle = a_device->config.find("patchtogglemode");
    ScanSettings order;
    order.windows = a_device->windows;
    order.isToggled = toggle != a_device->config.end() && toggle->second != "none" &&
                      toggle->second != "detectonly";
    order.sheets = GetNumberSetting(*a_device, "sheetcount");
    order.images = GetNumberSetting(*a_device, "imagecount");
    order.buffer =
        static_cast<size_t>(std::max(GetNumberElement(a_content, "imagebuffercount"), 1));
    a_device->scan.Begin(std::move(order), a_device->feeder.pace);
    return {};
}

// Like many real libraries, the simulator has a static object that is destroyed when the process
// ends. ScanEnd aborts the process if the driver sends <scanend> after that.
static bool s_isImageObjectDestroyed = false;
struct ImageObject {
    ~ImageObject() { s_isImageObjectDestroyed = true; }
};

Reply GetOutput(Device* a_device, std::string_view)
{
    static const ImageObject s_object;
    Output output = a_device->scan.PopOutput();
    return {std::move(output.status), std::move(output.report)};
}

Reply ImageEnd(Device* a_device, std::string_view a_content)
{
    const std::string file(FindElementContent(a_content, "imagefilename"));
    return {a_device->scan.DeleteImageFile(file) ? "success" : "fail", {}};
}

Reply ScanRequestStop(Device* a_device, std::string_view)
{
    a_device->scan.StopFeeding();
    return {};
}

Reply UserInput(Device* a_device, std::string_view a_content)
{
    a_device->scan.ContinueAfterUserAnswer(FindElementContent(a_content, "useraction"));
    return {};
}

static bool IsSettingOn(const Device& a_device, std::string_view a_name)
{
    const auto setting = a_device.config.find(a_name);
    return setting != a_device.config.end() && setting->second == "on";
}

Reply ScanEnd(Device* a_device, std::string_view)
{
    if (s_isImageObjectDestroyed) {
        std::abort();
    }
    const Scan::Counts& counts = a_device->scan.GetSheetAndImageCounts();
    const bool isStamping =
        IsSettingOn(*a_device, "stamptext") || IsSettingOn(*a_device, "stampgraphic");
    const int stamps = GetNumberSetting(*a_device, "stampcount") + (isStamping ? counts.sheets : 0);
    a_device->config["stampcount"] = std::to_string(stamps);
    const std::string report = CreateElement("multifeedcount", counts.multifeeds) +
                               CreateElement("patchcountfront", counts.patches) +
                               CreateElement("patchcountrear", 0) +
                               CreateElement("stampcount", stamps);
    for (const char* const meter :
         {"meterpagecount", "metertransport", "meterlampfront", "meterlamprear"}) {
        a_device->config[meter] =
            std::to_string(GetNumberSetting(*a_device, meter) + counts.sheets);
    }
    a_device->activity += "scanned " + std::to_string(counts.sheets) + " sheets\n";
    a_device->scan.End();
    return {"success", CreateElement("reportscanend", report)};
}
