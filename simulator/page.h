// What the simulated sheets show: a page that a person recognises, with all that a look at an
// image should tell: side, order, size, straight edges, grays and colors.

#pragma once

#include <string>

class Canvas;

struct Page {
    int width = 10200; // 1/1200 inch; US letter
    int height = 13200;
    std::string model;
    std::string side;    // the camera's: front, rear, flatbed
    std::string patch;   // a patch code is only named
    std::string barcode; // the text of a Code 128
    bool isBlank = false;

    // The page but for the sheet's number.
    void Draw(Canvas* a_canvas) const;
    void DrawNumber(Canvas* a_canvas, int a_number) const;

    // The rows that the number needs, in 1/1200 inch.
    static constexpr int NumberTop = 560;
    static constexpr int NumberEnd = 2000; // with room for a part that begins somewhat above

    // Where the barcode stands.
    static constexpr int BarcodeLeft = 800;
    static constexpr int BarcodeTop = 1800;

    bool operator==(const Page&) const = default;
};
