#pragma once

#include <string>

struct DevScanOutput;

// Returns the metadata of an image for TWAIN Direct, in JSON. If a_omitsWhitespace is true, the
// text contains no line breaks or indentation.
std::string DrvCreateTwainDirectMetadata(const DevScanOutput& a_image, bool a_isFromFlatbed,
                                         bool a_omitsWhitespace);
