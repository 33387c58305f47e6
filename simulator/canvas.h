// Paper to draw on. Lengths are in 1/1200 inch, so that each resolution shows the same page.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

inline constexpr int UnitsPerInch = 1200;

struct Color {
    uint8_t red, green, blue;
};
inline constexpr Color Black = {0, 0, 0};
inline constexpr Color White = {255, 255, 255};

// The image that a canvas is a part of: its resolution, its size in pixels, and where on the sheet
// its corner lies.
struct Raster {
    int dpi = 200;
    int width = 0;
    int height = 0;
    int left = 0;
    int top = 0;
};

class Canvas {
public:
    // The rows from a_begin up to a_end of the image. The first row of all is row 0.
    Canvas(const Raster& a_raster, int a_begin, int a_end);

    void Fill(int a_x, int a_y, int a_width, int a_height, Color a_color);
    // A stroke with round ends; a dot when it ends where it begins.
    void Stroke(double a_fromX, double a_fromY, double a_toX, double a_toY, double a_width,
                Color a_color);
    // Letters of strokes, as high as said, from the top left corner.
    void Text(int a_x, int a_y, int a_height, std::string_view a_text, Color a_color);
    // A photo: its colors come from a function of the place in it, from 0 to 1. In black and white
    // it is dithered.
    void Photo(int a_x, int a_y, int a_width, int a_height, Color (*a_color)(double, double));

    // The rows as a scanner sends them, without padding: three bytes a pixel, one, or a bit, which
    // is 1 for white.
    const std::string& Colors() const { return m_pixels; }
    std::string Grays() const;
    std::string Bits() const;
    // How many pixels of a sheet are dark. So is all that lies beside it.
    size_t Ink(int a_width, int a_height) const;

    // How wide a text of that height is.
    static int TextWidth(int a_height, std::string_view a_text);

private:
    struct Box {
        int left, top, right, bottom; // pixels, the last two behind it; rows count from m_begin
    };
    Box Pixels(double a_left, double a_top, double a_right, double a_bottom) const;
    uint8_t* At(int a_x, int a_row);
    uint8_t Gray(size_t a_pixel) const;

    Raster m_raster;
    double m_scale; // pixels a unit
    int m_begin;
    int m_rows;
    std::string m_pixels;
    std::vector<Box> m_photos;
};
