// Functions that write reports about events and mutexes into the log folder. The reports help to
// find out why programs hang.

#pragma once

#include <string>

#include "os/process/os_cossyncgroup.h"

// Returns the name of an EOSSYNCTYPE, such as "Event".
const char* OsSyncGetTypeName(uint64_t a_type);

// Writes the memory layout of OsSyncGroup, as compiled into this program, to the file ossync.txt.
// Two programs can share events and mutexes only if they use the same layout.
void OsSyncWriteLayoutFile();
// Writes the content of a_group to a report file, whose name contains a_fileNamePart. The report
// also shows a_groupPath, the path of the shared file that contains a_group. a_group and
// a_fileNamePart may be null.
void OsSyncWriteGroupReport(const OsSyncGroup* a_group, const std::string& a_groupPath,
                            const char* a_fileNamePart);
