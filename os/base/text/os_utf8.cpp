// Encodes and decodes single characters in UTF-8.

#include "os/base/text/os_utf8.h"

#include <bit>

int OsUtf8Decode(const char* a_text, uint32_t* a_codePoint)
{
    const auto lead = static_cast<uint8_t>(a_text[0]);
    if (lead < 0x80) {
        *a_codePoint = lead;
        return 1;
    }
    const int bytes = std::countl_one(lead);
    if (bytes == 1 || bytes > OS_UTF8_MAXBYTES) {
        return 0;
    }
    uint32_t value = lead & (0x7F >> bytes);
    for (int i = 1; i < bytes; ++i) {
        const auto next = static_cast<uint8_t>(a_text[i]);
        if ((next & 0xC0) != 0x80) {
            return 0;
        }
        value = value << 6 | (next & 0x3F);
    }
    *a_codePoint = value;
    return bytes;
}

int OsGetUtf8Size(uint32_t a_codePoint)
{
    // Two bytes can contain 11 bits of a character, and each further byte adds 5 bits.
    return a_codePoint < 0x80 ? 1 : (static_cast<int>(std::bit_width(a_codePoint)) + 3) / 5;
}

int OsUtf8Encode(uint32_t a_codePoint, char* a_bytes)
{
    const int bytes = OsGetUtf8Size(a_codePoint);
    if (bytes == 1) {
        a_bytes[0] = static_cast<char>(a_codePoint);
        return 1;
    }
    for (int i = bytes - 1; i > 0; --i) {
        a_bytes[i] = static_cast<char>(0x80 | (a_codePoint & 0x3F));
        a_codePoint >>= 6;
    }
    a_bytes[0] = static_cast<char>(0xFF00 >> bytes | a_codePoint);
    return bytes;
}
