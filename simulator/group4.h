// Compresses bitonal images as fax machines do (ITU-T T.6).

#pragma once

#include <string>

// Returns the compressed image. a_rows contains one bit for each pixel, which is 1 for white. Each
// row begins with a new byte. a_width is in pixels.
std::string EncodeGroup4(const std::string& a_rows, int a_width);
