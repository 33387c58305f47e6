// Files in folders that everybody may write: the next one of a name may be somebody else's.

#pragma once

#include <string>
#include <sys/types.h>

#include "os/base/os_status.h"

// A whole file as COsFile::ReadFile reads it, and the user whose it is.
EOSSTS OsReadOwnedFile(const std::string& a_path, int a_lock, std::string* a_text, uid_t* a_owner);
