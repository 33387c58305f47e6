// The database compiler: creates the resources LOOKUP, LABELS and DATABASE of the library
// (scancore.so) from their sources. Only the build uses it.

#pragma once

#include "os/base/os_export.h"

// Compiles the definitions of settings and texts in a folder (.dbc files) to resources (.edres
// files). Returns <status>success</status> or <status>fail</status>. The log contains the reason
// for a failure. The task has this form:
//     <task>
//         <source>folder of the .dbc files</source>
//         <include>folder of db_def.h and os_coslocale.h (default: source folder)</include>
//         <destination>folder for the .edres files</destination>
//         <target>component or product</target>
//     </task>
// The target "component" compiles labels.dbc and lookup.dbc. The target "product" also compiles
// database.dbc. It doesn't need labels.dbc if scancore.so already contains the resource LABELS, nor
// lookup.dbc if scancore.so contains LOOKUP.
extern "C" OS_EXPORT const char* DbcEntry(const char* a_task);
