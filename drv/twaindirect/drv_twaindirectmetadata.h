#pragma once

#include <string>

struct DevOutput;

// Returns the metadata of an image for TWAIN Direct, in JSON. If a_isPacked is true, the text
// contains no line breaks or indentation.
std::string DrvTwainDirectMetadata(const DevOutput& a_image, bool a_isFromFlatbed, bool a_isPacked);
