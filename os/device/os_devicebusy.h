// Lock files, which show that a process uses a scanner or is running.

#pragma once

#include <string>

#include "os/base/os_status.h"

class COsFile;

// Returns 1 if a process uses a scanner that has its lock file in a_lockFileFolder, 0 if none does,
// and -1 if the folder can't be read. a_lockFileFolder is the "device" folder of a model. If it is
// null or empty, the folder of this library's model is used.
int OsIsAnyScannerInUse(const char* a_lockFileFolder);
// Returns true if a process has locked the lock file a_path. Doesn't lock the file to find out, so
// it doesn't disturb other processes.
bool OsIsLockFileHeld(const std::string& a_path);

// Creates the lock file a_path if necessary, and locks it. Waits up to a_timeoutMs, then returns
// OS_STS_BUSY if another process still has the lock. The file stays locked until a_lockFile is
// closed. If you want to delete the file, do so before you close it.
EOSSTS OsAcquireLockFile(COsFile& a_lockFile, const std::string& a_path, int a_timeoutMs);
