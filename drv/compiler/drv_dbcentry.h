// The database compiler, which makes the library's LOOKUP, LABELS and DATABASE resources from
// their sources. The build calls it; nothing in the product does.

#pragma once

#include "os/base/os_export.h"

// Runs one compilation:
//     <task>
//         <source>folder of the .dbc files</source>
//         <include>folder of db_def.h and os_coslocale.h, if it is another</include>
//         <destination>folder for the .edres files</destination>
//         <target>component or product</target>
//     </task>
// A component has labels.dbc and lookup.dbc. A product has database.dbc, and may do without the
// other two when the library carries their resources already.
// Gives <status>success</status> or <status>fail</status>; the log tells why.
extern "C" OS_EXPORT const char* DbcEntry(const char* a_task);
