// Percent-encoding for texts in the web API of scanners.

#pragma once

#include <cstring>
#include <string>

#include "os/base/memory/os_cosmem.h"

// Percent-encodes all characters of a text except letters and digits.
inline std::string OsPercentEncode(const std::string& a_text)
{
    std::string uri(3 * a_text.size() + 1, '\0');
    int length = 0;
    const auto* source = reinterpret_cast<const unsigned char*>(a_text.data());
    COsMem::ConvertToUri(reinterpret_cast<unsigned char*>(uri.data()), static_cast<int>(uri.size()),
                         &length, source, static_cast<int>(a_text.size()));
    uri.resize(static_cast<size_t>(length));
    return uri;
}

// Decodes a percent-encoded text. The result ends at the first NUL.
inline std::string OsPercentDecode(const std::string& a_uri)
{
    std::string text(a_uri.size() + 1, '\0');
    int length = 0;
    const auto* source = reinterpret_cast<const unsigned char*>(a_uri.data());
    COsMem::ConvertFromUri(reinterpret_cast<unsigned char*>(text.data()),
                           static_cast<int>(text.size()), &length, source,
                           static_cast<int>(a_uri.size()));
    text.resize(std::strlen(text.c_str()));
    return text;
}
