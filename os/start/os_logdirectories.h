// Deletes old log folders. Each start of the driver creates a new log folder, whose name consists
// of "log.", the time and the process id.

#pragma once

#include <string>

// Marks a log folder as used, so that no process deletes it. The mark remains until
// OsUnlockLogFolder is called or the process ends. If a_logFolder is inside the log folder of
// another process, only marks that folder.
//
// With a_deletesOldFolders = true, also starts a thread that deletes old log folders in the same
// parent folder. It keeps the a_keptFolderCount newest folders and all folders that are marked as
// used.
void OsLockLogFolder(const std::string& a_logFolder, long a_keptFolderCount,
                     bool a_deletesOldFolders);
void OsUnlockLogFolder();
