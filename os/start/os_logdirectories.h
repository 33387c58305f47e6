// Deletes old log folders. Each start of the driver creates a new log folder, whose name consists
// of "log.", the time and the process id.

#pragma once

#include <string>

// Marks a log folder as used, so that no process deletes it. The mark remains until
// OsReleaseLogFolderLock is called or the process ends.
//
// With a_deletesOldFolders = true, also starts a thread that deletes old log folders in the same
// parent folder. The thread keeps the a_keptFolderCount newest folders and all folders that are
// marked as used.
//
// If a_logFolder is inside the log folder of another process, the function marks the log folder of
// the other process instead, and never deletes old folders.
void OsLockLogFolder(const std::string& a_logFolder, long a_keptFolderCount,
                     bool a_deletesOldFolders);
void OsReleaseLogFolderLock();
