// What the system's calls leave to everybody who works on a file descriptor.

#pragma once

#include <cstddef>

#include "os/base/os_fd.h"

// Reads until the count is reached or the file ends. False, with errno, at an error.
bool OsReadAll(int a_fd, void* a_buffer, size_t a_count, size_t* a_read);
// Cuts a file to nothing. Devices have nothing to cut.
bool OsEmptyFile(int a_fd);
// False, with errno, when the system could not bring all that was written to the file.
bool OsCloseFile(OsFd& a_file);
