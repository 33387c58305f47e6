// Texts for callers: the one way to fill a buffer that a caller hands in.

#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "os/base/os_status.h"

// The whole text, or an empty one and "no room"; never a cut one, nor what the buffer held before.
inline EOSSTS OsStrGive(char* a_buffer, size_t a_size, std::string_view a_text)
{
    if (a_buffer == nullptr || a_size == 0) {
        return OS_STS_BADARGUMENT;
    }
    const bool fits = a_text.size() < a_size;
    *std::copy_n(a_text.data(), fits ? a_text.size() : 0, a_buffer) = '\0';
    return fits ? OS_STS_SUCCESS : OS_STS_NOROOM;
}

// A text that a caller may leave out, as a text that can be read.
constexpr const char* OsStrOr(const char* a_text, const char* a_missing = "")
{
    return a_text == nullptr ? a_missing : a_text;
}
