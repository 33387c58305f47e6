// COsMonitorOnline: the lock file that shows that the scanner service is running. The service keeps
// the file locked. If the service crashes, the system releases the lock.

#pragma once

#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"

// Shows other processes whether the scanner service is running. Only the service creates an object
// of this class. Other processes use the static functions.
class COsMonitorOnline {
public:
    ~COsMonitorOnline() { SetOffline(); }

    bool SetOnline(); // returns false if the lock file can't be locked
    void SetOffline();
    bool IsOnline();

    // Returns true if the scanner service is running. If the service is just starting, waits up to
    // 10 seconds until it has locked its lock file.
    static bool IsServiceRunning();
    // Checks the service's lock file without waiting. Returns OS_STS_BUSY if the service is
    // running, and OS_STS_SUCCESS if the lock file exists but isn't locked.
    static EOSSTS TestServiceLock();

private:
    OsMutex m_lock;
    OsPtr<COsFile> m_lockFile OS_GUARDED_BY(m_lock); // the lock file; null while offline
};
