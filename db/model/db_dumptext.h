// Reports about the database for people, written into the log folder.

#pragma once

#include <string>

#include "os/base/os_status.h"

// One line, formatted into 512 bytes.
void DbDumpLine(std::string* a_text, const char* a_format, ...)
    __attribute__((format(printf, 2, 3)));

// The time goes into the file's name, so that no report replaces another.
void DbDumpWrite(const char* a_name, const std::string& a_text);
