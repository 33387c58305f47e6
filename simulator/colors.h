// The colors that can be left out of images: by some scanners themselves, else by the imaging
// component.

#pragma once

#include <string_view>

#include "simulator/part.h"

// The answer to <getecdo>, with what users have taught if that is asked for.
Reply ReportColors(std::string_view a_content);
