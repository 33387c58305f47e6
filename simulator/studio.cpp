#include "simulator/studio.h"

#include <fstream>

#include "simulator/xml.h"

const Picture& ImageFactory::GetPicture(const ImageRequest& a_request)
{
    const Sheet& sheet = a_request.sheet;
    const std::string& side = a_request.window.camera;
    const Page page = {sheet.width,
                       sheet.height,
                       m_model,
                       side,
                       sheet.GetElement("patchtype"),
                       sheet.barcode,
                       sheet.blankSides.contains(side)};
    std::unique_ptr<Picture>& picture = m_pictures[a_request.window.id];
    if (picture == nullptr || !picture->IsCreatedFrom(a_request.window, page)) {
        picture = std::make_unique<Picture>(a_request.window, page);
    }
    return *picture;
}

// Returns the report elements about the content of the sheet. They must follow the elements about
// the image, because the driver reads only the first of several elements with the same name.
static std::string CreateSheetContentXml(const Sheet& a_sheet, const Window& a_window,
                                         const std::string& a_file)
{
    std::string report;
    for (const auto& [element, value] : a_sheet.elements) {
        report += CreateElement(element, value);
    }
    if (!a_sheet.barcode.empty() && !a_sheet.blankSides.contains(a_window.camera)) {
        const std::string file = a_file + ".barcode";
        std::ofstream(file) << a_sheet.barcode;
        const auto pixels = [&](int place, int start) {
            return (place - start) * a_window.dpi / UnitsPerInch;
        };
        report += CreateElement(
            "barcode", CreateElement("barcodetype", a_sheet.barcodeType) +
                           CreateElement("datasize", a_sheet.barcode.size()) +
                           CreateCdataElement("filename", file) +
                           CreateElement("imageoffsetx", pixels(a_window.sheet + Page::BarcodeLeft,
                                                                a_window.left)) +
                           CreateElement("imageoffsety", pixels(Page::BarcodeTop, a_window.top)));
    }
    return report;
}

Output ImageFactory::CreateImage(const ImageRequest& a_request)
{
    const std::string id = m_folder.substr(m_folder.size() - 6) + std::to_string(++m_images);
    const Picture& picture = GetPicture(a_request);
    const Window& window = picture.GetWindow();
    const std::string file = m_folder + "/" + id + "." + window.compression;
    const size_t size = picture.Write(file, a_request.number);
    if (size == 0) {
        return {"fail", {}, file}; // for example, the disk is full
    }
    const std::string report =
        CreateCdataElement("imagefilename", file) + CreateElement("cameratype", window.camera) +
        CreateElement("cameraid", window.camera) + CreateElement("windowid", window.id) +
        CreateElement("imageid", id) + CreateElement("imageformat", window.format) +
        CreateElement("compressionmode", window.compression) +
        CreateElement("imageresolutionx", std::to_string(window.dpi) + "_dpi") +
        CreateElement("imagesize", size) + CreateElement("imagewidth", window.width) +
        CreateElement("imageheight", window.height) + CreateElement("imageoffsetx", window.left) +
        CreateElement("imageoffsety", window.top) + CreateElement("endofsheet", "false") +
        CreateElement("blankimagecontent", picture.GetDarkPixelPercent()) +
        CreateSheetContentXml(a_request.sheet, window, file);
    const bool isQuestion = a_request.sheet.elements.contains("useraction");
    return {isQuestion ? "useraction" : "success", CreateElement("reportimage", report), file};
}
