// Encodes and decodes single characters in UTF-8. Characters may have up to six bytes, as in the
// original definition of UTF-8.

#pragma once

#include <cstdint>
#include <string_view>

constexpr int OS_UTF8_MAXBYTES = 6;

// Reads the first character of a_text and returns the number of its bytes. Returns 0 if a_text
// doesn't start with a complete character. Never reads beyond a NUL.
int OsUtf8Decode(const char* a_text, uint32_t* a_codePoint);

// Writes a character without a NUL and returns the number of its bytes, at most OS_UTF8_MAXBYTES.
int OsUtf8Encode(uint32_t a_codePoint, char* a_bytes);
int OsGetUtf8Size(uint32_t a_codePoint); // number of bytes in UTF-8

// Returns whether a_value is half of a UTF-16 surrogate pair, and therefore not a character by
// itself.
constexpr bool OsIsSurrogate(uint32_t a_value) { return a_value >= 0xD800 && a_value <= 0xDFFF; }

// Returns the text of a file without the byte order mark that some editors write before it.
constexpr std::string_view OsUtf8SkipByteOrderMark(std::string_view a_text)
{
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    return a_text.substr(a_text.starts_with(mark) ? mark.size() : 0);
}
