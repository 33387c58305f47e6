#pragma once

#include <string>

struct DevOutput;

// What TWAIN Direct tells of an image, in JSON.
std::string DrvTwainDirectMetadata(const DevOutput& a_image, bool a_isFromFlatbed, bool a_isPacked);
