// The driver's own configuration keys, in the form in which the services take them.

#pragma once

#include <string>

// What OsServicesStart is given. The table is one for the process.
std::string DrvCfgTable();
