// The database compiler, which makes the library's LOOKUP, LABELS and DATABASE resources from
// their sources. The build calls it; nothing in the product does.

#pragma once

// Runs one compilation:
//     <task>
//         <source>folder of the .dbc files</source>
//         <include>folder of db_def.h and os_coslocale.h; the source's when it isn't
//         there</include> <destination>folder for the .edres files</destination> <target>component:
//         labels and lookup; product: these, when they are there, and the
//             database</target>
//     </task>
// Gives <status>success</status> or <status>fail</status>; the log tells why.
extern "C" const char* DbcEntry(const char* a_task);
