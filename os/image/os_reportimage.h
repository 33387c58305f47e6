// The report image: a scanned image as its <reportimage> describes it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "os/image/os_cosimage.h"

// What follows the digits, as in "300_dpi", doesn't count. No number and one that is too large
// give 0, with which no image is complete.
uint32_t OsImageNumber(std::string_view a_text);

struct OsReportImage {
    // These two say in the log what is missing or unreadable.
    EOSSTS Parse(const char* a_text);
    bool CanBeWritten(size_t a_bytesThere) const;
    std::string ToText() const;

    uint64_t RowBytes() const; // of uncompressed pixels, without padding
    // Takes the padding out of uncompressed rows; a_packed has the room for it. False when there
    // are fewer pixels than described.
    bool Pack(std::string_view* a_rows, std::string* a_packed);

    std::string file; // that holds the image's bytes
    std::string iccProfile;
    EOSIMAGECOMPRESSION compression = OS_IMAGECOMPRESSION_UNKNOWN;
    EOSIMAGEFORMAT format = OS_IMAGEFORMAT_UNKNOWN;
    uint32_t width = 0; // in pixels
    uint32_t height = 0;
    uint32_t resolution = 0; // dots per inch
    uint32_t bytes = 0;

private:
    void FitToBytes(); // of uncompressed pixels
};
