// The profiles of earlier drivers, which were INI files: a section for each setting, named as TWAIN
// names it, with a line for each camera.

#pragma once

#include <string>
#include <string_view>

bool DbIsProfileIni(std::string_view a_file);

// The profile's document that says the same; "" for what is none.
std::string DbConvertProfileIni(std::string_view a_file);
