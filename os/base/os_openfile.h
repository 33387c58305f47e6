// Links in folders that everybody may write. Anybody can put one there that leads a program with
// more rights to a file of its own: it counts only when root made it, the user of this process, or
// whom the folder belongs to.

#pragma once

#include <string>

#include "os/base/os_fd.h"

// As open does, with O_CLOEXEC. What lies behind a link that doesn't count can't be opened; a new
// file takes the place of such a link.
OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode = 0);
// Whether a link that doesn't count is on the way to a_path, or a_path itself: the log tells.
bool OsIsBehindForeignLink(std::string a_path);
