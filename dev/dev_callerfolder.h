// Where the driver leaves files for the program that has called it: long replies, and pages.

#pragma once

#include <string>

// Others may have the same log folder, so each process has one of its own in it. Who has brought a
// log folder finds all there.
std::string DevCallerFolder();
std::string DevCallerFile(const std::string& a_name); // in it; the folder is there now
void DevDropCallerFolders();                          // of processes that have ended
