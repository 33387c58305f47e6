// The lines by which tests and people steer the scanner; README.md lists them.

#pragma once

#include <string>
#include <string_view>

#include "simulator/device.h"

// Does the lines up to the first that has a fault, and returns what is wrong with it.
std::string DoLines(Device* a_device, std::string_view a_lines);
// Does the lines that wait for such a task.
Wish DoTaskLines(Device* a_device, std::string_view a_task);

bool ReadFile(const std::string& a_path, std::string* a_content);
