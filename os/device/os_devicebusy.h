// Whether somebody works with a scanner.

#pragma once

#include <string>

// 1: a process holds the lock file of a scanner in the folder, which is a model's "device" folder
// or, without a name, our own; 0: none does; -1: there is no such folder.
int OsUsbIsBusy(const char* a_folder);
bool OsUsbIsLocked(const std::string& a_path); // one of these files; it disturbs nobody
