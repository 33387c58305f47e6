// Functions that create text for PDF files.

#pragma once

#include <string>
#include <string_view>

// Like sprintf, but returns a string of any length.
std::string PdfrasFormat(const char* a_format, ...) __attribute__((format(printf, 1, 2)));
// Returns a hexadecimal PDF string, such as <0A1B>.
std::string PdfrasFormatHexString(std::string_view a_bytes);
