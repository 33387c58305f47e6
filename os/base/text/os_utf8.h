// Encodes and decodes single characters in UTF-8. Characters may have up to six bytes, as in the
// original definition of UTF-8.

#pragma once

#include <cstdint>
#include <string_view>

constexpr int OS_UTF8_MAXBYTES = 6;

// Reads the first character of a_text and returns the number of its bytes. Returns 0 if a_text
// doesn't start with a complete character. Never reads beyond a NUL.
int OsUtf8Decode(const char* a_text, uint32_t* a_value);

// Writes a character without a NUL and returns the number of its bytes, at most OS_UTF8_MAXBYTES.
int OsUtf8Encode(uint32_t a_value, char* a_bytes);
int OsUtf8Size(uint32_t a_value); // number of bytes in UTF-8

// Returns whether a_value is half of a UTF-16 surrogate pair, and therefore not a character by
// itself.
constexpr bool OsIsSurrogate(uint32_t a_value) { return a_value >= 0xD800 && a_value <= 0xDFFF; }

// Returns the text of a file without the byte order mark that some editors write before it.
constexpr std::string_view OsUtf8SkipMark(std::string_view a_file)
{
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    return a_file.substr(a_file.starts_with(mark) ? mark.size() : 0);
}
