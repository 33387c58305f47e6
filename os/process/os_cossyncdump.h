// Reports about events and mutexes, written into the log folder for whoever hunts a hang.

#pragma once

#include <string>

#include "os/process/os_cossyncgroup.h"

const char* OsSyncTypeName(uint64_t a_type);

// The layout of the shared files, as this program has it.
void OsSyncDumpLayout();
// What stands in one of them; each report has a file of its own. The group may be null.
void OsSyncDumpShare(const OsSyncGroup* a_group, const std::string& a_path, const char* a_tag);
