// CreateTiffHeader: the header that makes a TIFF file out of the pixel data of an image.

#pragma once

#include <cstdint>
#include <string>

struct TiffImage {
    uint32_t width; // in pixels
    uint32_t height;
    uint32_t dpi;
    uint32_t bytes;           // size of the pixel data
    uint32_t samplesPerPixel; // per pixel: 3 for color images, otherwise 1
    uint32_t bits;            // per sample
    bool isGroup4;            // true: ITU-T Group 4 (fax) compression; false: uncompressed
};

// Returns the header. The pixel data must follow immediately after it in the file.
inline std::string CreateTiffHeader(const TiffImage& a_image)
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
        uint32_t value; // the value itself, or its position in the file
    };
    constexpr uint32_t entries = 11;
    constexpr uint32_t resolution = 8 + 2 + entries * 12 + 4;
    constexpr uint32_t bits = resolution + 8;
    constexpr uint32_t pixels = bits + 8;
    const bool isColor = a_image.samplesPerPixel == 3;
    // How to interpret a pixel: 0 if the lowest value is white, 1 if the highest is white, 2 for
    // RGB.
    const uint32_t meaning = isColor ? 2 : a_image.isGroup4 ? 0 : 1;

    header = "II*";
    put(0, 1);
    put(8, 4);
    put(entries, 2);
    for (const Entry& entry : {
             Entry{256, Long, 1, a_image.width},
             Entry{257, Long, 1, a_image.height},
             Entry{258, Short, a_image.samplesPerPixel, isColor ? bits : a_image.bits},
             Entry{259, Short, 1, a_image.isGroup4 ? 4U : 1U}, // compression
             Entry{262, Short, 1, meaning},
             Entry{273, Long, 1, pixels},
             Entry{277, Short, 1, a_image.samplesPerPixel},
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
    put(0, 4); // there is no second image
    put(a_image.dpi, 4);
    put(1, 4);
    for (int sample = 0; sample < 4; ++sample) {
        put(a_image.bits, 2);
    }
    return header;
}
