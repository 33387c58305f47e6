// Reads the segments of JPEG streams.

#include "os/image/os_jpegheader.h"

#include <algorithm>

#include "os/base/os_coslog.h"

static uint32_t GetByte(std::string_view a_bytes, size_t a_offset)
{
    return static_cast<uint8_t>(a_bytes[a_offset]);
}
static uint32_t ReadBigEndian16(std::string_view a_bytes, size_t a_offset)
{
    return GetByte(a_bytes, a_offset) << 8 | GetByte(a_bytes, a_offset + 1);
}

// Frame headers have the markers C0 to CF, except for C4, C8 and CC, which have other meanings.
static bool IsFrameHeaderMarker(uint32_t a_marker)
{
    return a_marker >= 0xC0 && a_marker <= 0xCF && a_marker != 0xC4 && a_marker != 0xC8 &&
           a_marker != 0xCC;
}

bool OsJpegHeader::ReadFrameHeader(std::string_view a_stream)
{
    constexpr size_t markerBytes = 2;
    constexpr size_t frameBytes = 8; // bytes from the segment length to the number of components
    constexpr uint32_t scan = 0xDA;
    for (size_t place = markerBytes; place + markerBytes + frameBytes <= a_stream.size();) {
        const uint32_t marker = GetByte(a_stream, place + 1);
        if (GetByte(a_stream, place) != 0xFF || marker == scan) {
            return false;
        }
        if (marker == 0xFF) { // a fill byte
            ++place;
            continue;
        }
        const std::string_view segment = a_stream.substr(place + markerBytes);
        if (!IsFrameHeaderMarker(marker)) {
            place += markerBytes + ReadBigEndian16(segment, 0);
            continue;
        }
        isBaseline = marker == 0xC0;
        height = ReadBigEndian16(segment, 3);
        width = ReadBigEndian16(segment, 5);
        components = GetByte(segment, 7);
        // Each component has 3 bytes: its id, both sampling factors (4 bits each), and its table.
        if (components == 3 && segment.size() >= frameBytes + 3 * 3) {
            const uint32_t brightness = GetByte(segment, frameBytes + 1);
            const uint32_t colour = GetByte(segment, frameBytes + 4);
            samplingX = (brightness >> 4) / std::max(colour >> 4, 1U);
            samplingY = (brightness & 15) / std::max(colour & 15, 1U);
        }
        return true;
    }
    return false;
}

EOSSTS OsJpegHeader::ReadJfif(std::string_view a_stream)
{
    constexpr size_t densityEnd = 16;
    if (a_stream.size() < densityEnd || !ReadFrameHeader(a_stream) || !isBaseline) {
        OS_LOG_ERROR("failed to find SOF marker...");
        return OS_STS_FAILED;
    }
    if (components != 1 && components != 3) {
        OS_LOG_ERROR("unrecognized id...%u", components);
        return OS_STS_FAILED;
    }
    const uint32_t units = GetByte(a_stream, 13);
    const uint32_t density = ReadBigEndian16(a_stream, 14);
    switch (units) {
    case 0: // no unit: the density only specifies the shape of the pixels
        resolution = 1;
        return OS_STS_SUCCESS;
    case 1:
        resolution = density;
        return OS_STS_SUCCESS;
    case 2:
        // The density is in pixels per centimetre. This isn't the correct conversion to pixels per
        // inch, but callers expect its result.
        resolution = density * 100 / 254;
        return OS_STS_SUCCESS;
    default:
        OS_LOG_SEVERE("unrecognized units...%u", units);
        return OS_STS_FAILED;
    }
}
