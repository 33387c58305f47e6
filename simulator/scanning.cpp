// The commands of a scan, from the scan setup to the end.

#include <algorithm>
#include <cstdlib>

#include "simulator/handlers.h"
#include "simulator/xml.h"

static int Number(std::string_view a_text, std::string_view a_name, int a_otherwise = 0)
{
    const std::string content(Content(a_text, a_name));
    return content.empty() ? a_otherwise : atoi(content.c_str()); // reads "200_dpi" as 200
}

static std::string Word(std::string_view a_text, std::string_view a_name, std::string a_otherwise)
{
    const std::string_view content = Content(a_text, a_name);
    return content.empty() ? a_otherwise : std::string(content);
}

// Returns the quality in percent for a number or a keyword.
static int Quality(std::string_view a_word, int a_otherwise)
{
    struct Named {
        std::string_view word;
        int percent;
    };
    static constexpr Named names[] = {
        {"draft", 40}, {"good", 50}, {"better", 80}, {"best", 90}, {"superior", 100}};
    const auto* name = std::ranges::find(names, a_word, &Named::word);
    if (name != std::end(names)) {
        return name->percent;
    }
    const bool isNumber = !a_word.empty() && a_word.front() >= '0' && a_word.front() <= '9';
    return isNumber ? atoi(std::string(a_word).c_str()) : a_otherwise;
}

Reply SetupBegin(Device* a_device, std::string_view)
{
    a_device->windows.clear();
    a_device->colorFinders.clear();
    return {};
}

Reply CreateCamera(Device* a_device, std::string_view a_content)
{
    // A camera without color detection delivers both the color and the bitonal image.
    if (Content(a_content, "autocolordetect") == "on") {
        a_device->colorFinders.emplace(Content(a_content, "cameraid"));
    }
    return {};
}

// Returns the width of the feeder, in which sheets are centered. Returns 0 for a flatbed, on which
// sheets lie in the corner.
static int TransportWidth(const Device& a_device)
{
    const std::string_view inquiry = a_device.inquiry;
    const size_t width = inquiry.find("<id>sheetwidth</id>");
    return width == inquiry.npos || a_device.IsFlatbed()
               ? 0
               : Number(inquiry.substr(width), "rangemax");
}

Reply WindowAdd(Device* a_device, std::string_view a_content)
{
    Window window;
    window.id = Content(a_content, "windowid");
    window.camera = Word(a_content, "cameraid", "front");
    window.format = Word(a_content, "imageformat", window.format);
    window.compression = Word(a_content, "compressionmode", window.compression);
    window.quality = Quality(Content(a_content, "compressionjpegquality"), window.quality);
    window.dpi = std::clamp(Number(a_content, "imageresolutionx", window.dpi), 50, 1200);
    window.isInverted = Content(a_content, "invertcolor") == "true";
    const std::string_view cropping = Content(a_content, "imagecroppingmode");
    window.isFramed = cropping == "fixed" || cropping == "relative";
    window.transport = cropping == "fixed" ? TransportWidth(*a_device) : 0;
    window.left = Number(a_content, "imageoffsetx");
    window.top = Number(a_content, "imageoffsety");
    window.width = Number(a_content, "imagewidth");
    window.height = Number(a_content, "imageheight");
    window.toggle = Word(a_content, "patchtogglestate", window.toggle);
    window.isFindingColor = a_device->colorFinders.contains(window.camera);
    a_device->windows.push_back(window);
    return {};
}

Reply SetWindowOrder(Device* a_device, std::string_view a_content)
{
    std::vector<Window> ordered;
    for (const Element& id : Elements(a_content)) {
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
    if (a_device->warm == Clock::time_point()) {
        a_device->warm = Clock::now() + a_device->warmup;
    }
    const auto rest =
        std::chrono::ceil<std::chrono::seconds>(a_device->warm - Clock::now()).count();
    if (rest <= 0) {
        return {};
    }
    return {"lampswarming", Tag("reportlampstatus", Tag("lampwarmuptime", rest))};
}

static int Setting(const Device& a_device, std::string_view a_name)
{
    const auto setting = a_device.config.find(a_name);
    return setting == a_device.config.end() ? 0 : atoi(setting->second.c_str());
}

// Ends the scan setup. From now on, the scanner reports the image address that the driver has set.
// The simulator doesn't change this address during scans.
Reply SetupEnd(Device* a_device, std::string_view a_content)
{
    const std::string address = a_device->config["iastarting"];
    if (!address.empty() && Content(a_content, "cancel") != "true") {
        a_device->config["iascanner"] = address;
    }
    return {};
}

Reply ScanBegin(Device* a_device, std::string_view a_content)
{
    if (Content(a_content, "notificationonly") == "true") {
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
    Order order;
    order.windows = a_device->windows;
    order.isToggled = toggle != a_device->config.end() && toggle->second != "none" &&
                      toggle->second != "detectonly";
    order.sheets = Setting(*a_device, "sheetcount");
    order.images = Setting(*a_device, "imagecount");
    order.buffer = static_cast<size_t>(std::max(Number(a_content, "imagebuffercount"), 1));
    a_device->scan.Begin(std::move(order), a_device->feeder.pace);
    return {};
}

// Like many real libraries, the simulator has an object that is created with the first image and
// destroyed at the end of the process (ForImages). If the driver still sends tasks after that,
// ScanEnd detects the error.
static bool s_hasLostIt = false;
struct ForImages {
    ~ForImages() { s_hasLostIt = true; }
};

Reply GetOutput(Device* a_device, std::string_view)
{
    static const ForImages s_object;
    Output output = a_device->scan.Take();
    return {std::move(output.status), std::move(output.report)};
}

Reply ImageEnd(Device* a_device, std::string_view a_content)
{
    const std::string file(Content(a_content, "imagefilename"));
    return {a_device->scan.Release(file) ? "success" : "fail", {}};
}

Reply ScanRequestStop(Device* a_device, std::string_view)
{
    a_device->scan.StopFeeding();
    return {};
}

Reply UserInput(Device* a_device, std::string_view a_content)
{
    a_device->scan.TakeAnswer(Content(a_content, "useraction"));
    return {};
}

static bool IsOn(const Device& a_device, std::string_view a_name)
{
    const auto setting = a_device.config.find(a_name);
    return setting != a_device.config.end() && setting->second == "on";
}

Reply ScanEnd(Device* a_device, std::string_view)
{
    if (s_hasLostIt) {
        std::abort();
    }
    const Scan::Counts& counts = a_device->scan.Counted();
    const bool isStamping = IsOn(*a_device, "stamptext") || IsOn(*a_device, "stampgraphic");
    const int stamps = Setting(*a_device, "stampcount") + (isStamping ? counts.sheets : 0);
    a_device->config["stampcount"] = std::to_string(stamps);
    const std::string report = Tag("multifeedcount", counts.multifeeds) +
                               Tag("patchcountfront", counts.patches) + Tag("patchcountrear", 0) +
                               Tag("stampcount", stamps);
    for (const char* const meter :
         {"meterpagecount", "metertransport", "meterlampfront", "meterlamprear"}) {
        a_device->config[meter] = std::to_string(Setting(*a_device, meter) + counts.sheets);
    }
    a_device->activity += "scanned " + std::to_string(counts.sheets) + " sheets\n";
    a_device->scan.End();
    return {"success", Tag("reportscanend", report)};
}
