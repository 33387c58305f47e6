// The header that makes the bytes of an image a TIFF file.

#pragma once

#include <cstdint>
#include <string>

struct TiffImage {
    uint32_t width; // in pixels
    uint32_t height;
    uint32_t dpi;
    uint32_t bytes;
    uint32_t samples; // of a pixel: 3 for colors
    uint32_t bits;    // of a sample
    bool isGroup4;    // fax pages
};

inline std::string TiffHeader(const TiffImage& a_image)
{
    std::string header;
    const auto put = [&header](uint32_t a_value, int a_bytes) {
        for (int shift = 0; shift < 8 * a_bytes; shift += 8) {
            header += static_cast<char>(a_value >> shift);
        }
    };
    enum : uint16_t { Short = 3, Long = 4, Fraction = 5 };
    struct Entry {
        uint16_t tag;
        uint16_t type;
        uint32_t count;
        uint32_t value; // or where it stands
    };
    constexpr uint32_t entries = 11;
    constexpr uint32_t resolution = 8 + 2 + entries * 12 + 4;
    constexpr uint32_t bits = resolution + 8;
    constexpr uint32_t pixels = bits + 8;
    const bool isColor = a_image.samples == 3;
    // 0: the lowest value is white, 1: the highest, 2: red, green, blue
    const uint32_t meaning = isColor ? 2 : a_image.isGroup4 ? 0 : 1;

    header = "II*";
    put(0, 1);
    put(8, 4);
    put(entries, 2);
    for (const Entry& entry : {
             Entry{256, Long, 1, a_image.width},
             Entry{257, Long, 1, a_image.height},
             Entry{258, Short, a_image.samples, isColor ? bits : a_image.bits},
             Entry{259, Short, 1, a_image.isGroup4 ? 4U : 1U}, // compression
             Entry{262, Short, 1, meaning},
             Entry{273, Long, 1, pixels},
             Entry{277, Short, 1, a_image.samples},
             Entry{278, Long, 1, a_image.height}, // all rows in one strip
             Entry{279, Long, 1, a_image.bytes},
             Entry{282, Fraction, 1, resolution},
             Entry{283, Fraction, 1, resolution},
         }) {
        put(entry.tag, 2);
        put(entry.type, 2);
        put(entry.count, 4);
        put(entry.value, 4);
    }
    put(0, 4); // no further page
    put(a_image.dpi, 4);
    put(1, 4);
    for (int sample = 0; sample < 4; ++sample) {
        put(a_image.bits, 2);
    }
    return header;
}
