// Is the maker's scanner service there, and does this driver use it?

#pragma once

enum EOSSCANNERSERVICE : unsigned {
    OS_SCANNERSERVICE_NONE = 0,    // the driver looks for its scanner itself
    OS_SCANNERSERVICE_OFFLINE = 1, // it is to be used, but doesn't run
    OS_SCANNERSERVICE_ONLINE = 2,
};

// Decided once for the process. a_isNotExcluded may be null; it is false for models that use the
// service in a way of their own.
bool OsUsesScannerService(bool* a_isNotExcluded = nullptr);
// The same, and whether the service runs. One that is just starting is waited for.
EOSSCANNERSERVICE OsScannerServiceState();

// Starts the service's part for this user if it is missing, and waits a moment until it is up.
void OsStartScannerServiceDesktop();
