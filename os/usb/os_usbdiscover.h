// Identifies the scanner at a name or address that a user has entered.

#pragma once

#include <string>

// The address of a network scanner. If a port is 0, the default port of the model is used.
struct OsScannerAddress {
    std::string host;
    int lockPortOut = 0;
    int lockPortIn = 0;
    int eventPortIn = 0;
};

// Identifies a scanner by its reply to a lock request, and then releases the lock. Returns a
// <device> element with the model and the address of the scanner. Returns an empty string if no
// scanner answers, or if the scanner's model isn't installed.
std::string OsQueryNetworkScannerXml(const OsScannerAddress& a_address);
