// Whether somebody works with a scanner.

#pragma once

// 1: a process holds the lock file of a scanner in the folder, which is a model's "device" folder
// or, without a name, our own; 0: none does; -1: there is no such folder.
int OsUsbIsBusy(const char* a_folder);
