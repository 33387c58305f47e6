// Folders that shall be there, and files that shall be gone, whoever sees to it. Nobody asks
// whether it was done: who needs the folder finds out, and what stays does no harm.

#pragma once

#include <string>

void OsNeedFolder(const std::string& a_folder);
void OsDropFile(const std::string& a_file);
void OsDropFiles(const std::string& a_pattern);
void OsDropFolder(const std::string& a_folder); // with all that is in it
