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

// Requests the lock of a scanner to identify it, and releases the lock again. Returns a <device>
// element with the model and the address of the scanner. Returns an empty string if no scanner
// answers, or if the scanner's model isn't installed.
std::string OsQueryNetworkScannerXml(const OsScannerAddress& a_address);
