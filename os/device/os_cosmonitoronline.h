// COsMonitorOnline: the mark by which the scanner service shows that it runs. It is a file that the
// service keeps locked, and the system drops the lock of a process that dies.

#pragma once

#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"

// Of the service itself.
class COsMonitorOnline {
public:
    ~COsMonitorOnline() { SetOffline(); }

    bool SetOnline(); // false while another service has the mark
    void SetOffline();
    bool IsOnline();

    // For everybody else. A service that is just starting is given some seconds.
    static bool IsServiceOnline();
    static EOSSTS TestMarker(); // as it is now: OS_STS_BUSY while a service holds it

private:
    OsMutex m_lock;
    OsPtr<COsFile> m_marker OS_GUARDED_BY(m_lock); // while it is online
};
