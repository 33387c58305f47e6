// The identifier of this computer. A scanner that several computers share uses it to distinguish
// them.

#pragma once

#include <string>

std::string OsComputerIdPath(); // the default file; all programs share it
// Returns the identifier of this computer, which is stored in the file a_path. If the file contains
// no identifier, creates one. If the new identifier can't be stored, only this process uses it.
std::string OsComputerId(const std::string& a_path = OsComputerIdPath());
