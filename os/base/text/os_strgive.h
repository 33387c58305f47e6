// Functions for strings that callers receive in a buffer or pass as a pointer.

#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "os/base/os_status.h"

// Copies a_text to the buffer of a caller. If the text doesn't fit, empties the buffer and returns
// OS_STS_NOROOM.
inline EOSSTS OsStrCopyToBuffer(char* a_buffer, size_t a_size, std::string_view a_text)
{
    if (a_buffer == nullptr || a_size == 0) {
        return OS_STS_BADARGUMENT;
    }
    const bool fits = a_text.size() < a_size;
    *std::copy_n(a_text.data(), fits ? a_text.size() : 0, a_buffer) = '\0';
    return fits ? OS_STS_SUCCESS : OS_STS_NOROOM;
}

// Returns a_text, or a_default if a_text is null.
constexpr const char* OsStrOrDefault(const char* a_text, const char* a_default = "")
{
    return a_text == nullptr ? a_default : a_text;
}
