// The functions of COsString that create GUIDs and convert them to and from text.

#include <cctype>
#include <cstring>
#include <sys/random.h>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"

namespace {

// Converts between the binary fields of a GUID and its text in groups of 8, 4, 4, 4 and 12 digits,
// with optional braces. StrToGuid checks the whole text before it converts any digits, and
// StrCreateGuid fills a GUID with random bytes and passes it to StrFromGuid if text is wanted.
constexpr size_t s_guidLength = 36; // in characters, without braces

// Returns whether a GUID has a dash at this position. All other characters are hexadecimal digits.
bool IsDashPosition(size_t a_position)
{
    return a_position == 8 || a_position == 13 || a_position == 18 || a_position == 23;
}

} // namespace

bool COsString::StrFromGuid(char* a_dst, size_t a_size, const GUID* a_guid, bool a_braces)
{
    if (a_dst == nullptr || a_size == 0 || a_guid == nullptr) {
        OS_LOG_SEVERE("null argument...");
        return false;
    }
    const uint8_t* bytes = a_guid->data4;
    return SStrPrintf(a_dst, a_size, "%s%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x%s",
                      a_braces ? "{" : "", a_guid->data1, a_guid->data2, a_guid->data3, bytes[0],
                      bytes[1], bytes[2], bytes[3], bytes[4], bytes[5], bytes[6], bytes[7],
                      a_braces ? "}" : "") > 0;
}

bool COsString::StrToGuid(GUID* a_guid, const char* a_text, bool a_braces)
{
    if (a_guid == nullptr || a_text == nullptr) {
        OS_LOG_SEVERE("null argument...");
        return false;
    }
    *a_guid = {};
    const size_t first = a_braces ? 1 : 0;
    const size_t length = s_guidLength + 2 * first;
    const std::string_view text = a_text;
    // The length is checked first, so front, back and the indexes below stay within the text.
    bool isShaped =
        text.size() == length && (!a_braces || (text.front() == '{' && text.back() == '}'));
    for (size_t i = 0; isShaped && i < s_guidLength; ++i) {
        isShaped = !IsDashPosition(i) || text[first + i] == '-';
    }
    if (!isShaped) {
        OS_LOG_DEBUG("invalid guid, not %zu characters...<%s>", length, a_text);
        return false;
    }
    // The digits must be checked here because StrToHex reports no errors: it stops at a wrong
    // character and skips a leading "0x". A failure leaves the GUID all zero.
    for (size_t i = 0; i < s_guidLength; ++i) {
        if (!IsDashPosition(i) && std::isxdigit(static_cast<uint8_t>(text[first + i])) == 0) {
            OS_LOG_DEBUG("invalid guid at %zu...<%s>", first + i, a_text);
            return false;
        }
    }
    const char* digits = a_text + first;
    a_guid->data1 = StrToHex(digits, 8);
    // Offset 9 skips eight digits and a dash; offset 14 skips four more digits and another dash.
    a_guid->data2 = static_cast<uint16_t>(StrToHex(digits + 9, 4));
    a_guid->data3 = static_cast<uint16_t>(StrToHex(digits + 14, 4));
    for (size_t i = 0; i < sizeof(a_guid->data4); ++i) {
        // Byte 1 is read at 19 + 2 = 21, and byte 2 at 20 + 4 = 24, just past the dash at 23.
        const size_t at = i < 2 ? 19 + 2 * i : 20 + 2 * i; // a dash follows the second byte
        a_guid->data4[i] = static_cast<uint8_t>(StrToHex(digits + at, 2));
    }
    return true;
}

// Creates a random GUID (version 4).
bool COsString::StrCreateGuid(char* a_dst, size_t a_size, GUID* a_guid, bool a_braces)
{
    GUID guid{};
    if (getrandom(&guid, sizeof(guid), 0) != sizeof(guid)) {
        return false;
    }
    // Sets the top four bits to the version, so 0x1234 becomes 0x4234.
    guid.data3 = static_cast<uint16_t>((guid.data3 & 0x0FFF) | 0x4000);
    // Sets the top two bits to the variant 10, so 0xFF becomes 0xBF.
    guid.data4[0] = static_cast<uint8_t>((guid.data4[0] & 0x3F) | 0x80);
    if (a_guid != nullptr) {
        *a_guid = guid;
    }
    // Without a buffer for the text, creating the binary GUID is enough for success.
    return a_dst == nullptr || a_size == 0 || StrFromGuid(a_dst, a_size, &guid, a_braces);
}
