/*
 * Turns the scanner's images into files of the component, and queues a report for each result in
 * Component::outputs. ProcessImage merges two sides, splits an image into parts, or hands it on
 * unchanged; only uncompressed images can be merged or split. A front image waits in
 * Component::front between two calls, so images must arrive in their scan order. Results pass
 * through AddResult once their file exists, which adapts the scanner's report to that file.
 */
#include "simulator/mirel/images.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <unistd.h>
#include <utility>

#include "simulator/script.h"
#include "simulator/xml.h"

// Returns a copy of a_report in which the element a_name, if it exists, has the value a_value.
static std::string SetElementContent(std::string_view a_report, std::string_view a_name,
                                     std::string_view a_value)
{
    // The position of the found view within a_report is also its position in the copy. A null
    // pointer means that the element is missing, and the report stays as it is.
    const std::string_view before = FindElementContent(a_report, a_name);
    std::string report(a_report);
    if (before.data() != nullptr) {
        report.replace(static_cast<size_t>(before.data() - a_report.data()), before.size(),
                       a_value);
    }
    return report;
}

// A missing element counts as 0, because atoi returns 0 for an empty string.
static int GetNumberElement(std::string_view a_report, std::string_view a_name)
{
    // Reads "200_dpi" as 200.
    return atoi(std::string(FindElementContent(a_report, a_name)).c_str());
}

// Returns the path of a new file for an image. The image can't stay in the scanner's file, because
// the driver deletes this file when the component has processed it.
static std::string CreateResultPath(Component* a_component, std::string_view a_sourcePath)
{
    // DeleteImages doesn't reset the counter, so a path isn't used twice while the folder is open.
    const std::string file = a_component->folder + "/" + std::to_string(++a_component->images) +
                             std::filesystem::path(a_sourcePath).extension().string();
    // Registered before the file exists, so that DeleteImages also removes a file that was only
    // partly written.
    a_component->files.insert(file);
    return file;
}

static void AddResult(Component* a_component, std::string_view a_imageReport,
                      const std::string& a_path)
{
    std::string report = SetElementContent(a_imageReport, "imagefilename", a_path);
    // Counts results and not scanned images. If images are split into 2 parts, a blankCount of 3
    // covers one image and the first part of the next.
    if (a_component->blankCount > 0) {
        --a_component->blankCount;
        report = SetElementContent(report, "blankimagecontent", "0");
    }
    a_component->outputs.push_back(CreateElement("reportimage", report));
}

static bool AddUnchangedImage(Component* a_component, const ReceivedImage& a_image)
{
    // The scanner's file isn't added to Component::files, so DeleteImages doesn't touch it.
    if (a_component->isPassing) {
        AddResult(a_component, a_image.report, a_image.file);
        return true;
    }
    const std::string file = CreateResultPath(a_component, a_image.file);
    // A hard link keeps the data when the driver deletes the scanner's name for it. It fails if
    // the two folders are on different file systems.
    if (link(a_image.file.c_str(), file.c_str()) != 0) {
        return false;
    }
    AddResult(a_component, a_image.report, file);
    return true;
}

// Adds an image that consists of a_rows to a_component->outputs. a_top is its position in the
// scanner's image. a_top and a_height are in 1/1200 inch. Returns false if the disk is full.
static bool AddImageFromRows(Component* a_component, const ReceivedImage& a_image,
                             std::string_view a_rows, int a_top, int a_height)
{
    const std::string file = CreateResultPath(a_component, a_image.file);
    std::ofstream stream(file, std::ios::binary);
    // Without the flush, a write error could stay hidden in the stream's buffer until after the
    // report is queued.
    if (!(stream << a_rows).flush()) {
        return false;
    }
    std::string report = SetElementContent(a_image.report, "imageheight", std::to_string(a_height));
    // Adds to the scanner's own offset, so that a part keeps its true position on the sheet.
    report =
        SetElementContent(report, "imageoffsety",
                          std::to_string(GetNumberElement(a_image.report, "imageoffsety") + a_top));
    AddResult(a_component, SetElementContent(report, "imagesize", std::to_string(a_rows.size())),
              file);
    return true;
}

static bool AddSplitImage(Component* a_component, const ReceivedImage& a_image)
{
    std::string bytes;
    const int dpi = GetNumberElement(a_image.report, "imageresolutionx");
    const int height = GetNumberElement(a_image.report, "imageheight");
    // The height is in 1/1200 inch: 13200 at 200 dpi gives 2200 rows. The product is calculated in
    // 64 bits because it may exceed an int.
    const int rows = static_cast<int>(int64_t{height} * dpi / 1200);
    // A resolution of 0 also gives 0 rows, so this check protects both divisions below.
    if (!ReadFile(a_image.file, &bytes) || rows == 0) {
        return false;
    }
    const int part = rows / a_component->partCount;
    // The bytes per row come from the file size, so the file must contain nothing but rows.
    const size_t size = static_cast<size_t>(part) * (bytes.size() / static_cast<size_t>(rows));
    for (int i = 0; i < a_component->partCount; ++i) {
        // With 2200 rows at 200 dpi and 2 parts, each part has 1100 rows and a height of 6600, and
        // the second part starts at 6600.
        if (!AddImageFromRows(a_component, a_image,
                              std::string_view(bytes).substr(static_cast<size_t>(i) * size, size),
                              i * part * 1200 / dpi, part * 1200 / dpi)) {
            return false;
        }
    }
    return true;
}

// Adds an image to a_component->outputs that shows the front image above the rear image.
static bool AddMergedImage(Component* a_component, const ReceivedImage& a_rear)
{
    const ReceivedImage front = std::exchange(a_component->front, {});
    std::string rows;
    std::string below;
    const bool isRead = ReadFile(front.file, &rows) && ReadFile(a_rear.file, &below);
    // The front image is used up even if reading failed, so its file goes in either case.
    unlink(front.file.c_str());
    a_component->files.erase(front.file);
    // The result takes over the front image's report. Appending the bytes only gives a proper
    // image if both sides have rows of the same length.
    return isRead && AddImageFromRows(a_component, front, rows + below, 0,
                                      GetNumberElement(front.report, "imageheight") +
                                          GetNumberElement(a_rear.report, "imageheight"));
}

bool ProcessImage(Component* a_component, std::string_view a_report)
{
    const ReceivedImage image = {std::string(a_report),
                                 std::string(FindElementContent(a_report, "imagefilename"))};
    const bool hasRows = FindElementContent(a_report, "compressionmode") == "none";
    if (a_component->isMerging && hasRows && FindElementContent(a_report, "cameraid") == "rear" &&
        !a_component->front.file.empty()) {
        return AddMergedImage(a_component, image);
    }
    // Nothing is queued yet. The image gets its own link, because the scanner's file may be gone
    // when the rear image arrives.
    if (a_component->isMerging && hasRows) {
        a_component->front = {image.report, CreateResultPath(a_component, image.file)};
        return link(image.file.c_str(), a_component->front.file.c_str()) == 0;
    }
    return a_component->partCount > 1 && hasRows ? AddSplitImage(a_component, image)
                                                 : AddUnchangedImage(a_component, image);
}
