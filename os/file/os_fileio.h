// Functions that read, truncate and close files by their file descriptors.

#pragma once

#include <cstddef>

#include "os/base/os_fd.h"

// Reads a_count bytes, or fewer if the file ends before that. *a_read receives the number of bytes.
// Returns false and sets errno after an error.
bool OsReadAll(int a_fd, void* a_buffer, size_t a_count, size_t* a_read);
// Truncates a file to 0 bytes. Does nothing for a device file, such as /dev/null. Returns false and
// sets errno after an error.
bool OsTruncateFileToZero(int a_fd);
// Closes the file. Returns false and sets errno if written data could not be stored. Returns true
// if no file is open.
bool OsCloseFile(OsFd& a_file);
