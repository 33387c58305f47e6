// Texts as JSON carries them.

#pragma once

#include <cstdio>
#include <string>
#include <string_view>

// With its quotes. What can't stand between them is escaped.
inline std::string OsJsonQuoted(std::string_view a_text)
{
    std::string quoted = "\"";
    for (const char character : a_text) {
        if (static_cast<unsigned char>(character) < ' ') {
            char code[8];
            std::snprintf(code, sizeof code, "\\u%04x", character);
            quoted += code;
            continue;
        }
        if (character == '"' || character == '\\') {
            quoted += '\\';
        }
        quoted += character;
    }
    return quoted + '"';
}

// "name":"value"
inline std::string OsJsonMember(std::string_view a_name, std::string_view a_value)
{
    return OsJsonQuoted(a_name) + ":" + OsJsonQuoted(a_value);
}
