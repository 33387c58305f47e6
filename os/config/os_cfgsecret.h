// Recognizes configuration values that must remain secret, such as passwords. Code that shows or
// sends configuration values replaces the secret ones by g_osCfgSecret.

#pragma once

#include <string_view>

#include "os/base/text/os_strlower.h"

inline constexpr std::string_view g_osCfgSecret = "********"; // shown instead of a value

// Returns whether the value of this key is secret.
inline bool OsCfgIsSecret(std::string_view a_key)
{
    const std::string key = OsStrLower(a_key);
    return key.find("password") != key.npos || key.find("encryptionprofile") != key.npos;
}
