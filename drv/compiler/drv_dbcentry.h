// The database compiler: creates the resources LOOKUP, LABELS and DATABASE of the library
// (scancore.so) from their sources. Only the build uses it.

#pragma once

#include "os/base/os_export.h"

// Compiles the definitions of settings and texts in a folder (.dbc files) to resources (.edres
// files). Returns <status>success</status> or <status>fail</status>. The task has this form:
//     <task>
//         <source>folder of the .dbc files</source>
//         <include>folder of db_def.h and os_coslocale.h (default: source folder)</include>
//         <destination>folder for the .edres files</destination>
//         <target>component or product</target>
//     </task>
// The target "component" compiles labels.dbc and lookup.dbc. The target "product" also compiles
// database.dbc, and doesn't need the other two files if scancore.so already contains their
// resources.
extern "C" OS_EXPORT const char* DbcEntry(const char* a_task);
