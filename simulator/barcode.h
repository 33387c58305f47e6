// Draws a Code 128, which any reader of barcodes finds on the page.

#pragma once

#include <string_view>

class Canvas;

inline constexpr int BarcodeHeight = 600; // with its text below
// Only printable ASCII; other letters are left out.
void DrawBarcode(Canvas* a_canvas, int a_x, int a_y, std::string_view a_text);
