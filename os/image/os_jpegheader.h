// What a JPEG stream says of its image.

#pragma once

#include <cstdint>
#include <string_view>

#include "os/base/os_status.h"

struct OsJpegHeader {
    // For baseline JFIF only. Says in the log what it misses.
    EOSSTS ReadJfif(std::string_view a_stream);
    // Any kind; false, and nothing changes, without a frame.
    bool ReadFrame(std::string_view a_stream);

    bool isBaseline = false;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t components = 0;
    // How many times finer brightness is than colour.
    uint32_t samplingX = 1;
    uint32_t samplingY = 1;
    uint32_t resolution = 0;
};
