// Formats strings and binary data for PDF files.

#include "pdfras/pdfras_text.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <new>

std::string PdfrasFormat(const char* a_format, ...)
{
    char* text = nullptr;
    va_list args;
    va_start(args, a_format);
    const int length = vasprintf(&text, a_format, args);
    va_end(args);
    // After a failure, text has no defined value, so it must not be freed.
    if (length < 0) {
        throw std::bad_alloc();
    }
    const std::string result(text, static_cast<size_t>(length));
    std::free(text);
    return result;
}

std::string PdfrasFormatHexString(std::string_view a_bytes)
{
    constexpr const char* digits = "0123456789ABCDEF";
    std::string text = "<";
    // As unsigned char, bytes above 127 can't give a negative index. 0xE2 splits into 14 and 2,
    // which gives E2. Empty input gives <>.
    for (const unsigned char byte : a_bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text + '>';
}
