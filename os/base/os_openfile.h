// Links in folders that everybody may write. Anybody can put one there that leads a program with
// more rights to a file of its own: it counts only when root or the user of this process made it.

#pragma once

#include <string>

#include "os/base/os_fd.h"

// As open does, with O_CLOEXEC. A link that doesn't count is no file for who reads, and makes place
// for a new file of who writes.
OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode = 0);
// The path behind links in such folders, as far as they count.
std::string OsBehindLinks(std::string a_path);
// Removes the links on the way to a_path, and a_path itself, that don't count.
void OsRemoveForeignLinks(const std::string& a_path);
