// The lines by which tests and people steer the scanner; README.md lists them.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "simulator/part.h"

// Does the lines up to the first that has a fault, and returns what is wrong with it.
std::string DoLines(Part* a_part, std::string_view a_lines);
// Does the lines that wait for such a task.
Wish DoTaskLines(Part* a_part, std::string_view a_task);

// For those who know further lines.
std::string_view TakeWord(std::string_view* a_rest); // the next one off the arguments
std::optional<int> Number(std::string_view a_word);  // not below 0
bool ReadFile(const std::string& a_path, std::string* a_content);
