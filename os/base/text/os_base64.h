// OsEncodeBase64, which encodes bytes in Base64.

#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "os/base/memory/os_cosmem.h"

// Returns the bytes in Base64. Throws std::length_error if there are more than 512 MB.
inline std::string OsEncodeBase64(std::string_view a_bytes)
{
    if (a_bytes.size() > 0x20000000) {
        throw std::length_error("too long for Base64");
    }
    std::string text(a_bytes.size() / 3 * 4 + 8, '\0');
    int length = 0;
    COsMem::ConvertToBase64(reinterpret_cast<unsigned char*>(text.data()),
                            static_cast<int>(text.size()), &length,
                            reinterpret_cast<const unsigned char*>(a_bytes.data()),
                            static_cast<int>(a_bytes.size()), false);
    text.resize(static_cast<size_t>(length));
    return text;
}
