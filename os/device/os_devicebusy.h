// Lock files, which show that a process uses a scanner or is running.

#pragma once

#include <string>

#include "os/base/os_status.h"

class COsFile;

// Returns 1 if a process uses a scanner of a model, 0 if none does, and -1 after a failure.
// a_lockFileFolder is the "device" folder of the model. If it is null or empty, this driver's model
// is checked.
int OsIsAnyScannerInUse(const char* a_lockFileFolder);
// Returns true if a process has locked the lock file a_path. Doesn't lock the file to find out, so
// it doesn't disturb other processes.
bool OsIsLockFileHeld(const std::string& a_path);

// Creates the lock file a_path if necessary, and locks it until a_lockFile is closed. Returns
// OS_STS_BUSY if another process still has the lock after a_timeoutMs. If you want to delete the
// file, do so before you close it.
EOSSTS OsAcquireLockFile(COsFile& a_lockFile, const std::string& a_path, int a_timeoutMs);
