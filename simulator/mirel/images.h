// What the component makes of an image.

#pragma once

#include <string_view>

#include "simulator/mirel/component.h"

// Takes an image of the scanner. Its outputs, if it has any, wait in the component then. False when
// the image can't be read, or there is no room.
bool TakeImage(Component* a_component, std::string_view a_report);
