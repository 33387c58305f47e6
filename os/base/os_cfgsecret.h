// Recognizes configuration values that must remain secret, such as passwords. Code that shows or
// sends configuration values replaces the secret ones by g_osHiddenValue.

#pragma once

#include <string_view>

#include "os/base/text/os_strlower.h"

inline constexpr std::string_view g_osHiddenValue = "********"; // shown instead of a value

// Returns true if a_key is the key of a configuration value that must remain secret, such as a
// password.
inline bool OsHasSecretValue(std::string_view a_key)
{
    const std::string key = OsToLower(a_key);
    return key.find("password") != key.npos || key.find("encryptionprofile") != key.npos;
}
