// The functions of COsMem that convert bytes to text and back: percent encoding, Base64, and the
// simple scrambling of HashString.

#include <array>
#include <cctype>
#include <cstring>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"

namespace {

constexpr const char* s_alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr const char* s_urlSafeAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr uint8_t s_illegal = 255;

// Creates the table for decoding Base64, which accepts both the standard and the URL-safe alphabet.
constexpr std::array<uint8_t, 256> CreateSextetTable()
{
    std::array<uint8_t, 256> sextets{};
    sextets.fill(s_illegal);
    for (uint8_t i = 0; i < 64; ++i) {
        sextets[static_cast<uint8_t>(s_alphabet[i])] = i;
        sextets[static_cast<uint8_t>(s_urlSafeAlphabet[i])] = i;
    }
    return sextets;
}
constexpr std::array<uint8_t, 256> s_sextets = CreateSextetTable();

// Returns true only for ASCII letters and digits, regardless of the locale.
bool IsLetterOrDigit(unsigned char a_byte) { return a_byte < 0x80 && std::isalnum(a_byte) != 0; }

void StoreLength(int* a_length, const unsigned char* a_begin, const unsigned char* a_end)
{
    if (a_length != nullptr) {
        *a_length = static_cast<int>(a_end - a_begin);
    }
}

bool LogIfTooSmall(int64_t a_needed, int a_size, int a_sourceLength)
{
    if (a_needed > a_size) {
        OS_LOG_ERROR("destination is too small...%d %d", a_size, a_sourceLength);
    }
    return a_needed > a_size;
}

// Scrambles a_text if a_direction is 1, and restores it if a_direction is -1.
void Scramble(char* a_text, int a_direction)
{
    constexpr int first = ' ';
    constexpr int count = '~' - first + 1;
    for (int i = 0; a_text[i] != 0; ++i) {
        if (a_text[i] >= first && a_text[i] < first + count) {
            const int distance = (17 + 31 * (i % count)) % count;
            const int moved = a_text[i] - first + count + a_direction * distance;
            a_text[i] = static_cast<char>(first + moved % count);
        }
    }
}

} // namespace

int COsMem::ConvertToUri(unsigned char* a_destination, int a_size, int* a_length,
                         const unsigned char* a_source, int a_sourceLength)
{
    if (LogIfTooSmall(int64_t{3} * a_sourceLength + 1, a_size, a_sourceLength)) {
        return OS_STS_NOROOM;
    }
    std::memset(a_destination, 0, a_size);
    unsigned char* next = a_destination;
    for (int i = 0; i < a_sourceLength; ++i) {
        const unsigned char byte = a_source[i];
        if (IsLetterOrDigit(byte)) {
            *next++ = byte;
        } else {
            *next++ = '%';
            *next++ = "0123456789ABCDEF"[byte >> 4];
            *next++ = "0123456789ABCDEF"[byte & 15];
        }
    }
    StoreLength(a_length, a_destination, next);
    return OS_STS_SUCCESS;
}

int COsMem::ConvertFromUri(unsigned char* a_destination, int a_size, int* a_length,
                           const unsigned char* a_source, int a_sourceLength)
{
    if (LogIfTooSmall(a_sourceLength, a_size, a_sourceLength)) {
        return OS_STS_NOROOM;
    }
    std::memset(a_destination, 0, a_size);
    unsigned char* next = a_destination;
    for (int i = 0; i < a_sourceLength; ++i) {
        const auto* text = reinterpret_cast<const char*>(a_source + i);
        if (i + 2 < a_sourceLength && text[0] == '%' && std::isxdigit(a_source[i + 1]) != 0 &&
            std::isxdigit(a_source[i + 2]) != 0) {
            *next++ = static_cast<unsigned char>(COsString::StrToHex(text + 1, 2));
            i += 2;
        } else {
            *next++ = a_source[i];
        }
    }
    StoreLength(a_length, a_destination, next);
    return OS_STS_SUCCESS;
}

int COsMem::ConvertToBase64(unsigned char* a_destination, int a_size, int* a_length,
                            const unsigned char* a_source, int a_sourceLength, bool a_urlSafe)
{
    if (a_destination == nullptr || a_size <= 0 || a_length == nullptr || a_source == nullptr ||
        a_sourceLength < 0) {
        OS_LOG_ERROR("bad argument...");
        return OS_STS_FAILED;
    }
    std::memset(a_destination, 0, a_size);
    *a_length = 0;
    if (a_sourceLength == 0) {
        return OS_STS_SUCCESS;
    }
    const int64_t textLength = (int64_t{a_sourceLength} + 2) / 3 * 4;
    if (textLength >= a_size) {
        OS_LOG_ERROR("destination overflow...%d %d", a_size, a_sourceLength);
        return OS_STS_FAILED;
    }
    const char* alphabet = a_urlSafe ? s_urlSafeAlphabet : s_alphabet;
    unsigned char* next = a_destination;
    for (int i = 0; i < a_sourceLength; i += 3) {
        const int left = a_sourceLength - i;
        const unsigned group = a_source[i] << 16 | (left > 1 ? a_source[i + 1] << 8 : 0) |
                               (left > 2 ? a_source[i + 2] : 0);
        *next++ = alphabet[group >> 18];
        *next++ = alphabet[group >> 12 & 63];
        *next++ = left > 1 ? alphabet[group >> 6 & 63] : '=';
        *next++ = left > 2 ? alphabet[group & 63] : '=';
    }
    StoreLength(a_length, a_destination, next);
    return OS_STS_SUCCESS;
}

int COsMem::ConvertFromBase64(unsigned char* a_destination, int a_size, int* a_length,
                              const unsigned char* a_source, int a_sourceLength)
{
    if (a_destination == nullptr || a_size <= 0 || a_length == nullptr || a_source == nullptr) {
        OS_LOG_ERROR("bad argument...%p %d %p %p", a_destination, a_size,
                     static_cast<void*>(a_length), a_source);
        return OS_STS_FAILED;
    }
    if (a_sourceLength < 0 || a_sourceLength % 4 != 0) {
        OS_LOG_ERROR("length is no multiple of 4...%d", a_sourceLength);
        return OS_STS_FAILED;
    }
    std::memset(a_destination, 0, a_size);
    *a_length = 0;
    unsigned char* next = a_destination;
    unsigned bits = 0;
    // The data ends at the first "=". If the last bits before it don't form a complete byte, they
    // are padding.
    for (int i = 0; i < a_sourceLength && a_source[i] != '='; ++i) {
        const uint8_t sextet = s_sextets[a_source[i]];
        if (sextet == s_illegal) {
            OS_LOG_ERROR("illegal character...Base64-%d", a_source[i]);
            return OS_STS_FAILED;
        }
        bits = bits << 6 | sextet;
        if (i % 4 == 0) {
            continue; // the first six bits of a group don't complete a byte
        }
        if (next == a_destination + a_size) {
            OS_LOG_ERROR("destination overflow...%d %d", a_size, a_sourceLength);
            return OS_STS_FAILED;
        }
        *next++ = static_cast<unsigned char>(bits >> (6 - 2 * (i % 4)));
    }
    StoreLength(a_length, a_destination, next);
    return OS_STS_SUCCESS;
}

void COsMem::HashString(char* a_text) { Scramble(a_text, 1); }

void COsMem::UnhashString(char* a_text) { Scramble(a_text, -1); }
