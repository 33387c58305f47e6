// Which scanners this process monitors.

#pragma once

#include <atomic>

enum EOSMONITORMASK : unsigned {
    OS_MONITORMASK_NONE = 0,
    OS_MONITORMASK_USB = 1,      // scanners that are connected through USB
    OS_MONITORMASK_DNS = 2,      // scanners that announce themselves in the network
    OS_MONITORMASK_STATICIP = 4, // scanners at configured addresses
    OS_MONITORMASK_FORCED = 8,   // must be set in a configured mask, otherwise the mask is ignored
};

// The scanners that this process monitors, as a combination of EOSMONITORMASK. Only the scanner
// service sets this; it is 0 in all other processes.
inline std::atomic<unsigned> g_osScannerSearches = OS_MONITORMASK_NONE;

// Returns which scanners the scanner service should monitor, as a combination of EOSMONITORMASK.
// This is the configured mask without OS_MONITORMASK_FORCED. If no mask is configured, or if no
// installed model supports the network, returns OS_MONITORMASK_USB.
unsigned OsGetScannerKindsToMonitor();
