// OsReportImage: the description of a scanned image, as in a <reportimage> element.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "os/image/os_cosimage.h"

// Returns the number at the beginning of a_text, such as 300 for "300_dpi". Returns 0 if there is
// no number, or if the number is too large.
uint32_t OsParseLeadingNumber(std::string_view a_text);

struct OsReportImage {
    // Reads a <reportimage> element.
    EOSSTS Parse(const char* a_text);
    // Returns true if the description is complete, the compression is possible for the pixel
    // format, and a_imageDataBytes, the number of available bytes, is large enough.
    bool IsDescriptionValid(size_t a_imageDataBytes) const;
    // Returns the description as a <reportimage> element.
    std::string ToXml() const;

    uint64_t GetUnpaddedRowBytes() const; // size of an uncompressed row without padding
    // Removes the padding from the rows of an uncompressed image. If the rows *a_rows have padding,
    // the function copies them to *a_buffer, and *a_rows points there afterwards. Returns false if
    // the image has too few bytes.
    bool Pack(std::string_view* a_rows, std::string* a_buffer);

    std::string file;       // path of the file with the image data
    std::string iccProfile; // path of the color profile, or empty
    EOSIMAGECOMPRESSION compression = OS_IMAGECOMPRESSION_UNKNOWN;
    EOSIMAGEFORMAT format = OS_IMAGEFORMAT_UNKNOWN;
    uint32_t width = 0; // in pixels
    uint32_t height = 0;
    uint32_t resolution = 0; // in dots per inch
    uint32_t bytes = 0;      // size of the image data

private:
    // Corrects `width` and `height` of an uncompressed image if they are wrong by one pixel, so
    // that they match `bytes`.
    void CorrectSizeToMatchBytes();
};
