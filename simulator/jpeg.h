// Compresses gray and color images as baseline JPEG, in parts: each row of blocks stands for
// itself, so that a part can be made anew and put between the others.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

class JpegEncoder {
public:
    static constexpr int RowStep = 16; // parts begin at a multiple of it
    static constexpr std::string_view End = "\xFF\xD9";

    // The quality is 1 to 100.
    JpegEncoder(int a_width, int a_height, int a_dpi, bool a_isColor, int a_quality);

    std::string Header() const;
    // The rows are whole, a byte or three a pixel; a_first is the number of the first one.
    std::string Rows(const std::string& a_rows, int a_first) const;

private:
    struct Planes;
    Planes Split(const char* a_rows, int a_count) const;
    std::string Unit(const Planes& a_planes) const;

    int m_width;
    int m_height;
    int m_dpi;
    int m_parts;                     // gray, or brightness and two colors
    std::array<uint8_t, 64> m_steps; // by which the frequencies of a block are told
    std::array<float, 64> m_factors; // that turn a transformed block into them
};
