// Functions that create folders and delete files without returning errors, for callers that
// continue in any case.

#pragma once

#include <string>

void OsNeedFolder(const std::string& a_folder); // also creates missing parent folders
void OsDropFile(const std::string& a_file);
void OsDropFiles(const std::string& a_pattern); // deletes all files that match the pattern
void OsDropFolder(const std::string& a_folder); // also deletes everything in the folder
