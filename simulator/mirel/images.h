// Processes images in the simulated imaging component.

#pragma once

#include <string_view>

#include "simulator/mirel/component.h"

// Processes an image of the scanner and adds the images that result from it to Component::outputs.
// a_report is the content of the image's <reportimage>. Returns false if the image can't be read or
// the disk is full.
bool ProcessImage(Component* a_component, std::string_view a_report);
