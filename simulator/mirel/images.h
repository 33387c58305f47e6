// Processes images in the simulated imaging component.

#pragma once

#include <string_view>

#include "simulator/mirel/component.h"

// Processes an image of the scanner, and adds the resulting images to Component::outputs. a_report
// is the content of the image's <reportimage>. Returns false if a file can't be read or written.
bool ProcessImage(Component* a_component, std::string_view a_report);
