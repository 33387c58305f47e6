// Converts strings to JSON and back.

#include "os/document/os_jsontext.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "os/base/text/os_utf8.h"

std::string OsJsonQuote(std::string_view a_text)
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

std::string OsJsonCreateStringMember(std::string_view a_name, std::string_view a_value)
{
    return OsJsonQuote(a_name) + ":" + OsJsonQuote(a_value);
}

// Reads an escape sequence such as "u00e4", without its backslash. The value may be only one half
// of a character (a surrogate). Returns false if a_text begins with something else.
static bool ParseUnicodeEscape(std::string_view a_text, uint32_t* a_unit)
{
    if (a_text.size() < 5 || a_text[0] != 'u') {
        return false;
    }
    const char* const end = a_text.data() + 5;
    return std::from_chars(a_text.data() + 1, end, *a_unit, 16).ptr == end;
}

// Appends the character that an escape sequence stands for. a_escapeSequence begins after the
// backslash. Returns the length of the escape sequence, or 0 if it can't be converted.
static size_t AppendUnescaped(std::string_view a_escapeSequence, std::string* a_text)
{
    static constexpr std::string_view s_letters = "\"\\/bfnrt";
    static constexpr std::string_view s_meanings = "\"\\/\b\f\n\r\t";
    const size_t letter =
        a_escapeSequence.empty() ? std::string_view::npos : s_letters.find(a_escapeSequence[0]);
    if (letter != std::string_view::npos) {
        *a_text += s_meanings[letter];
        return 1;
    }
    uint32_t value = 0;
    if (!ParseUnicodeEscape(a_escapeSequence, &value)) {
        return 0;
    }
    size_t length = 5;
    uint32_t second = 0;
    if (value >= 0xD800 && value < 0xDC00 && a_escapeSequence.size() > length &&
        a_escapeSequence[length] == '\\' &&
        ParseUnicodeEscape(a_escapeSequence.substr(length + 1), &second) && second >= 0xDC00 &&
        second < 0xE000) {
        value = 0x10000 + ((value - 0xD800) << 10) + (second - 0xDC00);
        length += 6;
    }
    if (value == 0 || OsIsSurrogate(value)) {
        return 0; // texts can't contain a NUL or half of a character
    }
    char bytes[OS_UTF8_MAXBYTES];
    a_text->append(bytes, OsUtf8Encode(value, bytes));
    return length;
}

std::string OsJsonUnescape(std::string_view a_text)
{
    std::string text;
    while (!a_text.empty()) {
        const size_t plain = std::min(a_text.find('\\'), a_text.size());
        text += a_text.substr(0, plain);
        a_text.remove_prefix(plain);
        if (!a_text.empty()) {
            const size_t length = AppendUnescaped(a_text.substr(1), &text);
            if (length == 0) {
                text += '\\';
            }
            a_text.remove_prefix(1 + length);
        }
    }
    return text;
}
