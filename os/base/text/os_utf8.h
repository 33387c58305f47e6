// UTF-8, one character at a time, in the old form that reaches six bytes.

#pragma once

#include <cstdint>
#include <string_view>

constexpr int OS_UTF8_MAXBYTES = 6;

// Gives the bytes that the character takes; 0 where none begins or where it is cut short.
// Never looks beyond a NUL.
int OsUtf8Decode(const char* a_text, uint32_t* a_value);

// Writes the character, without a NUL, and gives its bytes.
int OsUtf8Encode(uint32_t a_value, char* a_bytes);
int OsUtf8Size(uint32_t a_value);

// Half of a character of UTF-16: no character by itself.
constexpr bool OsIsSurrogate(uint32_t a_value) { return a_value >= 0xD800 && a_value <= 0xDFFF; }

// A file's text without the byte-order mark that some editors put before it.
constexpr std::string_view OsUtf8SkipMark(std::string_view a_file)
{
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    return a_file.substr(a_file.starts_with(mark) ? mark.size() : 0);
}
