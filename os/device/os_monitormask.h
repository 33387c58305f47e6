// What the device monitor of this process looks for.

#pragma once

#include <atomic>

enum EOSMONITORMASK : unsigned {
    OS_MONITORMASK_NONE = 0,
    OS_MONITORMASK_USB = 1,      // scanners on the cable
    OS_MONITORMASK_DNS = 2,      // scanners that announce themselves in the network
    OS_MONITORMASK_STATICIP = 4, // scanners at an address that somebody has configured
    OS_MONITORMASK_FORCED = 8,   // by whoever configures it: all platforms take it as it is
};

// 0 in every process but the scanner service.
inline std::atomic<unsigned> g_osMonitorMask = OS_MONITORMASK_NONE;

// As it is configured, and only what the installed models can do.
unsigned OsChooseMonitorMask();
