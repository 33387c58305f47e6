// Converts the profiles of earlier drivers, which were INI files with a section for each setting.

#pragma once

#include <string>
#include <string_view>

// Returns true if a profile's file is an INI file and not XML. a_content is the content of the
// file.
bool DbIsIniProfile(std::string_view a_content);

// Converts the content of an INI file to the XML text of the same profile. Returns an empty string
// if a_iniText isn't a profile.
std::string DbConvertIniProfileToXml(std::string_view a_iniText);
