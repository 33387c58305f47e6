#include "simulator/studio.h"

#include <fstream>

#include "simulator/xml.h"

const Picture& Studio::PictureOf(const Shot& a_shot)
{
    const Sheet& sheet = a_shot.sheet;
    const std::string& side = a_shot.window.camera;
    const Page page = {sheet.width,
                       sheet.height,
                       m_model,
                       side,
                       sheet.Said("patchtype"),
                       sheet.barcode,
                       sheet.blankSides.contains(side)};
    std::unique_ptr<Picture>& picture = m_pictures[a_shot.window.id];
    if (picture == nullptr || !picture->Shows(a_shot.window, page)) {
        picture = std::make_unique<Picture>(a_shot.window, page);
    }
    return *picture;
}

// Returns the report elements about the content of the sheet. In a report, they must be after the
// elements about the image itself, because the driver reads the first element with a name.
static std::string Findings(const Sheet& a_sheet, const Window& a_window, const std::string& a_file)
{
    std::string report;
    for (const auto& [element, value] : a_sheet.elements) {
        report += Tag(element, value);
    }
    if (!a_sheet.barcode.empty() && !a_sheet.blankSides.contains(a_window.camera)) {
        const std::string file = a_file + ".barcode";
        std::ofstream(file) << a_sheet.barcode;
        const auto pixels = [&](int place, int start) {
            return (place - start) * a_window.dpi / UnitsPerInch;
        };
        report +=
            Tag("barcode",
                Tag("barcodetype", a_sheet.barcodeType) + Tag("datasize", a_sheet.barcode.size()) +
                    TagText("filename", file) +
                    Tag("imageoffsetx", pixels(a_window.sheet + Page::BarcodeLeft, a_window.left)) +
                    Tag("imageoffsety", pixels(Page::BarcodeTop, a_window.top)));
    }
    return report;
}

Output Studio::Make(const Shot& a_shot)
{
    const std::string id = m_folder.substr(m_folder.size() - 6) + std::to_string(++m_images);
    const Picture& picture = PictureOf(a_shot);
    const Window& window = picture.Seen();
    const std::string file = m_folder + "/" + id + "." + window.compression;
    const size_t size = picture.Write(file, a_shot.number);
    if (size == 0) {
        return {"fail", {}, file}; // the disk is full
    }
    const std::string report =
        TagText("imagefilename", file) + Tag("cameratype", window.camera) +
        Tag("cameraid", window.camera) + Tag("windowid", window.id) + Tag("imageid", id) +
        Tag("imageformat", window.format) + Tag("compressionmode", window.compression) +
        Tag("imageresolutionx", std::to_string(window.dpi) + "_dpi") + Tag("imagesize", size) +
        Tag("imagewidth", window.width) + Tag("imageheight", window.height) +
        Tag("imageoffsetx", window.left) + Tag("imageoffsety", window.top) +
        Tag("endofsheet", "false") + Tag("blankimagecontent", picture.InkPercent()) +
        Findings(a_shot.sheet, window, file);
    const bool isQuestion = a_shot.sheet.elements.contains("useraction");
    return {isQuestion ? "useraction" : "success", Tag("reportimage", report), file};
}
