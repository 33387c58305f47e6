// Page: draws the content of simulated sheets. The page shows its side and number, rulers, grays
// and colors, so that faults in an image are easy to see.

#pragma once

#include <string>

class Canvas;

struct Page {
    int width = 10200; // in 1/1200 inch; the default is US letter
    int height = 13200;
    std::string model;
    std::string side;    // "front", "rear" or "flatbed"
    std::string patch;   // the name of a patch code, which is written instead of the code itself
    std::string barcode; // the text of a Code 128
    bool isBlank = false;

    // Draws everything except for the sheet's number.
    void Draw(Canvas* a_canvas) const;
    void DrawSheetNumber(Canvas* a_canvas, int a_number) const;

    // The top of the area in which the sheet's number is drawn, in 1/1200 inch.
    static constexpr int NumberTop = 560;
    // The bottom of the area in which the sheet's number is drawn, in 1/1200 inch. Draw the number
    // well above the bottom, because the class Picture may end the area a few rows earlier, at the
    // end of a JPEG block.
    static constexpr int NumberEnd = 2000;

    // The position of the barcode in 1/1200 inch.
    static constexpr int BarcodeLeft = 800;
    static constexpr int BarcodeTop = 1800;

    bool operator==(const Page&) const = default;
};
