// The identifier of this computer. A scanner that several computers share uses it to distinguish
// them.

#pragma once

#include <string>

std::string OsPcIdFile(); // the default file; all programs share it
// Returns the identifier of this computer from a_file. If the file contains none, creates an
// identifier and stores it. If it can't be stored, it is only valid in this process.
std::string OsPcId(const std::string& a_file = OsPcIdFile());
