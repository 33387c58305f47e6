// Reads report images.

#include "os/image/os_reportimage.h"

#include <algorithm>
#include <charconv>

#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

// Lengths in report images count 1/1200 inch.
static constexpr uint64_t s_unitsPerInch = 1200;

static EOSIMAGECOMPRESSION ToCompression(std::string_view a_word)
{
    return a_word == "none"             ? OS_IMAGECOMPRESSION_NONE
           : a_word == "group4"         ? OS_IMAGECOMPRESSION_GROUP4
           : a_word.starts_with("jpeg") ? OS_IMAGECOMPRESSION_JPEG
                                        : OS_IMAGECOMPRESSION_UNKNOWN;
}

static EOSIMAGEFORMAT ToFormat(std::string_view a_word)
{
    return a_word == "bw"       ? OS_IMAGEFORMAT_BW
           : a_word == "gray_8" ? OS_IMAGEFORMAT_GRAY8
           : a_word == "rgb_24" ? OS_IMAGEFORMAT_RGB24
                                : OS_IMAGEFORMAT_UNKNOWN;
}

// What follows the digits, as in "300_dpi", doesn't count. No number and one that is too large
// give 0, with which no image is complete.
static uint32_t ToNumber(std::string_view a_text)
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
        *element.value = OsXmlElement(a_text, element.name);
        if (element.value->empty()) {
            OS_LOG_SEVERE("id not found...<%s> <%s>", element.name, a_text);
            OS_LOG_SEVERE("Get %s failed...", element.name);
            return OS_STS_FAILED;
        }
    }
    iccProfile = OsXmlElement(a_text, "iccprofilefilename");
    compression = ToCompression(compressionWord);
    format = ToFormat(formatWord);
    bytes = ToNumber(bytesText);
    resolution = ToNumber(resolutionText);
    const auto toPixels = [this](const std::string& a_units) {
        const uint64_t pixels = uint64_t{ToNumber(a_units)} * resolution / s_unitsPerInch;
        return pixels > UINT32_MAX ? 0 : static_cast<uint32_t>(pixels);
    };
    width = toPixels(widthText);
    height = toPixels(heightText);

    if (compression == OS_IMAGECOMPRESSION_NONE && height > 0) {
        const uint64_t row = RowBytes();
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

bool OsReportImage::IsComplete() const
{
    return width != 0 && height != 0 && bytes != 0 && resolution != 0 &&
           compression != OS_IMAGECOMPRESSION_UNKNOWN && format != OS_IMAGEFORMAT_UNKNOWN &&
           !file.empty();
}

uint64_t OsReportImage::RowBytes() const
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

bool OsReportImage::Pack(std::string_view* a_rows, std::string* a_packed)
{
    const uint64_t row = RowBytes();
    const uint64_t stored = a_rows->size() / height;
    if (stored < row) {
        OS_LOG_ERROR("the image has too few bytes...<%s>", file.c_str());
        return false;
    }
    if (stored > row) {
        a_packed->reserve(row * height);
        for (uint32_t i = 0; i < height; ++i) {
            a_packed->append(a_rows->substr(i * stored, row));
        }
        *a_rows = *a_packed;
    }
    *a_rows = a_rows->substr(0, row * height);
    bytes = static_cast<uint32_t>(a_rows->size());
    return true;
}
