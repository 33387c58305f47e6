// The driver's own configuration keys, in the format that OsServicesStart requires.

#pragma once

#include <string>

// Returns the argument for OsServicesStart: an XML text with the addresses of static tables, which
// contain the names and default values of the configuration keys.
std::string DrvCreateOsServicesArguments();
