// Whether somebody works with a scanner.

#pragma once

#include <string>

#include "os/base/os_status.h"

class COsFile;

// 1: a process holds the lock file of a scanner in the folder, which is a model's "device" folder
// or, without a name, our own; 0: none does; -1: there is no such folder.
int OsUsbIsBusy(const char* a_folder);
bool OsUsbIsLocked(const std::string& a_path); // one of these files; it disturbs nobody

// The mark of a process at work: a file that it keeps locked, and deletes in the end. Makes the
// file and waits for the lock; OS_STS_BUSY when another process keeps it.
EOSSTS OsLockMark(COsFile& a_mark, const std::string& a_path, int a_milliseconds);
