// Canvas: draws text, lines and pictures on an image. Positions on the sheet and lengths are in
// 1/1200 inch, so that the drawing looks the same at each resolution.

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

// Describes the complete image, of which a canvas may contain only some rows.
struct Raster {
    int dpi = 200;  // the resolution
    int width = 0;  // in pixels
    int height = 0; // in pixels
    int left = 0;   // the position of the image on the sheet, in 1/1200 inch
    int top = 0;
};

class Canvas {
public:
    // Creates a canvas for the rows from a_begin to a_end - 1. Row 0 is the first row of the image.
    Canvas(const Raster& a_raster, int a_begin, int a_end);

    void FillRectangle(int a_x, int a_y, int a_width, int a_height, Color a_color);
    // Draws a line with round ends. If it ends where it begins, it is a dot.
    void DrawLine(double a_fromX, double a_fromY, double a_toX, double a_toY, double a_width,
                  Color a_color);
    // Writes a_text. a_x and a_y are the top left corner, and a_height is the height of capital
    // letters.
    void DrawText(int a_x, int a_y, int a_height, std::string_view a_text, Color a_color);
    // Fills a rectangle with a picture. a_getColor returns the color at a position, whose
    // coordinates are from 0 to 1. GetBitonalPixels() dithers this rectangle.
    void DrawPhoto(int a_x, int a_y, int a_width, int a_height,
                   Color (*a_getColor)(double, double));

    // Returns three bytes for each pixel: red, green and blue.
    const std::string& GetColorPixels() const { return m_pixels; }
    // Returns one byte for each pixel.
    std::string GetGrayPixels() const;
    // Returns one bit for each pixel, which is 1 for white. Each row begins with a new byte.
    std::string GetBitonalPixels() const;
    // Returns the number of dark pixels. Ignores pixels outside of a sheet with this size.
    size_t CountDarkPixelsOfSheet(int a_sheetWidth, int a_sheetHeight) const;

    // Returns the width of a text in 1/1200 inch.
    static int GetTextWidth(int a_height, std::string_view a_text);

private:
    struct Box {
        // The edges in pixels. `right` and `bottom` are exclusive. Row 0 is the first row of this
        // canvas, not of the complete image.
        int left, top, right, bottom;
    };
    Box ConvertToPixels(double a_left, double a_top, double a_right, double a_bottom) const;
    uint8_t* GetPixel(int a_x, int a_row);
    uint8_t GetGray(size_t a_pixel) const;

    Raster m_raster;
    double m_scale; // pixels per 1/1200 inch
    int m_begin;
    int m_rows;
    std::string m_pixels;
    std::vector<Box> m_photos;
};
