// JpegEncoder: compresses gray and color images as baseline JPEG. Parts of an image can be replaced
// without compressing the rest again.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

// The JPEG file consists of the result of Header, the results of CompressRows from top to bottom,
// and the constant End.
class JpegEncoder {
public:
    // The argument a_first of CompressRows must be a multiple of this number.
    static constexpr int RowStep = 16;
    static constexpr std::string_view End = "\xFF\xD9";

    // Width and height are in pixels. a_quality is from 1 to 100.
    JpegEncoder(int a_width, int a_height, int a_dpi, bool a_isColor, int a_quality);

    std::string Header() const;
    // Compresses complete rows, with one byte (gray) or three bytes (color) for each pixel. a_first
    // is the number of rows in the image above a_rows.
    std::string CompressRows(const std::string& a_rows, int a_first) const;

private:
    struct Planes;
    Planes SplitComponents(const char* a_rows, int a_count) const;
    std::string CompressBlockRow(const Planes& a_planes) const;

    int m_width;
    int m_height;
    int m_dpi;
    int m_componentCount; // the number of components: 1 for gray, 3 for brightness and two colors
    std::array<uint8_t, 64> m_quantization; // the quantization table
    std::array<float, 64> m_factors;        // factors that scale and quantize a transformed block
};
