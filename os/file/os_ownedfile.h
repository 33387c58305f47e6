// Reads the content and the owner of a file in a single step. In a folder that all users can write
// to, another user could replace the file between two separate steps.

#pragma once

#include <string>
#include <sys/types.h>

#include "os/base/os_status.h"

// Reads a complete file into *a_text, and the user ID of its owner into *a_owner. If
// a_lockTimeoutMs is 0 or more, locks the first byte of the file, and waits up to this time for the
// lock.
//
// For security, a process that runs as root can't read a .buttons file of root that other users can
// change or replace (see OsIsProtectedFile), because such a file names programs to start.
EOSSTS OsReadFileAndOwner(const std::string& a_path, int a_lockTimeoutMs, std::string* a_text,
                          uid_t* a_owner);
