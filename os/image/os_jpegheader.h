// OsJpegHeader: the properties of an image, read from its JPEG stream.

#pragma once

#include <cstdint>
#include <string_view>

#include "os/base/os_status.h"

struct OsJpegHeader {
    // Reads the header of a JFIF stream. Fails if the stream isn't a baseline JPEG stream, and logs
    // the reason. Doesn't check whether the stream has a JFIF segment.
    EOSSTS ReadJfif(std::string_view a_stream);
    // Reads the frame header of any JPEG stream. If the stream has no frame header, returns false
    // and changes nothing.
    bool ReadFrameHeader(std::string_view a_stream);

    bool isBaseline = false;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t components = 0;
    // The resolution of the brightness divided by the resolution of the colors, in each direction.
    uint32_t samplingX = 1;
    uint32_t samplingY = 1;
    // In dots per inch. 1 means that the resolution is unknown, because the stream specifies no
    // unit.
    uint32_t resolution = 0;
};
