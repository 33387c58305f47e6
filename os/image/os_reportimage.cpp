// Reads and writes <reportimage> elements.

#include "os/image/os_reportimage.h"

#include <algorithm>
#include <charconv>
#include <iterator>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

// Lengths in <reportimage> elements are in units of 1/1200 inch.
static constexpr uint64_t s_unitsPerInch = 1200;

// The keywords in <reportimage>, in the order of EOSIMAGECOMPRESSION and EOSIMAGEFORMAT.
static constexpr std::string_view s_compressions[] = {"", "none", "group4", "jpeg"};
static constexpr std::string_view s_formats[] = {"", "bw", "gray_8", "rgb_24"};

static EOSIMAGECOMPRESSION ParseCompression(std::string_view a_keyword)
{
    // Every keyword that begins with "jpeg" stands for JPEG.
    if (a_keyword.starts_with(s_compressions[OS_IMAGECOMPRESSION_JPEG])) {
        return OS_IMAGECOMPRESSION_JPEG;
    }
    const auto* const found = std::ranges::find(s_compressions, a_keyword);
    return found == std::end(s_compressions)
               ? OS_IMAGECOMPRESSION_UNKNOWN
               : static_cast<EOSIMAGECOMPRESSION>(found - s_compressions);
}

static EOSIMAGEFORMAT ParsePixelFormat(std::string_view a_keyword)
{
    const auto* const found = std::ranges::find(s_formats, a_keyword);
    return found == std::end(s_formats) ? OS_IMAGEFORMAT_UNKNOWN
                                        : static_cast<EOSIMAGEFORMAT>(found - s_formats);
}

uint32_t OsParseLeadingNumber(std::string_view a_text)
{
    a_text.remove_prefix(std::min(a_text.find_first_not_of(" \t\r\n"), a_text.size()));
    uint32_t number = 0;
    std::from_chars(a_text.data(), a_text.data() + a_text.size(), number);
    return number;
}

EOSSTS OsReportImage::Parse(const char* a_text)
{
    *this = {};
    std::string compressionWord, formatWord, widthText, heightText, bytesText, resolutionText;
    const struct {
        const char* name;
        std::string* value;
    } elements[] = {
        {"compressionmode", &compressionWord}, {"imagefilename", &file},
        {"imageformat", &formatWord},          {"imagewidth", &widthText},
        {"imageheight", &heightText},          {"imagesize", &bytesText},
        {"imageresolutionx", &resolutionText},
    };
    for (const auto& element : elements) {
        *element.value = OsXmlReadElement(a_text, element.name);
        if (element.value->empty()) {
            OS_LOG_SEVERE("id not found...<%s> <%s>", element.name, a_text);
            OS_LOG_SEVERE("Get %s failed...", element.name);
            return OS_STS_FAILED;
        }
    }
    iccProfile = OsXmlReadElement(a_text, "iccprofilefilename");
    compression = ParseCompression(compressionWord);
    format = ParsePixelFormat(formatWord);
    bytes = OsParseLeadingNumber(bytesText);
    resolution = OsParseLeadingNumber(resolutionText);
    const auto toPixels = [this](const std::string& a_units) {
        const uint64_t pixels =
            uint64_t{OsParseLeadingNumber(a_units)} * resolution / s_unitsPerInch;
        return pixels > UINT32_MAX ? 0 : static_cast<uint32_t>(pixels);
    };
    width = toPixels(widthText);
    height = toPixels(heightText);

    if (compression == OS_IMAGECOMPRESSION_NONE && height > 0) {
        if (s_unitsPerInch % resolution != 0) {
            CorrectSizeToMatchBytes();
        }
        const uint64_t row = GetUnpaddedRowBytes();
        if (row == 0) {
            OS_LOG_SEVERE("unrecognized m_eosimageformat...%d", format);
            return OS_STS_FAILED;
        }
        const uint64_t stored = bytes / height;
        if (stored != row && stored != (row + 3) / 4 * 4) {
            OS_LOG_ERROR("Error in report image...<%s>", a_text);
        }
    }
    return OS_STS_SUCCESS;
}

// The lengths in <reportimage> are rounded to 1/1200 inch. At some resolutions, this results in a
// wrong number of rows or columns, which would slant the image. So the function tries the
// neighboring sizes until one matches the number of bytes.
void OsReportImage::CorrectSizeToMatchBytes()
{
    const uint32_t toldWidth = width;
    const uint32_t toldHeight = height;
    for (const uint32_t columns : {toldWidth, toldWidth - 1}) {
        for (const uint32_t rows : {toldHeight, toldHeight + 1, toldHeight - 1}) {
            width = columns;
            height = rows;
            if (rows != 0 && bytes % rows == 0 && bytes / rows >= GetUnpaddedRowBytes()) {
                return;
            }
        }
    }
    width = toldWidth;
    height = toldHeight;
}

bool OsReportImage::IsDescriptionValid(size_t a_imageDataBytes) const
{
    if (width == 0 || height == 0 || bytes == 0 || resolution == 0 || bytes > a_imageDataBytes ||
        compression == OS_IMAGECOMPRESSION_UNKNOWN || format == OS_IMAGEFORMAT_UNKNOWN) {
        OS_LOG_SEVERE("Parse data has a problem, something is missing from <reportimage>...");
        return false;
    }
    const bool isBw = format == OS_IMAGEFORMAT_BW;
    if (compression == (isBw ? OS_IMAGECOMPRESSION_JPEG : OS_IMAGECOMPRESSION_GROUP4)) {
        OS_LOG_SEVERE("Unrecognized pod.m_eosimagecompression...%d", compression);
        return false;
    }
    return true;
}

std::string OsReportImage::ToXml() const
{
    const auto toUnits = [this](uint32_t a_pixels) { // rounds up, because Parse rounds down
        return std::to_string((a_pixels * s_unitsPerInch + resolution - 1) / resolution);
    };
    std::string text = "\t<reportimage>\n";
    const auto add = [&text](const std::string& a_name, std::string_view a_value) {
        text.append("\t\t<" + a_name + '>').append(a_value).append("</" + a_name + ">\n");
    };
    add("compressionmode", s_compressions[compression]);
    add("imagefilename", file);
    add("imageformat", s_formats[format]);
    add("imagewidth", toUnits(width));
    add("imageheight", toUnits(height));
    add("imagesize", std::to_string(bytes));
    add("imageresolutionx", std::to_string(resolution) + "_dpi");
    return text + "\t</reportimage>";
}

uint64_t OsReportImage::GetUnpaddedRowBytes() const
{
    switch (format) {
    case OS_IMAGEFORMAT_BW:
        return (uint64_t{width} + 7) / 8;
    case OS_IMAGEFORMAT_GRAY8:
        return width;
    case OS_IMAGEFORMAT_RGB24:
        return uint64_t{width} * 3;
    case OS_IMAGEFORMAT_UNKNOWN:
        break;
    }
    return 0;
}

bool OsReportImage::Pack(std::string_view* a_rows, std::string* a_buffer)
{
    const uint64_t row = GetUnpaddedRowBytes();
    const uint64_t stored = a_rows->size() / height;
    if (stored < row) {
        OS_LOG_ERROR("the image has too few bytes...<%s>", file.c_str());
        return false;
    }
    if (stored > row) {
        a_buffer->reserve(row * height);
        for (uint32_t i = 0; i < height; ++i) {
            a_buffer->append(a_rows->substr(i * stored, row));
        }
        *a_rows = *a_buffer;
    }
    *a_rows = a_rows->substr(0, row * height);
    bytes = static_cast<uint32_t>(a_rows->size());
    return true;
}
