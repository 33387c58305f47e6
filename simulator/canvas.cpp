/*
 * Holds some rows of an image as RGB bytes and draws on them in sheet units. The drawing methods
 * get their pixel area from ConvertToPixels, which clips it to these rows, so a shape may lie
 * partly or completely outside. Text consists of lines, and lines are blended with the pixels
 * below them, so the order of the drawing calls matters. DrawPhoto also records its area in
 * m_photos, from which GetBitonalPixels later learns where to dither. Calculations with rows take
 * m_begin into account, so that canvases for adjacent rows fit together.
 */
#include "simulator/canvas.h"

#include <algorithm>
#include <cmath>

#include "simulator/letters.h"

// The pixels start as zeros, which is black, so a light background must be filled in before dark
// text can be seen. a_end must not be less than a_begin, because a negative number of rows would
// become a huge size.
Canvas::Canvas(const Raster& a_raster, int a_begin, int a_end)
    : m_raster(a_raster), m_scale(static_cast<double>(a_raster.dpi) / UnitsPerInch),
      m_begin(a_begin), m_rows(a_end - a_begin),
      m_pixels(static_cast<size_t>(a_raster.width) * static_cast<size_t>(m_rows) * 3, '\0')
{
}

uint8_t* Canvas::GetPixel(int a_x, int a_row)
{
    const size_t pixel =
        static_cast<size_t>(a_row) * static_cast<size_t>(m_raster.width) + static_cast<size_t>(a_x);
    return reinterpret_cast<uint8_t*>(m_pixels.data()) + pixel * 3;
}

// Edges are rounded to the nearest pixel, so rectangles that share an edge on the sheet share it
// in the image too. At 200 dpi a pixel has 6 units, and a rectangle from 0 to 2 becomes empty
// because both edges round to 0.
Canvas::Box Canvas::ConvertToPixels(double a_left, double a_top, double a_right,
                                    double a_bottom) const
{
    const auto clip = [](double value, int most) {
        // Clamping comes before the cast because converting a double that doesn't fit into an int
        // is undefined.
        return static_cast<int>(std::clamp(value, 0.0, static_cast<double>(most)));
    };
    return {clip(std::round((a_left - m_raster.left) * m_scale), m_raster.width),
            clip(std::round((a_top - m_raster.top) * m_scale) - m_begin, m_rows),
            clip(std::round((a_right - m_raster.left) * m_scale), m_raster.width),
            clip(std::round((a_bottom - m_raster.top) * m_scale) - m_begin, m_rows)};
}

void Canvas::FillRectangle(int a_x, int a_y, int a_width, int a_height, Color a_color)
{
    const Box box = ConvertToPixels(a_x, a_y, a_x + a_width, a_y + a_height);
    for (int row = box.top; row < box.bottom; ++row) {
        uint8_t* pixel = GetPixel(box.left, row);
        for (int x = box.left; x < box.right; ++x, pixel += 3) {
            pixel[0] = a_color.red;
            pixel[1] = a_color.green;
            pixel[2] = a_color.blue;
        }
    }
}

void Canvas::DrawLine(double a_fromX, double a_fromY, double a_toX, double a_toY, double a_width,
                      Color a_color)
{
    // Thin lines get a width of at least one pixel, so that they don't fade at low resolutions.
    const double radius = std::max(a_width / 2, 0.5 / m_scale);
    // The ink ends half a pixel outside of the radius, and rounding the box can cut off another
    // half.
    const double edge = radius + 1 / m_scale;
    const Box box =
        ConvertToPixels(std::min(a_fromX, a_toX) - edge, std::min(a_fromY, a_toY) - edge,
                        std::max(a_fromX, a_toX) + edge, std::max(a_fromY, a_toY) + edge);
    const double alongX = a_toX - a_fromX;
    const double alongY = a_toY - a_fromY;
    // For a dot the length is zero. The minimum avoids a division by zero, and `place` becomes 0.
    const double square = std::max(alongX * alongX + alongY * alongY, 1e-9);
    for (int row = box.top; row < box.bottom; ++row) {
        const double y = (row + m_begin + 0.5) / m_scale + m_raster.top - a_fromY;
        uint8_t* pixel = GetPixel(box.left, row);
        for (int column = box.left; column < box.right; ++column, pixel += 3) {
            const double x = (column + 0.5) / m_scale + m_raster.left - a_fromX;
            // The nearest point of the line, from 0 at its beginning to 1 at its end. Clamping
            // makes the ends round, since pixels beyond an end are measured from the end itself.
            const double place = std::clamp((x * alongX + y * alongY) / square, 0.0, 1.0);
            const double awayX = x - place * alongX;
            const double awayY = y - place * alongY;
            const double distance = std::sqrt(awayX * awayX + awayY * awayY);
            // The share of the pixel that the line covers: 0.5 if the pixel's center is exactly on
            // the border, and 1 from half a pixel further inside.
            const double ink = std::clamp((radius - distance) * m_scale + 0.5, 0.0, 1.0);
            const auto mix = [ink](uint8_t below, uint8_t color) {
                return static_cast<uint8_t>(below + (color - below) * ink);
            };
            pixel[0] = mix(pixel[0], a_color.red);
            pixel[1] = mix(pixel[1], a_color.green);
            pixel[2] = mix(pixel[2], a_color.blue);
        }
    }
}

// Letters are drawn on a grid (letters.h).
static constexpr double s_stepAcross = 0.8;   // the width of a grid step relative to its height
static constexpr double s_stepsToNext = 5.75; // from one letter to the next, in horizontal steps

int Canvas::GetTextWidth(int a_height, std::string_view a_text)
{
    const double step = static_cast<double>(a_height) / LetterHeight * s_stepAcross;
    return static_cast<int>(step * s_stepsToNext * static_cast<double>(a_text.size()));
}

void Canvas::DrawText(int a_x, int a_y, int a_height, std::string_view a_text, Color a_color)
{
    const double down = static_cast<double>(a_height) / LetterHeight;
    // Only the rows of this box are used. It extends one grid step above the letters and three
    // below the capitals; strokes beyond that would be missing from canvases that contain nothing
    // else of the text.
    const Box rows = ConvertToPixels(a_x, a_y - down, a_x + 1, a_y + a_height + 3 * down);
    if (rows.top == rows.bottom) {
        return; // the line of text is outside of this canvas
    }
    const double width = down * 0.72;
    double left = a_x;
    for (const char letter : a_text) {
        for (const LetterStroke& stroke : GetLetterStrokes(letter)) {
            DrawLine(left + stroke.fromX * down * s_stepAcross, a_y + stroke.fromY * down,
                     left + stroke.toX * down * s_stepAcross, a_y + stroke.toY * down, width,
                     a_color);
        }
        left += down * s_stepAcross * s_stepsToNext;
    }
}

void Canvas::DrawPhoto(int a_x, int a_y, int a_width, int a_height,
                       Color (*a_getColor)(double, double))
{
    const Box box = ConvertToPixels(a_x, a_y, a_x + a_width, a_y + a_height);
    for (int row = box.top; row < box.bottom; ++row) {
        // Measured from the center of the pixel in the complete image, so the picture continues
        // across canvases. As the edges of the box are rounded to the nearest pixel, these centers
        // lie within the rectangle.
        const double y = ((row + m_begin + 0.5) / m_scale + m_raster.top - a_y) / a_height;
        for (int column = box.left; column < box.right; ++column) {
            const double x = ((column + 0.5) / m_scale + m_raster.left - a_x) / a_width;
            const Color color = a_getColor(x, y);
            uint8_t* pixel = GetPixel(column, row);
            pixel[0] = color.red;
            pixel[1] = color.green;
            pixel[2] = color.blue;
        }
    }
    // The box is kept even if something is drawn over the photo later, so that drawing is dithered
    // too.
    m_photos.push_back(box);
}

uint8_t Canvas::GetGray(size_t a_pixel) const
{
    const auto* color = reinterpret_cast<const uint8_t*>(m_pixels.data()) + a_pixel * 3;
    // The weights add up to 256, so white remains 255 after the shift.
    return static_cast<uint8_t>((color[0] * 77 + color[1] * 150 + color[2] * 29) >> 8);
}

std::string Canvas::GetGrayPixels() const
{
    std::string grays(m_pixels.size() / 3, '\0');
    for (size_t pixel = 0; pixel < grays.size(); ++pixel) {
        grays[pixel] = static_cast<char>(GetGray(pixel));
    }
    return grays;
}

size_t Canvas::CountDarkPixelsOfSheet(int a_sheetWidth, int a_sheetHeight) const
{
    const Box sheet = ConvertToPixels(0, 0, a_sheetWidth, a_sheetHeight);
    size_t ink = 0;
    for (int row = sheet.top; row < sheet.bottom; ++row) {
        for (int x = sheet.left; x < sheet.right; ++x) {
            const auto pixel = static_cast<size_t>(row * m_raster.width + x);
            // The green component approximates the brightness.
            ink += static_cast<uint8_t>(m_pixels[pixel * 3 + 1]) < 128;
        }
    }
    return ink;
}

// Returns the brightness from which a pixel of a photo becomes white in bitonal images. The result
// depends on the position of the pixel, so that photos consist of dots, as in a newspaper.
static int GetDitherThreshold(int a_x, int a_y)
{
    const int x = a_x % 8 * 2 - 7; // the distance from the center of the dot in half pixels
    const int y = a_y % 8 * 2 - 7;
    // The limits are from 1 in the corners of an 8 x 8 cell to 250 at its center (255 - 2 * 13 /
    // 5). Thus black stays black and white stays white.
    return 255 - (x * x + y * y) * 13 / 5;
}

std::string Canvas::GetBitonalPixels() const
{
    const auto width = static_cast<size_t>(m_raster.width);
    // Unused bits at the end of a row remain 0, the value for black.
    const size_t bytes = (width + 7) / 8;
    std::string bits(bytes * static_cast<size_t>(m_rows), '\0');
    std::vector<char> isPhoto(width);
    for (int row = 0; row < m_rows; ++row) {
        std::fill(isPhoto.begin(), isPhoto.end(), 0);
        for (const Box& box : m_photos) {
            if (row >= box.top && row < box.bottom) {
                std::fill(isPhoto.begin() + box.left, isPhoto.begin() + box.right, 1);
            }
        }
        for (size_t x = 0; x < width; ++x) {
            const int gray = GetGray(static_cast<size_t>(row) * width + x);
            const int limit =
                isPhoto[x] != 0 ? GetDitherThreshold(static_cast<int>(x), row + m_begin) : 128;
            if (gray >= limit) {
                // The leftmost pixel is the highest bit: pixel 10 is bit 0x20 of byte 1.
                bits[static_cast<size_t>(row) * bytes + x / 8] |= static_cast<char>(0x80 >> x % 8);
            }
        }
    }
    return bits;
}
