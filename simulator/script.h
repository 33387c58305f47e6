// Executes the lines of scripts, by which tests and users control the simulator. README.md
// describes all lines.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "simulator/part.h"

// Executes lines until one of them fails. Returns an error message, or an empty string if all lines
// were successful.
std::string DoLines(Part* a_part, std::string_view a_lines);
// Executes the lines that the script has defined for the command with the name a_task.
Wish DoTaskLines(Part* a_part, std::string_view a_task);

// Functions that read the arguments of a line, for implementations of Part::DoLine.
std::string_view TakeWord(std::string_view* a_rest); // removes the first word and returns it
std::optional<int> Number(std::string_view a_word);  // no value unless a_word is a number from 0 on
bool ReadFile(const std::string& a_path, std::string* a_content);
