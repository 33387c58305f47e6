/*
 * Creates the JSON metadata for one scanned image from the scanner's XML image report and the
 * image and sheet counters. DrvCreateTwainDirectMetadata opens the outer objects and calls one
 * helper each for the address, the barcodes and the image; they append to the same writer, so the
 * order of the calls is the order in the text. The helpers convert the lengths and words of the
 * report to those of TWAIN Direct. The complete report is also included as a vendor-specific
 * member.
 */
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

// The conversions multiply by one of these numbers or the resolution before they divide. The type
// is long long so that an int from the report can't overflow in the product.
static constexpr long long s_unitsPerInch = 1200; // image reports contain lengths in 1/1200 inch
static constexpr long long s_micrometresPerInch = 25400;

// Returns 0 if the element is empty, doesn't begin with a number or has a number too large for an
// int, because from_chars then leaves the variable unchanged. Text after the digits is ignored.
static long long ReadNumberElement(std::string_view a_xml, std::string_view a_element)
{
    const std::string text = OsXmlReadElement(a_xml, a_element);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Returns the content of a barcode in base64. The device library has written the content to the
// file that a_barcodeXml names.
static std::string ReadBarcodeAsBase64(std::string_view a_barcodeXml)
{
    const std::string file = OsXmlReadElement(a_barcodeXml, "filename");
    const long long size = ReadNumberElement(a_barcodeXml, "datasize");
    char* text = nullptr;
    uint32_t length = 0;
    // A size of 0 or less ends the function before the file is read. In both cases the result is
    // empty, and the caller still writes the barcode with its type and position.
    if (size <= 0 || COsFile::ReadFile(file.c_str(), &text, false, 0, &length) != OS_STS_SUCCESS) {
        return {};
    }
    // Takes the smaller of the reported size and the length read, so the copy never goes past the
    // buffer. The string has its own copy, so the buffer can be released before the encoding.
    std::string data(text, std::min<size_t>(length, static_cast<size_t>(size)));
    OsMemFree(text);
    return OsEncodeBase64(data);
}

static void AddAddressMember(OsJsonWriter& a_json, const DevScanOutput& a_image,
                             bool a_isFromFlatbed)
{
    // If an image isn't divided into parts, it doesn't have this element.
    const std::string last = OsXmlReadElement(a_image.text, "imagechunklast");
    const bool isLast = last.empty() || last == "true";
    const bool isRear = OsXmlReadElement(a_image.text, "cameratype").starts_with("rear");
    a_json.WriteObject("address", [&] {
        a_json.WriteInteger("imageNumber", a_image.imageCount);
        // Parts are counted from 1. An image that isn't divided has no part number, which is read
        // as 0 and raised to 1.
        a_json.WriteInteger("imagePart",
                            std::max(ReadNumberElement(a_image.text, "imagechunknumber"), 1LL));
        a_json.WriteStringValue("moreParts",
                                isLast ? "lastPartInFile" : "lastPartInFileMorePartsPending");
        a_json.WriteInteger("sheetNumber", a_image.sheetCount);
        // The flatbed is checked first, so the camera type matters only for images from the
        // feeder.
        a_json.WriteStringValue("source", a_isFromFlatbed ? "flatbed"
                                          : isRear        ? "feederRear"
                                                          : "feederFront");
        a_json.WriteStringValue("streamName", "stream0");
        a_json.WriteStringValue("sourceName", "source0");
        a_json.WriteStringValue("pixelFormatName", "pixelFormat0");
    });
}

static void AddBarcodesMember(OsJsonWriter& a_json, std::string_view a_imageXml)
{
    // Without this check, an image without barcodes would get an empty array instead of no member.
    if (a_imageXml.find("<barcode>") == a_imageXml.npos) {
        return;
    }
    a_json.WriteArray("barcodes", [&] {
        for (OsXmlElementIterator barcodes(a_imageXml, "barcode"); barcodes.Next();) {
            const std::string_view barcode = barcodes.Content();
            a_json.WriteObject({}, [&] {
                a_json.WriteStringValue("base64Data", ReadBarcodeAsBase64(barcode));
                // These offsets are written as they are in the report, unlike the offsets of the
                // image, which are converted to pixels.
                a_json.WriteInteger("pixelOffsetX", ReadNumberElement(barcode, "imageoffsetx"));
                a_json.WriteInteger("pixelOffsetY", ReadNumberElement(barcode, "imageoffsety"));
                a_json.WriteStringValue("type", OsXmlReadElement(barcode, "barcodetype"));
            });
        }
    });
}

static void AddImageMember(OsJsonWriter& a_json, std::string_view a_imageXml)
{
    // Reads "300_dpi" as 300.
    const long long resolution = ReadNumberElement(a_imageXml, "imageresolutionx");
    // For example, 600 units are half an inch: 600 * 25400 / 1200 = 12700 micrometers. Dividing
    // last keeps the precision; the remainder is dropped.
    const auto micrometres = [&](const char* a_element) {
        return ReadNumberElement(a_imageXml, a_element) * s_micrometresPerInch / s_unitsPerInch;
    };
    // At 300 dpi, a height of 13200 units gives 13200 * 300 / 1200 = 3300 pixels. If the report
    // has no resolution, the result is 0.
    const auto pixels = [&](const char* a_element) {
        return ReadNumberElement(a_imageXml, a_element) * resolution / s_unitsPerInch;
    };
    const std::string format = OsXmlReadElement(a_imageXml, "imageformat");
    // Only the first letter is compared. Text that doesn't begin with a lowercase "f", including
    // empty text, is reported as "merged".
    const bool isApart = OsXmlReadElement(a_imageXml, "imagemerged").starts_with('f');
    a_json.WriteObject("image", [&] {
        a_json.WriteStringValue("compression", OsXmlReadElement(a_imageXml, "compressionmode"));
        a_json.WriteStringValue("imageMerged", isApart ? "notMerged" : "merged");
        a_json.WriteInteger("offsetX", micrometres("imageoffsetx"));
        a_json.WriteInteger("offsetY", micrometres("imageoffsety"));
        // The first letter decides here, too; a format that begins with neither "g" nor "r" is
        // reported as bitonal.
        a_json.WriteStringValue("pixelFormat", format.starts_with('g')   ? "gray8"
                                               : format.starts_with('r') ? "rgb24"
                                                                         : "bw1");
        a_json.WriteInteger("pixelHeight", pixels("imageheight"));
        a_json.WriteInteger("pixelOffsetX", pixels("imageoffsetx"));
        a_json.WriteInteger("pixelOffsetY", pixels("imageoffsety"));
        a_json.WriteInteger("pixelWidth", pixels("imagewidth"));
        a_json.WriteInteger("resolution", resolution);
        a_json.WriteInteger("size", ReadNumberElement(a_imageXml, "imagesize"));
    });
}

std::string DrvCreateTwainDirectMetadata(const DevScanOutput& a_image, bool a_isFromFlatbed,
                                         bool a_omitsWhitespace)
{
    const std::string vendor =
        COsCfg::GetText(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_TWAIN_DIRECT_VENDOR_ID);
    OsJsonWriter json(a_omitsWhitespace);
    json.WriteObject({}, [&] {
        json.WriteObject("metadata", [&] {
            json.WriteObject("status", [&] { json.WriteToken("success", "true"); });
            AddAddressMember(json, a_image, a_isFromFlatbed);
            AddBarcodesMember(json, a_image.text);
            AddImageMember(json, a_image.text);
            json.WriteArray("vendors", [&] {
                json.WriteObject({}, [&] {
                    // The braces are added here, so the configured ID must not contain them.
                    json.WriteStringValue("vendor", "{" + vendor + "}");
                    json.WriteStringValue("reportimage", a_image.text);
                });
            });
        });
    });
    return json.ReleaseText();
}
