// Executes the lines of scripts, by which tests and users control the simulator. README.md
// describes all lines.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "simulator/part.h"

// Executes lines until one of them fails. Returns an error message, or an empty string if all lines
// were successful.
std::string ExecuteScriptLines(ComponentState* a_state, std::string_view a_lines);
// Executes the lines that the simulator's script has defined for the command with the name
// a_command.
ScriptEffects ExecuteScriptLinesForCommand(ComponentState* a_state, std::string_view a_command);

// ---- Functions for the implementations of script lines

std::string_view RemoveFirstWord(std::string_view* a_text); // removes the first word and returns it
// Returns the number in a_word, or std::nullopt if a_word is negative or not a number.
std::optional<int> ParseUnsigned(std::string_view a_word);
// Reads a complete file. Returns false if the file can't be opened.
bool ReadFile(const std::string& a_path, std::string* a_content);
