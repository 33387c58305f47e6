// The functions of COsString that convert numbers and pointers to and from text.

#include "os/base/text/os_cosstring.h"

#include <algorithm>
#include <array>
#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "os/base/os_coslog.h"

namespace {

// Converts integers and pointers to decimal or hexadecimal text and reads hexadecimal text back.
// The parsing functions share ParseHex, which looks up each character in a table built at compile
// time, and the 32-bit and 64-bit formatting functions share FormatNumber.
constexpr uint8_t s_noDigit = 255;

constexpr std::array<uint8_t, 256> CreateHexDigitTable()
{
    std::array<uint8_t, 256> digits{};
    digits.fill(s_noDigit);
    for (uint8_t digit = 0; digit < 16; ++digit) {
        digits["0123456789abcdef"[digit]] = digit;
        digits["0123456789ABCDEF"[digit]] = digit;
    }
    return digits;
}
constexpr std::array<uint8_t, 256> s_hexDigits = CreateHexDigitTable();

// Reads a hexadecimal number. If it has too many digits for its type, only the last digits are
// used.
template <class Number>
Number ParseHex(const char* a_text, size_t a_count = SIZE_MAX)
{
    // The prefix isn't counted in a_count, so "0x12" with a count of 2 gives 0x12.
    if (a_text[0] == '0' && (a_text[1] == 'x' || a_text[1] == 'X')) {
        a_text += 2;
    }
    Number value = 0;
    for (; a_count != 0; --a_count, ++a_text) {
        const uint8_t digit = s_hexDigits[static_cast<uint8_t>(*a_text)];
        // The terminator has no digit value either, so it ends the loop when a_count is larger
        // than the text.
        if (digit == s_noDigit) {
            break;
        }
        // Each shift drops the highest digit once the type is full: "123456789" read as 32 bits
        // gives 0x23456789.
        value = (value << 4) | digit;
    }
    return value;
}

// Takes the number twice, because decimal needs the signed value and hexadecimal the bits in the
// width of the caller's type.
char* FormatNumber(int64_t a_value, uint64_t a_bits, char* a_dst, size_t a_size, int a_radix)
{
    switch (a_radix) {
    case 10:
        snprintf(a_dst, a_size, "%" PRId64, a_value);
        break;
    case 16:
        snprintf(a_dst, a_size, "%" PRIx64, a_bits);
        break;
    default:
        OS_LOG_SEVERE("SStrFromNum failed (must be 10 or 16)...<%.*s>",
                      static_cast<int>(strnlen(a_dst, a_size)), a_dst);
        OsStrCopyOrTruncate(a_dst, a_size, "@@@");
    }
    return a_dst;
}

} // namespace

char* COsString::SStrFromNum(int32_t a_value, char* a_dst, size_t a_size, int a_radix)
{
    if (a_dst == nullptr || a_size == 0) {
        OS_LOG_SEVERE("SStrFromNum failed...%p %zu", a_dst, a_size);
        return nullptr;
    }
    // The cast to 32 bits keeps the sign from spreading into the upper half: -1 gives "ffffffff",
    // not sixteen digits.
    return FormatNumber(a_value, static_cast<uint32_t>(a_value), a_dst, a_size, a_radix);
}

char* COsString::SStrFromNum64(int64_t a_value, char* a_dst, size_t a_size, int a_radix)
{
    if (a_dst == nullptr || a_size == 0) {
        OS_LOG_SEVERE("SStrFromNum64 failed...%p %zu", a_dst, a_size);
        return nullptr;
    }
    return FormatNumber(a_value, static_cast<uint64_t>(a_value), a_dst, a_size, a_radix);
}

char* COsString::SMbsFromNum(int32_t a_value, char* a_dst, size_t a_size, int a_radix)
{
    return SStrFromNum(a_value, a_dst, a_size, a_radix);
}

int COsString::PtrToStr(char* a_dst, int a_size, const void* a_pointer)
{
    constexpr int digits = 2 * sizeof(a_pointer);
    if (a_dst == nullptr || a_size <= 0) {
        OS_LOG_SEVERE("PtrToStr failed...%p %d", a_dst, a_size);
        return 0;
    }
    // The text has a fixed width of two digits per byte, so 8-byte pointers need a buffer of at
    // least 17 characters, including the terminator.
    if (a_size <= digits) {
        OS_LOG_SEVERE("a_lValueSizeInBytes too small...");
        a_dst[0] = 0;
        return 0;
    }
    return snprintf(a_dst, a_size, "%0*" PRIxPTR, digits, reinterpret_cast<uintptr_t>(a_pointer));
}

uint32_t COsString::StrToFastHex(const char* a_text) { return ParseHex<uint32_t>(a_text); }

uintptr_t COsString::StrToFastHexIntPtr(const char* a_text) { return ParseHex<uintptr_t>(a_text); }

uint64_t COsString::StrToFastHex64(const char* a_text) { return ParseHex<uint64_t>(a_text); }

uint32_t COsString::StrToHex(const char* a_text, size_t a_count)
{
    return ParseHex<uint32_t>(a_text, a_count);
}

uintptr_t COsString::StrToHexIntPtr(const char* a_text, size_t a_count)
{
    return ParseHex<uintptr_t>(a_text, a_count);
}

// Skips all leading digits and checks that the text ends there. An empty text therefore counts as
// a number, and a sign or a space doesn't.
bool COsString::IsNum(const char* a_text) { return a_text[std::strspn(a_text, "0123456789")] == 0; }
