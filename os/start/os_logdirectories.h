// Deletes old log folders. Each start of the driver creates a new log folder, whose name consists
// of "log." and the time.

#pragma once

#include <string>

// Marks a log folder as used, so that no process deletes it. The mark remains until
// OsLogDirectoriesStop is called or the process ends. If a_logDirectory is inside the log folder of
// another process, marks that folder.
//
// With a_clean = true, also starts a thread that deletes old log folders in the same parent folder.
// It keeps the a_keep newest folders and all folders that are marked as used.
void OsLogDirectoriesStart(const std::string& a_logDirectory, long a_keep, bool a_clean);
void OsLogDirectoriesStop();
