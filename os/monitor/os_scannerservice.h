// Functions that check whether this driver uses the scanner service, and that start the service.

#pragma once

enum EOSSCANNERSERVICE : unsigned {
    OS_SCANNERSERVICE_NONE = 0,    // the driver searches for its scanner itself
    OS_SCANNERSERVICE_OFFLINE = 1, // the driver uses the service, but the service isn't running
    OS_SCANNERSERVICE_ONLINE = 2,  // the driver uses the service, and the service is running
};

// Returns true if this driver uses the scanner service. This is determined only once per process.
//
// *a_canModelUseService receives false if a check has shown that the model can't use the scanner
// service, otherwise true.
bool OsUsesScannerService(bool* a_canModelUseService = nullptr);
// Returns whether this driver uses the scanner service, and whether the service is running. If the
// service is just starting, waits a few seconds for it.
EOSSCANNERSERVICE OsGetScannerServiceState();

// Starts the part of the scanner service that runs on this user's desktop, if it isn't running.
// Gives the new process a moment to start, but doesn't check whether it has succeeded.
void OsStartDesktopScannerService();
