// Texts as JSON carries them.

#pragma once

#include <string>
#include <string_view>

// With its quotes. What can't stand between them is escaped.
std::string OsJsonQuoted(std::string_view a_text);
// "name":"value"
std::string OsJsonMember(std::string_view a_name, std::string_view a_value);
// What was meant by the text between the quotes. Escapes that JSON doesn't know stay.
std::string OsJsonUnescaped(std::string_view a_text);
