// Text of PDF files.

#pragma once

#include <string>
#include <string_view>

std::string PdfrasFormat(const char* a_format, ...) __attribute__((format(printf, 1, 2)));
std::string PdfrasHex(std::string_view a_bytes); // between < and >
