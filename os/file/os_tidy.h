// Functions that create folders and delete files without returning errors, for callers that
// continue in any case.

#pragma once

#include <string>

void OsCreateFolderIfMissing(const std::string& a_folder); // also creates missing parent folders
void OsDeleteFile(const std::string& a_file);
void OsDeleteFiles(const std::string& a_pattern); // deletes all files that match the pattern
void OsDeleteFolder(const std::string& a_folder); // also deletes everything in the folder
