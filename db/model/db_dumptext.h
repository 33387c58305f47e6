// Functions that write reports about the database into the log folder.

#pragma once

#include <string>

#include "os/base/os_status.h"

// Formats a line and appends it to a_text. No line break is added. Lines are cut after 511 bytes.
void DbAppendFormattedLine(std::string* a_text, const char* a_format, ...)
    __attribute__((format(printf, 2, 3)));

// Writes a_text to a file in the log folder. The time is added to the name a_fileName.
void DbWriteDumpFile(const char* a_fileName, const std::string& a_text);
