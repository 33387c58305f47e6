// Finds out what is at a name or address that somebody gives for a network scanner.

#pragma once

#include <string>

// Ports of 0 are those of the model.
struct OsScannerPlace {
    std::string host;
    int lockPortOut = 0;
    int lockPortIn = 0;
    int eventPortIn = 0;
};

// Asks the scanner there for its lock, and gives the <device> of the installed model that it
// belongs to; empty when there is none.
std::string OsUsbDiscover(const OsScannerPlace& a_place);
