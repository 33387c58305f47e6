// Functions that convert strings to JSON and back.

#pragma once

#include <string>
#include <string_view>

// Returns a_text as a JSON string, with quotes and escape sequences.
std::string OsJsonQuote(std::string_view a_text);
// Returns a member of a JSON object: "name":"value".
std::string OsJsonCreateStringMember(std::string_view a_name, std::string_view a_value);
// Replaces the escape sequences in a_text by the characters that they stand for. a_text is a JSON
// string without its quotes. Escape sequences that JSON doesn't define are not changed.
std::string OsJsonUnescape(std::string_view a_text);
