#include "drv/twaindirect/drv_twaindirectmetadata.h"

#include <algorithm>
#include <charconv>

#include "db/model/db_cfgtags.h"
#include "dev/dev_cdev.h"
#include "os/base/text/os_base64.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_jsonwriter.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"

static constexpr long long s_unitsPerInch = 1200; // image reports contain lengths in 1/1200 inch
static constexpr long long s_micrometresPerInch = 25400;

static long long Number(std::string_view a_xml, std::string_view a_element)
{
    const std::string text = OsXmlElement(a_xml, a_element);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Returns the content of a barcode in base64. The device library has written the content to a file.
static std::string BarcodeData(std::string_view a_barcode)
{
    const std::string file = OsXmlElement(a_barcode, "filename");
    const long long size = Number(a_barcode, "datasize");
    char* text = nullptr;
    uint32_t length = 0;
    if (size <= 0 || COsFile::ReadFile(file.c_str(), &text, false, 0, &length) != OS_STS_SUCCESS) {
        return {};
    }
    std::string data(text, std::min<size_t>(length, static_cast<size_t>(size)));
    OsMemFree(text);
    return OsBase64(data);
}

static void AddAddress(OsJsonWriter& a_json, const DevOutput& a_image, bool a_isFromFlatbed)
{
    // If an image isn't divided into parts, it doesn't have this element.
    const std::string last = OsXmlElement(a_image.text, "imagechunklast");
    const bool isLast = last.empty() || last == "true";
    const bool isRear = OsXmlElement(a_image.text, "cameratype").starts_with("rear");
    a_json.Object("address", [&] {
        a_json.Number("imageNumber", a_image.imageCount);
        a_json.Number("imagePart", std::max(Number(a_image.text, "imagechunknumber"), 1LL));
        a_json.Text("moreParts", isLast ? "lastPartInFile" : "lastPartInFileMorePartsPending");
        a_json.Number("sheetNumber", a_image.sheetCount);
        a_json.Text("source", a_isFromFlatbed ? "flatbed" : isRear ? "feederRear" : "feederFront");
        a_json.Text("streamName", "stream0");
        a_json.Text("sourceName", "source0");
        a_json.Text("pixelFormatName", "pixelFormat0");
    });
}

static void AddBarcodes(OsJsonWriter& a_json, std::string_view a_image)
{
    if (a_image.find("<barcode>") == a_image.npos) {
        return;
    }
    a_json.Array("barcodes", [&] {
        for (OsXmlElements barcodes(a_image, "barcode"); barcodes.Next();) {
            const std::string_view barcode = barcodes.Content();
            a_json.Object({}, [&] {
                a_json.Text("base64Data", BarcodeData(barcode));
                a_json.Number("pixelOffsetX", Number(barcode, "imageoffsetx"));
                a_json.Number("pixelOffsetY", Number(barcode, "imageoffsety"));
                a_json.Text("type", OsXmlElement(barcode, "barcodetype"));
            });
        }
    });
}

static void AddImage(OsJsonWriter& a_json, std::string_view a_image)
{
    const long long resolution = Number(a_image, "imageresolutionx"); // reads "300_dpi" as 300
    const auto micrometres = [&](const char* a_element) {
        return Number(a_image, a_element) * s_micrometresPerInch / s_unitsPerInch;
    };
    const auto pixels = [&](const char* a_element) {
        return Number(a_image, a_element) * resolution / s_unitsPerInch;
    };
    const std::string format = OsXmlElement(a_image, "imageformat");
    const bool isApart = OsXmlElement(a_image, "imagemerged").starts_with('f');
    a_json.Object("image", [&] {
        a_json.Text("compression", OsXmlElement(a_image, "compressionmode"));
        a_json.Text("imageMerged", isApart ? "notMerged" : "merged");
        a_json.Number("offsetX", micrometres("imageoffsetx"));
        a_json.Number("offsetY", micrometres("imageoffsety"));
        a_json.Text("pixelFormat", format.starts_with('g')   ? "gray8"
                                   : format.starts_with('r') ? "rgb24"
                                                             : "bw1");
        a_json.Number("pixelHeight", pixels("imageheight"));
        a_json.Number("pixelOffsetX", pixels("imageoffsetx"));
        a_json.Number("pixelOffsetY", pixels("imageoffsety"));
        a_json.Number("pixelWidth", pixels("imagewidth"));
        a_json.Number("resolution", resolution);
        a_json.Number("size", Number(a_image, "imagesize"));
    });
}

std::string DrvTwainDirectMetadata(const DevOutput& a_image, bool a_isFromFlatbed, bool a_isPacked)
{
    const std::string vendor =
        COsCfg::GetText(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_TWAIN_DIRECT_VENDOR_ID);
    OsJsonWriter json(a_isPacked);
    json.Object({}, [&] {
        json.Object("metadata", [&] {
            json.Object("status", [&] { json.Token("success", "true"); });
            AddAddress(json, a_image, a_isFromFlatbed);
            AddBarcodes(json, a_image.text);
            AddImage(json, a_image.text);
            json.Array("vendors", [&] {
                json.Object({}, [&] {
                    json.Text("vendor", "{" + vendor + "}");
                    json.Text("reportimage", a_image.text);
                });
            });
        });
    });
    return json.Take();
}
