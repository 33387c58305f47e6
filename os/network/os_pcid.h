// What tells this computer from all others, for scanners that serve several.

#pragma once

#include <string>

std::string OsPcIdFile(); // shared by all programs that use scanners
// Made when somebody asks for the first time. Empty when it can be neither read nor kept.
std::string OsPcId(const std::string& a_file = OsPcIdFile());
