/*
 * Draws the test page that the simulated scanner delivers, so that a person can see cropping,
 * distortion, swapped sides or a wrong order in an image. Page::Draw first paints the sheet white
 * and then works downward: helpers that draw a block take its y position and return the position
 * for the next one, so optional blocks simply move the rest down. Whatever height remains goes to
 * a landscape that is calculated from formulas. The sheet number has its own method, because it
 * isn't part of the state that Draw uses. Front and rear differ in title color, text and table.
 */
#include "simulator/page.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "simulator/barcode.h"
#include "simulator/canvas.h"

static constexpr Color s_ink = {30, 30, 40};
static constexpr Color s_line = {120, 120, 130};
static constexpr Color s_frontColor = {20, 70, 150};
static constexpr Color s_rearColor = {160, 50, 30};
// Positions and sizes on the page are in the unit of UnitsPerInch, not in pixels.
static constexpr int s_left = 800;
static constexpr int s_right = 500; // the distance from the right edge
static constexpr int s_letters = 100;
// The distance between two lines of text. It must exceed s_letters, or the lines would overlap.
static constexpr int s_lines = 200;

static constexpr std::string_view s_frontText[] = {
    "This page comes from a scanner in software. It shows what matters when somebody looks at an "
    "image: whether the whole sheet is there, which side it is, which way up, and whether sheets "
    "arrive in the order in which they were fed.",
    "The rulers count inches from the edges of the sheet. A page that was cropped, stretched or "
    "moved gives itself away there. The steps of gray should all differ, and the colors should "
    "carry the names that stand below them."};
static constexpr std::string_view s_rearText[] = {
    "This is the back of the sheet. It carries the same number as its front, so that nobody has to "
    "guess which two images belong together.",
    "Everything on it is drawn with strokes whose lengths are in parts of an inch. A higher "
    "resolution shows the same page with more detail, never a different one."};

static void DrawRulers(Canvas* a_canvas, const Page& a_page)
{
    constexpr int eighth = UnitsPerInch / 8;
    // Marks are longest at full inches, shorter at half inches and shortest elsewhere: step 8
    // gives 220, step 12 gives 150 and step 13 gives 90.
    const auto length = [](int step) { return step % 8 == 0 ? 220 : step % 4 == 0 ? 150 : 90; };
    for (int step = 1; step * eighth < a_page.width; ++step) {
        // Starts 5 before the position, so that the mark, which is 10 wide, is centered on it.
        a_canvas->FillRectangle(step * eighth - 5, 0, 10, length(step), s_line);
    }
    for (int step = 1; step * eighth < a_page.height; ++step) {
        a_canvas->FillRectangle(0, step * eighth - 5, length(step), 10, s_line);
    }
    // One loop serves both rulers and runs to the longer side, so on the shorter side it also asks
    // for numbers beyond the edge.
    for (int inch = 1; inch * UnitsPerInch < std::max(a_page.width, a_page.height); ++inch) {
        const std::string number = std::to_string(inch);
        a_canvas->DrawText(inch * UnitsPerInch + 30, 130, 90, number, s_line);
        a_canvas->DrawText(130, inch * UnitsPerInch + 40, 90, number, s_line);
    }
}

// Draws a paragraph of text. Returns the y position for the next item on the page.
static int DrawParagraph(Canvas* a_canvas, int a_y, int a_width, std::string_view a_text)
{
    // Estimates the line length from the letter n, so a_width must have room for at least one n.
    // With a maxLength of 0, the loop would make no progress.
    const auto maxLength = static_cast<size_t>(a_width / Canvas::GetTextWidth(s_letters, "n"));
    while (a_text.size() > maxLength) {
        // The search includes the position maxLength, since a blank there still leaves a line that
        // fits. With a maxLength of 10, "The rulers count" is divided at position 10 into "The
        // rulers" and "count".
        const size_t blank = a_text.rfind(' ', maxLength);
        const size_t end = blank == a_text.npos ? maxLength : blank;
        a_canvas->DrawText(s_left, a_y, s_letters, a_text.substr(0, end), s_ink);
        // Drops the blank at the break, but no letter if a long word had to be cut.
        a_text.remove_prefix(end == blank ? end + 1 : end);
        a_y += s_lines;
    }
    a_canvas->DrawText(s_left, a_y, s_letters, a_text, s_ink);
    // One line height for the last line, and one as a gap.
    return a_y + 2 * s_lines;
}

// Returns the y position for the next item, as the other blocks do.
static int DrawTable(Canvas* a_canvas, int a_y, int a_width)
{
    static constexpr std::string_view cells[][3] = {{"Paper", "Inches", "Millimeters"},
                                                    {"US letter", "8.5 x 11", "216 x 279"},
                                                    {"US legal", "8.5 x 14", "216 x 356"},
                                                    {"A4", "8.27 x 11.69", "210 x 297"}};
    constexpr int height = 260;
    const int column = a_width / 3;
    // Uses 3 * column and not a_width, so that the rounded column width still matches the lines.
    // The background comes first, because text and lines are painted over it.
    a_canvas->FillRectangle(s_left, a_y, 3 * column, height, {225, 230, 240});
    int y = a_y;
    for (const auto& row : cells) {
        a_canvas->FillRectangle(s_left, y, 3 * column, 12, s_line);
        for (int i = 0; i < 3; ++i) {
            a_canvas->DrawText(s_left + i * column + 90, y + 85, s_letters, row[i], s_ink);
        }
        y += height;
    }
    a_canvas->FillRectangle(s_left, y, 3 * column, 12, s_line);
    for (int i = 0; i <= 3; ++i) {
        // Drawn last, when y is known. The four rows end 1040 below a_y, and the extra 12 fill the
        // corner at the bottom line.
        a_canvas->FillRectangle(s_left + i * column, a_y, 12, y + 12 - a_y, s_line);
    }
    return y + s_lines + 100;
}

static int DrawGraySteps(Canvas* a_canvas, int a_y, int a_width)
{
    constexpr int steps = 16;
    const int width = a_width / steps;
    for (int step = 0; step < steps; ++step) {
        // The steps are 17 apart, from 0 for black to 255 for white.
        const auto gray = static_cast<uint8_t>(step * 255 / (steps - 1));
        a_canvas->FillRectangle(s_left + step * width, a_y, width, 450, {gray, gray, gray});
    }
    // The last step is as white as the paper, and this line shows where it ends.
    a_canvas->FillRectangle(s_left, a_y + 450, steps * width, 12, s_line);
    return a_y + 450 + s_lines;
}

static int DrawColorPatches(Canvas* a_canvas, int a_y, int a_width)
{
    struct Patch {
        std::string_view name;
        Color color;
    };
    static constexpr Patch patches[] = {
        {"red", {220, 30, 40}},   {"green", {30, 160, 70}},    {"blue", {30, 70, 200}},
        {"cyan", {30, 180, 220}}, {"magenta", {210, 40, 150}}, {"yellow", {250, 215, 20}},
        {"brown", {140, 90, 50}},
    };
    const int width = a_width / static_cast<int>(std::size(patches));
    int x = s_left;
    for (const Patch& patch : patches) {
        // The 80 that are left out form the gap to the next patch.
        a_canvas->FillRectangle(x, a_y, width - 80, 550, patch.color);
        a_canvas->DrawText(x, a_y + 620, 90, patch.name, s_ink);
        x += width;
    }
    return a_y + 620 + 90 + s_lines;
}

static Color MixColors(Color a_from, Color a_to, double a_share)
{
    // The share becomes a whole number from 0 to 256, so that 256 gives exactly a_to. Half way
    // from 70 to 250 is 70 + 180 * 128 / 256 = 160. Callers rely on the clamping and pass values
    // outside of 0 to 1.
    const int share = static_cast<int>(std::clamp(a_share, 0.0, 1.0) * 256);
    const auto mix = [share](int from, int to) {
        return static_cast<uint8_t>(from + (to - from) * share / 256);
    };
    return {mix(a_from.red, a_to.red), mix(a_from.green, a_to.green), mix(a_from.blue, a_to.blue)};
}

// Returns the height of a chain of round hills at the position a_x. Each hill is 1 high and 1 wide.
static double GetHillHeight(double a_x)
{
    // Keeps the fraction, which repeats the hill. This requires that a_x isn't negative, because
    // the cast rounds toward zero. The parabola is 0 at both ends and 1 in the middle.
    const double x = a_x - static_cast<int>(a_x);
    return 4 * x * (1 - x);
}

// Returns the color of a landscape with a low sun. The coordinates are from 0 to 1.
static Color GetLandscapeColor(double a_x, double a_y)
{
    // The distance from the sun's center. The factor 2 makes the glow narrower than it is high, in
    // these coordinates.
    const double sun = std::sqrt((a_x - 0.7) * (a_x - 0.7) * 2 + (a_y - 0.38) * (a_y - 0.38));
    Color color = MixColors({70, 120, 200}, {250, 200, 140}, a_y * 1.8);
    // Up to a distance of 0.08 this is the plain color of the sun, and from 0.28 on the plain sky.
    color = MixColors({255, 245, 200}, color, (sun - 0.08) * 5);
    // y grows downward, so subtracting a hill raises the ridge. This one stays between 0.50 and
    // 0.66.
    const double far =
        0.66 - 0.12 * GetHillHeight(a_x * 2.3 + 0.4) - 0.04 * GetHillHeight(a_x * 5 + 0.7);
    const double near = 0.86 - 0.14 * GetHillHeight(a_x * 0.9 + 0.3);
    // The near ridge lies between 0.72 and 0.86, below the far one, so its ground must be tested
    // first or the far color would cover it.
    if (a_y > near) {
        return MixColors({70, 110, 60}, {20, 45, 30}, (a_y - near) * 3);
    }
    return a_y > far ? MixColors({110, 130, 150}, {80, 115, 110}, (a_y - far) * 5) : color;
}

void Page::Draw(Canvas* a_canvas) const
{
    // Comes before the test for a blank page, which would otherwise keep the canvas's old content.
    a_canvas->FillRectangle(0, 0, width, height, White);
    if (isBlank) {
        return;
    }
    const bool isRear = side == "rear";
    const int wide = width - s_left - s_right;
    DrawRulers(a_canvas, *this);
    a_canvas->DrawText(s_left, 620, 420, model, isRear ? s_rearColor : s_frontColor);
    a_canvas->DrawText(s_left, 1240, 220, side + " side", s_ink);

    int y = BarcodeTop;
    if (!barcode.empty()) {
        DrawBarcode(a_canvas, BarcodeLeft, y, barcode);
        y += BarcodeHeight + s_lines;
    }
    if (!patch.empty()) {
        a_canvas->DrawText(s_left, y, 300, patch, Black);
        y += 300 + 2 * s_lines;
    }
    for (const std::string_view text : isRear ? s_rearText : s_frontText) {
        y = DrawParagraph(a_canvas, y, wide, text);
    }
    y = isRear ? y : DrawTable(a_canvas, y, wide);
    y = DrawGraySteps(a_canvas, y, wide);
    y = DrawColorPatches(a_canvas, y, wide);
    // s_right also serves as the bottom margin.
    const int rest = height - y - s_right;
    if (rest > 0) {
        // The photo is at most two thirds as high as wide, and is cut down to the space that is
        // left.
        a_canvas->DrawPhoto(s_left, y, wide, std::min(rest, wide * 2 / 3), GetLandscapeColor);
    }
}

void Page::DrawSheetNumber(Canvas* a_canvas, int a_number) const
{
    if (!isBlank) {
        constexpr int letters = 900;
        const std::string number = std::to_string(a_number);
        // Aligned to the right margin, so a number with more digits starts further left.
        const int x = width - s_right - Canvas::GetTextWidth(letters, number);
        a_canvas->DrawText(x, NumberTop + 90, letters, number, s_ink);
    }
}
