// Functions that write reports about events and mutexes into the log folder. The reports help to
// find out why programs hang.

#pragma once

#include <string>

#include "os/process/os_cossyncgroup.h"

// Returns the name of an EOSSYNCTYPE, such as "Event".
const char* OsSyncTypeName(uint64_t a_type);

// Writes the memory layout of OsSyncGroup, as compiled into this program, to the file ossync.txt.
// Two programs can share events and mutexes only if they use the same layout.
void OsSyncDumpLayout();
// Writes the content of a_group to a new report file. a_path is the path of the shared file that
// contains a_group, and appears in the report. a_tag becomes part of the report's file name.
// a_group and a_tag may be null.
void OsSyncDumpShare(const OsSyncGroup* a_group, const std::string& a_path, const char* a_tag);
