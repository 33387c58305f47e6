// Is the maker's scanner service there, and does this driver use it?

#pragma once

enum EOSSCANNERSERVICE : unsigned {
    OS_SCANNERSERVICE_NONE = 0,    // the driver looks for its scanner itself
    OS_SCANNERSERVICE_OFFLINE = 1, // it is to be used, but doesn't run
    OS_SCANNERSERVICE_ONLINE = 2,
};

// Decided once for the process, but for whether the service runs. a_isNotExcluded may be null; it
// is false for models that use the service in a way of their own.
EOSSCANNERSERVICE OsScannerServiceState(bool* a_isNotExcluded = nullptr);

// Starts the service's part for this user if it is missing. Waits a moment until it is up.
void OsStartScannerServiceDesktop();
