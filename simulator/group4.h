// Compresses black and white images as fax machines do (ITU-T T.6).

#pragma once

#include <string>

// The rows hold a bit for each pixel, 1 for white, and are filled up to whole bytes.
std::string EncodeGroup4(const std::string& a_rows, int a_width);
