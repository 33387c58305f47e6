// Draws barcodes of the type Code 128.

#pragma once

#include <string_view>

class Canvas;

// The total height of a barcode, including the text below the bars, in 1/1200 inch.
inline constexpr int BarcodeHeight = 600;
// Draws a_text as a barcode, and writes the text below the bars. a_x and a_y are the top left
// corner in 1/1200 inch. Characters that aren't printable ASCII are left out of the bars.
void DrawBarcode(Canvas* a_canvas, int a_x, int a_y, std::string_view a_text);
