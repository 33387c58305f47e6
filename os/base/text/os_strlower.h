// OsToLower, which converts a string to lower case. It changes only ASCII letters, regardless of
// the locale.

#pragma once

#include <string>
#include <string_view>

inline std::string OsToLower(std::string_view a_text)
{
    std::string text(a_text);
    for (char& c : text) {
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    }
    return text;
}
