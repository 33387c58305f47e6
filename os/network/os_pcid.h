// The identifier of this computer. A scanner that several computers share uses it to distinguish
// them.

#pragma once

#include <string>

std::string OsComputerIdPath(); // the default file; all programs share it
// Returns the identifier of this computer from a_path. If the file contains none, creates an
// identifier and stores it. If it can't be stored, it is only valid in this process.
std::string OsComputerId(const std::string& a_path = OsComputerIdPath());
