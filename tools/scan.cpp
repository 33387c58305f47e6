// Scans a batch into a folder: all that a front end has to do, from the opening of a driver to its
// end.
//     scan LIBRARY FOLDER SHEETS [SETTING=VALUE]...
// With WINDOW=yes in the environment, and a display, people choose the settings in a window, and
// scan from there as often as they like.

#include <algorithm>
#include <chrono>
#include <clocale>
#include <cstdint>
#include <cstdio>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "tools/tiffheader.h"

namespace fs = std::filesystem;

static const char* (*s_driverEntry)(const char* a_task);

// The content of the first element of that name.
static std::string Element(const std::string& a_xml, const std::string& a_name)
{
    const std::string start = "<" + a_name + ">";
    const size_t from = a_xml.find(start);
    if (from == a_xml.npos) {
        return {};
    }
    std::string text = a_xml.substr(from + start.size());
    text.resize(text.find("</" + a_name + ">"));
    return text.starts_with("<![CDATA[") ? text.substr(9, text.size() - 12) : text;
}

// Tasks are numbered, so that replies can be told apart. A reply holds until the next task.
static std::string Send(const std::string& a_command)
{
    static int s_number = 0;
    char task[100];
    snprintf(task, sizeof task, "<task bytes='%020d' id='%020d' reply='%020d'>", 0, ++s_number, 0);
    return s_driverEntry((task + a_command + "</task>").c_str());
}

static std::string Do(const std::string& a_command)
{
    const std::string reply = Send(a_command);
    if (const std::string status = Element(reply, "status"); status != "success") {
        throw std::runtime_error(a_command + ": " + status);
    }
    return reply;
}

// An image comes as the bytes of its pixels; a header in front of them makes a file that every
// program opens. JPEG images are files already.
static void Save(const std::string& a_image, int a_page, const fs::path& a_folder)
{
    const auto number = [&](const char* a_name) -> uint32_t {
        return std::stoul(Element(a_image, a_name)); // "300_dpi" is 300
    };
    const uint32_t dpi = number("imageresolutionx");
    const uint32_t width = number("imagewidth"); // in 1/1200 inch
    const uint32_t height = number("imageheight");
    const std::string format = Element(a_image, "imageformat");
    const std::string compression = Element(a_image, "compressionmode");
    const bool isJpeg = compression == "jpeg";

    char name[32];
    snprintf(name, sizeof name, "page%04d.%s", a_page, isJpeg ? "jpg" : "tif");
    std::ofstream page(a_folder / name, std::ios::binary);
    if (!isJpeg) {
        page << TiffHeader({.width = width * dpi / 1200,
                            .height = height * dpi / 1200,
                            .dpi = dpi,
                            .bytes = number("imagesize"),
                            .samples = format == "rgb_24" ? 3U : 1U,
                            .bits = format == "bw" ? 1U : 8U,
                            .isGroup4 = compression == "group4"});
    }
    std::vector<char> piece(256 * 1024); // many small ones take twice the time
    std::ifstream pixels;
    pixels.rdbuf()->pubsetbuf(piece.data(), piece.size());
    pixels.open(Element(a_image, "imagefilename"), std::ios::binary);
    page << pixels.rdbuf();
    if (!page.flush()) {
        throw std::runtime_error("can't write " + (a_folder / name).string());
    }
    printf("%s  %-5s  %.1f x %.1f inches, %u dpi, %s\n", name,
           Element(a_image, "cameratype").c_str(), width / 1200.0, height / 1200.0, dpi,
           format.c_str());
}

// ---- The scan

// Pages of earlier batches stay: new ones come behind them.
static int LastPage(const fs::path& a_folder)
{
    int last = 0;
    for (const fs::directory_entry& file : fs::directory_iterator(a_folder)) {
        int page = 0;
        sscanf(file.path().filename().c_str(), "page%d.", &page);
        last = std::max(last, page);
    }
    return last;
}

// Fetches pages until there are no more, and adds their number. Gives the status that told so, or
// "cancel" when the caller no longer wants any.
static std::string FetchPages(
    const fs::path& a_folder, int* a_pages,
    const std::function<bool()>& a_isUnwanted = [] { return false; })
{
    const int before = LastPage(a_folder);
    for (int pages = 0; !a_isUnwanted();) {
        const std::string reply = Send("<getoutput></getoutput>");
        const std::string status = Element(reply, "status");
        if (status == "success") {
            Save(reply, before + ++pages, a_folder);
            ++*a_pages;
            // The scanner has room for a few images only.
            Do("<imageend><imagefilename><![CDATA[" + Element(reply, "imagefilename") +
               "]]></imagefilename></imageend>");
        } else if (status == "noimageready") {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        } else if (status != "endofsheet") {
            return status;
        }
    }
    return "cancel";
}

// A setting counts for all cameras: "imageresolutionx=300_dpi". Only the list of the images that
// are wanted has several values: "windowenabledlist=frontbitonal_00,rearbitonal_00".
static void Set(const std::string& a_setting)
{
    std::stringstream setting(a_setting);
    std::string id;
    std::getline(setting, id, '=');
    std::string command = "<set><id>" + id + "</id>";
    std::string value;
    if (id == "windowenabledlist") {
        command += "<list>";
        while (std::getline(setting, value, ',')) {
            command += "<value>" + value + "</value>";
        }
        command += "</list>";
    } else {
        std::getline(setting, value);
        command += "<valuecurrent>" + value + "</valuecurrent>";
    }
    Do(command + "</set>");
}

static int ScanBatch(const fs::path& a_folder)
{
    int pages = 0;
    Do("<scanbegin></scanbegin>");
    const std::string status = FetchPages(a_folder, &pages);
    if (status != "endofoutput") {
        throw std::runtime_error("the scan ended: " + status);
    }
    Do("<scanend></scanend>");
    return pages;
}

// ---- The same with a window

static bool IsWindowWanted()
{
    const char* const wish = getenv("WINDOW");
    const char* const display = getenv("DISPLAY");
    return wish != nullptr && std::string(wish) == "yes" && display != nullptr && *display != '\0';
}

// What people do there. The driver tells each event only once, so it is remembered here.
struct Window {
    bool isClosed = false; // they are done, be it in the middle of a scan
    bool hasPages = false; // they have begun one

    bool LooksClosed()
    {
        const std::string events = Send("<get><id>eventlist</id></get>");
        isClosed = isClosed || events.find("<event>uibutton</event>") != events.npos;
        hasPages = hasPages || events.find("<event>imageavailable</event>") != events.npos;
        return isClosed;
    }
};

// The driver tells people what has gone wrong with a sheet, and they have seen to it.
static bool IsMended(const std::string& a_status)
{
    return a_status == "paperjam" || a_status == "multifeed";
}

static int ScanFromWindow(const fs::path& a_folder)
{
    int pages = 0;
    Set("uiprogress=true"); // people see what goes on, and what goes wrong
    Do("<uibegin><modal>false</modal><uimode>scan</uimode></uibegin>");
    Window window;
    const auto isClosed = [&] { return window.LooksClosed(); };
    while (!isClosed()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (!std::exchange(window.hasPages, false)) {
            continue;
        }
        std::string status = FetchPages(a_folder, &pages, isClosed);
        if (status == "invalidstate") {
            continue; // that scan is over
        }
        while (IsMended(status) && !isClosed()) {
            Do("<scanend></scanend>");
            status = Element(Send("<scanbegin></scanbegin>"), "status"); // people may cancel it
            status = status == "success" ? FetchPages(a_folder, &pages, isClosed) : status;
        }
        Do("<scanend></scanend>"); // also stops the scanner
        window.hasPages = false;   // all that was told was of this scan
        printf("%d pages so far: %s\n", pages, status.c_str());
    }
    Do("<uiend></uiend>");
    return pages;
}

static void Scan(const fs::path& a_folder, const std::string& a_sheets,
                 const std::vector<std::string>& a_settings)
{
    const auto start = std::chrono::steady_clock::now();
    const bool isWindowWanted = IsWindowWanted();
    // The simulated scanner is told how much paper it has, and that somebody fills it again for the
    // next scan from the window; any other ignores that.
    const std::string sheets = "<simflag><id>sheets</id><value>" + a_sheets + "</value></simflag>";
    const std::string again =
        "<simflag><id>on</id><value>scanend sheets " + a_sheets + "</value></simflag>";
    Do("<interfaceopen><callername>scan</callername><simulate>" + sheets +
       (isWindowWanted ? again : "") + "</simulate></interfaceopen>");
    Do("<sessionbegin><language>auto</language>" +
       std::string(isWindowWanted ? "<ui>pellogui</ui>" : "") + "</sessionbegin>");
    Set("windowenabledlist=frontcolor_00,rearcolor_00");
    for (const std::string& setting : a_settings) {
        Set(setting);
    }
    const int pages = isWindowWanted ? ScanFromWindow(a_folder) : ScanBatch(a_folder);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    printf("%d pages in %s, %.0f a minute\n", pages, a_folder.c_str(),
           pages * 60 / seconds.count());
}

int main(int a_argc, char** a_argv)
{
    if (a_argc < 4) {
        fprintf(stderr, "usage: scan LIBRARY FOLDER SHEETS [SETTING=VALUE]...\n");
        return 2;
    }
    void* const library = dlopen(a_argv[1], RTLD_NOW);
    void* const entry = library == nullptr ? nullptr : dlsym(library, "DriverEntry");
    if (entry == nullptr) {
        fprintf(stderr, "scan: %s\n", dlerror());
        return 1;
    }
    s_driverEntry = reinterpret_cast<decltype(s_driverEntry)>(entry);
    setlocale(LC_MESSAGES, ""); // its language is that of the window
    int result = 0;
    try {
        fs::create_directories(a_argv[2]);
        Scan(a_argv[2], a_argv[3], {a_argv + 4, a_argv + a_argc});
    } catch (const std::exception& fault) {
        // The library lies in ROOT/opt/morva/MODEL/lib, what it writes below ROOT/var.
        const fs::path folder = fs::absolute(a_argv[1]).parent_path().parent_path();
        const std::string model = folder.filename();
        const fs::path root = folder.parent_path().parent_path().parent_path();
        fprintf(stderr, "scan: %s\nThe reason stands in %s\n", fault.what(),
                (root / "var/morva" / model / "isis/log/driver" / ("driver_" + model + ".log"))
                    .c_str());
        result = 1;
    }
    Send("<interfaceclose></interfaceclose>"); // ends whatever is still open
    return result;
}
