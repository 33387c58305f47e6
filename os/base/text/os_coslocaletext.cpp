// The conversions of COsLocale between UTF-8, wide characters, 16-bit characters and the encoding
// of the locale.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <string>

#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_utf8.h"

namespace {

constexpr uint32_t s_lastCharacter = 0x7FFFFFF;
constexpr uint32_t s_lastUnit = 0xFFFF;

// Fills the destination with zeros, so that the text is terminated wherever the conversion stops.
// Returns false if an argument is missing.
template <class Unit>
bool Clear(Unit* a_dst, int a_size, const void* a_src)
{
    if (a_dst == nullptr || a_size < 1) {
        return false;
    }
    std::fill_n(a_dst, a_size, Unit{0});
    return a_src != nullptr;
}

bool IsCharacter(uint32_t a_value) { return !OsIsSurrogate(a_value) && a_value <= s_lastCharacter; }

// Converts UTF-8 to wide or 16-bit characters. Returns the number of characters written or, after
// an error, the number of bytes read.
//
// Each character becomes one element. In a 16-bit destination, a character above U+FFFF would need
// two elements, so it is an error.
//
// In a wide destination, 3 elements must be free for a character that has 2 bytes in UTF-8,
// although it only fills one. This is part of the exported interface, so don't change it.
template <class Unit>
int ConvertFromUtf8(Unit* a_dst, int a_size, const char* a_src)
{
    constexpr bool isWide = sizeof(Unit) > 2;
    if (!Clear(a_dst, a_size, a_src)) {
        return 0;
    }
    int written = 0;
    for (const char* next = a_src; *next != 0;) {
        uint32_t value = 0;
        const int bytes = OsUtf8Decode(next, &value);
        if (bytes == 0 || (!isWide && value > s_lastUnit)) {
            OS_LOG_SEVERE("Illegal character...");
            return static_cast<int>(next - a_src);
        }
        if (a_size <= written + (isWide ? bytes : 1)) {
            OS_LOG_SEVERE("Buffer overflow...");
            return static_cast<int>(next - a_src);
        }
        a_dst[written++] = static_cast<Unit>(value);
        next += bytes;
    }
    return written;
}

// Returns whether a_src has a character at the position a_position. The text ends at the NUL or
// after a_length characters. If a_length is -1, it ends only at the NUL.
template <class Unit>
bool HasCharacterAt(const Unit* a_src, int a_position, int a_length)
{
    return a_position != a_length && a_src[a_position] != 0;
}

int CopyText(char* a_dst, int a_size, const char* a_src)
{
    if (!Clear(a_dst, a_size, a_src)) {
        return 0;
    }
    COsString::SStrCpy(a_dst, a_size, a_src);
    return static_cast<int>(std::strlen(a_dst)) + 1;
}

// Converts a text to UTF-8 for a log message. The encoding of the locale can't be used, because the
// message reports that the conversion to this encoding has failed. Invalid characters become "?".
std::string ConvertToUtf8(const wchar_t* a_text)
{
    std::string text;
    for (; *a_text != 0; ++a_text) {
        const auto value = static_cast<uint32_t>(*a_text);
        char bytes[OS_UTF8_MAXBYTES];
        text.append(bytes, OsUtf8Encode(IsCharacter(value) ? value : '?', bytes));
    }
    return text;
}

} // namespace

int COsLocale::CopyUnicodeFromUtf8(wchar_t* a_dst, int a_size, const char* a_src)
{
    return ConvertFromUtf8(a_dst, a_size, a_src);
}

int COsLocale::CopyUnicode2FromUtf8(uint16_t* a_dst, int a_size, const char* a_src)
{
    return ConvertFromUtf8(a_dst, a_size, a_src);
}

int COsLocale::CopyUtf8FromUnicode(char* a_dst, int a_size, const wchar_t* a_src, int a_length)
{
    if (!Clear(a_dst, a_size, a_src)) {
        return 0;
    }
    int written = 0;
    for (int i = 0; HasCharacterAt(a_src, i, a_length); ++i) {
        const auto value = static_cast<uint32_t>(a_src[i]);
        if (!IsCharacter(value)) {
            OS_LOG_ERROR("Illegal character...");
            return written;
        }
        if (written + OsGetUtf8Size(value) >= a_size) {
            OS_LOG_ERROR("Buffer overflow...");
            return 0;
        }
        written += OsUtf8Encode(value, a_dst + written);
    }
    return written;
}

int COsLocale::CopyUtf8FromUnicode2(char* a_dst, int a_size, const uint16_t* a_src, int a_length)
{
    if (!Clear(a_dst, a_size, a_src)) {
        return 0;
    }
    int written = 0;
    int read = 0;
    for (; HasCharacterAt(a_src, read, a_length); ++read) {
        if (OsIsSurrogate(a_src[read])) {
            OS_LOG_SEVERE("Illegal character...");
            break;
        }
        if (written + OsGetUtf8Size(a_src[read]) >= a_size) {
            OS_LOG_SEVERE("Buffer overflow...");
            break;
        }
        written += OsUtf8Encode(a_src[read], a_dst + written);
    }
    return read;
}

int COsLocale::GetUtf8LengthFromUnicode(const wchar_t* a_src, int a_length)
{
    int bytes = 0;
    for (int i = 0; a_src != nullptr && HasCharacterAt(a_src, i, a_length); ++i) {
        const auto value = static_cast<uint32_t>(a_src[i]);
        if (!IsCharacter(value)) {
            OS_LOG_SEVERE("Illegal character...");
            break;
        }
        bytes += OsGetUtf8Size(value);
    }
    return bytes;
}

int COsLocale::CopyUnicodeFromMultibyte(wchar_t* a_dst, int a_size, const char* a_src)
{
    if (!Clear(a_dst, a_size, a_src)) {
        return 0;
    }
    const size_t count = std::mbstowcs(a_dst, a_src, a_size - 1);
    if (count == static_cast<size_t>(-1)) {
        OS_LOG_ERROR("mbstowcs failed <%s>", a_src);
        return 0;
    }
    return static_cast<int>(count) + 1;
}

int COsLocale::CopyUnicodeFromString(wchar_t* a_dst, int a_size, const char* a_src)
{
    const int count = CopyUnicodeFromMultibyte(a_dst, a_size, a_src);
    return count == 1 ? 0 : count; // 1 is only the NUL: return 0 for an empty string
}

int COsLocale::CopyMultibyteFromUnicode(char* a_dst, int a_size, const wchar_t* a_src)
{
    if (!Clear(a_dst, a_size, a_src)) {
        return 0;
    }
    const size_t count = std::wcstombs(a_dst, a_src, a_size - 1);
    if (count == static_cast<size_t>(-1)) {
        OS_LOG_ERROR("wcstombs failed <%s>", ConvertToUtf8(a_src).c_str());
        return 0;
    }
    return static_cast<int>(count) + 1;
}

int COsLocale::CopyStringFromUnicode(char* a_dst, int a_size, const wchar_t* a_src)
{
    const int count = CopyMultibyteFromUnicode(a_dst, a_size, a_src);
    return count == 1 ? 0 : count;
}

int COsLocale::CopyStringFromUtf8(char* a_dst, int a_size, const char* a_src)
{
    const int count = CopyText(a_dst, a_size, a_src);
    return count == 1 ? 0 : count;
}

int COsLocale::CopyUtf8FromString(char* a_dst, int a_size, const char* a_src)
{
    return CopyStringFromUtf8(a_dst, a_size, a_src);
}

int COsLocale::CopyStringFromMultibyte(char* a_dst, int a_size, const char* a_src)
{
    return CopyText(a_dst, a_size, a_src);
}

int COsLocale::CopyMultibyteFromString(char* a_dst, int a_size, const char* a_src)
{
    return CopyText(a_dst, a_size, a_src);
}
