// What others must not read in the settings: who shows or sends them leaves its value out.

#pragma once

#include <string_view>

#include "os/base/text/os_strlower.h"

inline constexpr std::string_view g_osCfgSecret = "********"; // stands for the value

inline bool OsCfgIsSecret(std::string_view a_key)
{
    const std::string key = OsStrLower(a_key);
    return key.find("password") != key.npos || key.find("encryptionprofile") != key.npos;
}
