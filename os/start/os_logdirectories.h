// Each start of the driver logs into a folder of its own, "log." and the time. Here the oldest
// of them are deleted, never one that a running process still uses.

#pragma once

#include <string>

// Marks the log folder as used until the process ends or OsLogDirectoriesStop. With a_clean a
// thread then keeps the a_keep newest such folders beside it and deletes the others.
// Call it for every start; a folder inside another start's counts as a use of that one.
void OsLogDirectoriesStart(const std::string& a_logDirectory, long a_keep, bool a_clean);
void OsLogDirectoriesStop();
