// An example of a front end, which scans a batch into a folder:
//     scan LIBRARY FOLDER SHEETS [SETTING=VALUE]...
// docs/settings.md lists the settings. With WINDOW=yes in the environment, the user chooses them in
// a window, and can start any number of scans from there.

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <clocale>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "tools/tiffheader.h"

namespace fs = std::filesystem;

static const char* (*s_driverEntry)(const char* a_task);

// Returns the content of the first element with the name a_name, without its CDATA wrapper. Returns
// an empty string if there is no such element.
static std::string ReadElement(const std::string& a_xml, const std::string& a_name)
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

// Sends a command to the driver and returns a copy of the reply. The driver's string is only valid
// until the next task.
static std::string Send(const std::string& a_command)
{
    static int s_number = 0;
    char task[100];
    snprintf(task, sizeof task, "<task bytes='%020d' id='%020d' reply='%020d'>", 0, ++s_number, 0);
    return s_driverEntry((task + a_command + "</task>").c_str());
}

// Like Send, but throws an exception if the status of the reply isn't "success".
static std::string SendOrThrow(const std::string& a_command)
{
    const std::string reply = Send(a_command);
    if (const std::string status = ReadElement(reply, "status"); status != "success") {
        throw std::runtime_error(a_command.substr(0, a_command.find('>') + 1) + ": " + status);
    }
    return reply;
}

// Creates the folder if it is missing. Returns a path that always leads to this folder, even if
// another user replaces the folder by a link while the program runs.
static fs::path OpenFolder(const fs::path& a_folder)
{
    fs::create_directories(a_folder);
    const int folder = open(a_folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) {
        throw std::runtime_error(a_folder.string() + ": " + strerror(errno));
    }
    return "/proc/self/fd/" + std::to_string(folder);
}

// Returns the path of the next page, such as "pages/page0007.tif", and an open file for its
// content, or null on failure. The file has the ending ".part". This reserves the name, because
// other programs may scan into the same folder. *a_lastNumber is the number of the last page, and
// is increased.
static std::pair<fs::path, FILE*> ReservePage(const fs::path& a_folder, const char* a_extension,
                                              int* a_lastNumber)
{
    for (;;) {
        char name[32];
        snprintf(name, sizeof name, "page%04d.%s", ++*a_lastNumber, a_extension);
        const fs::path page = a_folder / name;
        FILE* const part = fopen((page.string() + ".part").c_str(), "wx"); // "x": only if it is new
        if (part != nullptr) {
            if (!fs::exists(page)) {
                return {page, part};
            }
            fclose(part);
            fs::remove(page.string() + ".part");
        } else if (errno != EEXIST) {
            return {page, nullptr}; // Save reports the error
        }
    }
}

// Saves an image in the folder and returns its path. JPEG images are complete files. For other
// images, the driver delivers only the pixel data, which needs a TIFF header.
//
// The file gets its final name only when it is complete, so that an incomplete file isn't mistaken
// for a page.
static fs::path Save(const std::string& a_imageReport, const fs::path& a_folder, int* a_lastNumber)
{
    const auto number = [&](const char* a_name) -> uint32_t {
        return std::stoul(ReadElement(a_imageReport, a_name)); // converts "300_dpi" to 300
    };
    const uint32_t dpi = number("imageresolutionx");
    const uint32_t width = number("imagewidth"); // in 1/1200 inch
    const uint32_t height = number("imageheight");
    const std::string format = ReadElement(a_imageReport, "imageformat");
    const std::string compression = ReadElement(a_imageReport, "compressionmode");
    const bool isJpeg = compression == "jpeg";

    std::string header;
    if (!isJpeg) {
        header = CreateTiffHeader({.width = width * dpi / 1200,
                                   .height = height * dpi / 1200,
                                   .dpi = dpi,
                                   .bytes = number("imagesize"),
                                   .samplesPerPixel = format == "rgb_24" ? 3U : 1U,
                                   .bits = format == "bw" ? 1U : 8U,
                                   .isGroup4 = compression == "group4"});
    }
    const auto [path, page] = ReservePage(a_folder, isJpeg ? "jpg" : "tif", a_lastNumber);
    const fs::path part = path.string() + ".part";
    // Write to the open file, because another user could replace the file at this path by a link.
    const auto write = [file = page](std::string_view a_bytes) {
        return fwrite(a_bytes.data(), 1, a_bytes.size(), file) == a_bytes.size();
    };
    std::ifstream pixels(ReadElement(a_imageReport, "imagefilename"), std::ios::binary);
    std::vector<char> piece(256 * 1024); // with smaller pieces, reading takes twice as long
    bool isWhole = page != nullptr && pixels.peek() != EOF && write(header);
    while (isWhole && pixels) {
        pixels.read(piece.data(), piece.size());
        isWhole = !pixels.bad() && write({piece.data(), static_cast<size_t>(pixels.gcount())});
    }
    // Many file servers report a full disk only when the file is closed.
    if (page == nullptr || fclose(page) != 0 || !isWhole) {
        const std::string reason = strerror(errno);
        fs::remove(part);
        throw std::runtime_error("can't write " +
                                 (fs::read_symlink(a_folder) / path.filename()).string() + ": " +
                                 reason);
    }
    fs::rename(part, path);
    printf("%s  %-5s  %.1f x %.1f inches, %u dpi, %s\n", path.filename().c_str(),
           ReadElement(a_imageReport, "cameratype").c_str(), width / 1200.0, height / 1200.0, dpi,
           format.c_str());
    return path;
}

// ---- Pages

// Returns the highest page number in the folder, or 0 if there are no pages. New pages are numbered
// after the existing ones, which are kept.
static int FindLastPageNumber(const fs::path& a_folder)
{
    int last = 0;
    for (const fs::directory_entry& file : fs::directory_iterator(a_folder)) {
        int page = 0;
        sscanf(file.path().filename().c_str(), "page%d.", &page);
        last = std::max(last, page);
    }
    return last;
}

// Saves pages until the scan ends, and adds their number to a_pageCount. Returns the status that
// ended the scan, or "cancel" as soon as a_isCancelled returns true.
//
// If the scan stops within a sheet, for example because of a jam, the user must scan this sheet
// again. So the names of its pages that are already saved get the ending ".incomplete".
static std::string SavePagesAndGetStatus(
    const fs::path& a_folder, int* a_pageCount,
    const std::function<bool()>& a_isCancelled = [] { return false; })
{
    int lastNumber = FindLastPageNumber(a_folder);
    std::vector<fs::path> sheet; // the pages of the sheet that is being scanned
    while (!a_isCancelled()) {
        const std::string reply = Send("<getoutput></getoutput>");
        const std::string status = ReadElement(reply, "status");
        if (status == "success") {
            sheet.push_back(Save(reply, a_folder, &lastNumber));
            ++*a_pageCount;
            // Release the image, because the scanner can store only a few.
            Send("<imageend><imagefilename><![CDATA[" + ReadElement(reply, "imagefilename") +
                 "]]></imagefilename></imageend>");
        } else if (status == "noimageready") {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        } else if (status == "endofsheet") {
            sheet.clear();
        } else {
            if (status != "endofoutput") {
                for (const fs::path& page : sheet) {
                    fs::rename(page, page.string() + ".incomplete");
                    printf("%s: its sheet must be scanned again\n", page.filename().c_str());
                }
                *a_pageCount -= static_cast<int>(sheet.size());
            }
            return status;
        }
    }
    return "cancel";
}

// ---- Settings

// An error that the user can correct, such as a wrong setting. The program doesn't mention the
// driver's log in this case.
struct UserError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Returns the reason why the driver refused a setting, with the allowed values if the reply has
// them.
static std::string GetRefusalReason(const std::string& a_settingId, const std::string& a_reply)
{
    const std::string status = ReadElement(a_reply, "status");
    if (const std::string reason = ReadElement(a_reply, "reason"); !reason.empty()) {
        return reason;
    }
    std::string values;
    if (const std::string range = ReadElement(a_reply, "range"); !range.empty()) {
        values = " " + ReadElement(range, "rangemin") + " to " + ReadElement(range, "rangemax");
    }
    std::stringstream list(ReadElement(a_reply, "enum"));
    for (std::string line; std::getline(list, line);) {
        const std::string value = ReadElement(line, "value");
        values += value.empty() ? "" : " " + value;
    }
    if (status == "badvalue" && !values.empty()) {
        return "it can be" + values;
    }
    if (status == "fail" &&
        Send("<get><id>idlist</id></get>").find("<id>" + a_settingId + "</id>") ==
            std::string::npos) {
        return "the scanner has no such setting. docs/settings.md lists them";
    }
    return status + ". docs/settings.md tells what it can be, and what it needs";
}

// Changes a setting. a_assignment has the form "imageresolutionx=300_dpi". Only the list of
// requested images can have several values: "windowenabledlist=frontbitonal_00,rearbitonal_00".
//
// The XML command <set> that this function sends doesn't name the images to which the new value
// applies. Naming them is only necessary if they have different types, or if the two sides have
// different settings (docs/front-end.md).
static void Set(const std::string& a_assignment)
{
    std::stringstream setting(a_assignment);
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
    const std::string reply = Send(command + "</set>");
    if (ReadElement(reply, "status") != "success") {
        throw UserError(a_assignment + ": " + GetRefusalReason(id, reply));
    }
}

// ---- The scan

// Returns true if the scan has stopped because of a jam, a multifeed or an open cover. The user
// must then put the sheet back into the feeder before the next scan.
static bool IsStoppedBySheet(const std::string& a_status)
{
    return a_status == "paperjam" || a_status == "multifeed" || a_status == "coveropen";
}

// The driver then reports the end of each sheet, which SavePagesAndGetStatus needs.
static constexpr const char* s_scanBegin =
    "<scanbegin><useendofsheet>true</useendofsheet></scanbegin>";

static int ScanPages(const fs::path& a_folder)
{
    int pages = 0;
    SendOrThrow(s_scanBegin);
    std::string status = SavePagesAndGetStatus(a_folder, &pages);
    for (std::string line; IsStoppedBySheet(status);) {
        printf("%s: put the sheet back, and press Enter\n", status.c_str());
        if (!std::getline(std::cin, line)) {
            break; // the input has ended, so there is no user
        }
        SendOrThrow("<scanend></scanend>");
        SendOrThrow(s_scanBegin);
        status = SavePagesAndGetStatus(a_folder, &pages);
    }
    if (status != "endofoutput") {
        throw std::runtime_error("the scan ended: " + status);
    }
    SendOrThrow("<scanend></scanend>");
    return pages;
}

// ---- Scans from the settings window

static bool IsWindowRequested()
{
    const char* const wish = getenv("WINDOW");
    const char* const display = getenv("DISPLAY");
    const bool isWanted = wish != nullptr && std::string(wish) == "yes";
    if (isWanted && (display == nullptr || *display == '\0')) {
        throw UserError("WINDOW=yes: there is no display");
    }
    return isWanted;
}

// What the user has done in the settings window. The driver reports each event only once, so the
// events are stored here.
struct WindowEvents {
    bool isClosed = false;     // the user has finished, maybe during a scan
    bool mayHavePages = false; // the user may have started a scan, so there may be pages

    bool UpdateAndCheckClosed()
    {
        const std::string events = Send("<get><id>eventlist</id></get>");
        isClosed = isClosed || events.find("<event>uibutton</event>") != events.npos;
        // While the scanner is offline, the driver doesn't report images. After it is online again,
        // there may be pages that no event has announced.
        mayHavePages = mayHavePages ||
                       events.find("<event>imageavailable</event>") != events.npos ||
                       events.find("<event>deviceonline</event>") != events.npos;
        return isClosed;
    }
};

static int ScanPagesFromWindow(const fs::path& a_folder)
{
    int pages = 0;
    Set("uiprogress=true"); // the window shows the progress and errors
    SendOrThrow("<uibegin><modal>false</modal><uimode>scan</uimode></uibegin>");
    WindowEvents window;
    const auto isClosed = [&] { return window.UpdateAndCheckClosed(); };
    while (!isClosed()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (!std::exchange(window.mayHavePages, false)) {
            continue;
        }
        std::string status = SavePagesAndGetStatus(a_folder, &pages, isClosed);
        if (status == "invalidstate") {
            continue; // the event belonged to a scan that has ended
        }
        while (IsStoppedBySheet(status) && !isClosed()) { // the window tells the user what to do
            Send("<scanend></scanend>");
            // This fails if the user has cancelled the scan in the settings window.
            status = ReadElement(Send(s_scanBegin), "status");
            status =
                status == "success" ? SavePagesAndGetStatus(a_folder, &pages, isClosed) : status;
        }
        Send("<scanend></scanend>"); // also stops the scanner, if it is still connected
        window.mayHavePages = false; // all events so far belonged to this scan
        printf("%d pages so far: %s\n", pages, status.c_str());
    }
    SendOrThrow("<uiend></uiend>");
    return pages;
}

// Returns the element that makes the simulator execute a_line. simulator/README.md lists the lines.
static std::string CreateSimulatorFlag(const std::string& a_line)
{
    const size_t blank = a_line.find(' ');
    return "<simflag><id>" + a_line.substr(0, blank) + "</id><value>" + a_line.substr(blank + 1) +
           "</value></simflag>";
}

static void Scan(const fs::path& a_folder, const std::string& a_sheets,
                 const std::vector<std::string>& a_settings)
{
    const auto start = std::chrono::steady_clock::now();
    const fs::path folder = OpenFolder(a_folder);
    const bool isWindowWanted = IsWindowRequested();
    // These XML elements put sheets into the simulator's feeder. If the user scans from the
    // settings window, the feeder is filled again after each scan. Real scanners ignore the
    // elements.
    std::string flags = CreateSimulatorFlag("sheets " + a_sheets);
    if (isWindowWanted) {
        flags += CreateSimulatorFlag("on scanend sheets " + a_sheets);
    }
    if (const char* const wish = getenv("SIMULATOR")) { // such as "sheet 2 jam"
        flags += CreateSimulatorFlag(wish);
    }
    SendOrThrow("<interfaceopen><callername>scan</callername><simulate>" + flags +
                "</simulate></interfaceopen>");
    SendOrThrow("<sessionbegin><language>auto</language>" +
                std::string(isWindowWanted ? "<ui>pellogui</ui>" : "") + "</sessionbegin>");
    try {
        Set("windowenabledlist=frontcolor_00,rearcolor_00");
    } catch (const UserError&) { // the scanner has no rear camera
        Set("windowenabledlist=frontcolor_00");
    }
    for (const std::string& setting : a_settings) {
        Set(setting);
    }
    const int pages = isWindowWanted ? ScanPagesFromWindow(folder) : ScanPages(folder);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    printf("%d pages in %s, %.0f a minute\n", pages, a_folder.c_str(),
           pages * 60 / seconds.count());
}

// Returns the path of the driver's log, which contains its errors. Returns an empty string if the
// driver hasn't written to the log since a_start.
static std::string FindNewLogPath(const fs::path& a_library, fs::file_time_type a_start)
{
    const char* const root = getenv("TAV_OVERRIDEINI");
    const std::string model = fs::absolute(a_library).parent_path().parent_path().filename();
    const fs::path log = fs::path(root == nullptr ? "/" : root) / "var/morva" / model /
                         "isis/log/driver" / ("driver_" + model + ".log");
    std::error_code isMissing;
    return fs::last_write_time(log, isMissing) < a_start || isMissing ? "" : log.string();
}

int main(int a_argc, char** a_argv)
{
    const auto isSetting = [](const std::string& a_text) {
        return a_text.find('=') != a_text.npos;
    };
    if (a_argc < 4 || a_argv[2][0] == '-' || atoi(a_argv[3]) < 1 ||
        !std::all_of(a_argv + 4, a_argv + a_argc, isSetting)) {
        fprintf(stderr, "usage: scan LIBRARY FOLDER SHEETS [SETTING=VALUE]...\n");
        return 2;
    }
    const auto start = fs::file_time_type::clock::now();
    void* const library = dlopen(a_argv[1], RTLD_NOW);
    void* const entry = library == nullptr ? nullptr : dlsym(library, "DriverEntry");
    if (entry == nullptr) {
        fprintf(stderr, "scan: %s\n", dlerror());
        return 1;
    }
    s_driverEntry = reinterpret_cast<decltype(s_driverEntry)>(entry);
    // Select the language of the environment. The settings window uses the language of this
    // program.
    setlocale(LC_MESSAGES, "");
    int result = 1;
    try {
        Scan(a_argv[2], a_argv[3], {a_argv + 4, a_argv + a_argc});
        result = 0;
    } catch (const UserError& refusal) {
        fprintf(stderr, "scan: %s\n", refusal.what());
    } catch (const std::exception& fault) {
        fprintf(stderr, "scan: %s\n", fault.what());
        if (const std::string log = FindNewLogPath(a_argv[1], start); !log.empty()) {
            fprintf(stderr, "The driver's log may tell more: %s\n", log.c_str());
        }
    }
    Send("<interfaceclose></interfaceclose>"); // also ends an open scan and session
    return result;
}
