// COsMonitorOnline: the file by which the scanner service shows that it runs. The service keeps it
// locked, and the system drops the lock of a process that dies.

#pragma once

#include <string>

#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"
#include "os/device/os_usbcallback.h"

class COsMonitorOnline {
public:
    explicit COsMonitorOnline(EOSUSBMONITORMODE a_mode);
    ~COsMonitorOnline();

    // The service.
    void SetOnline();
    void SetOffline();

    // Everybody else. A service that is just starting is given some seconds.
    bool IsOnline();

    static EOSSTS TestMarker(); // as it is now: OS_STS_BUSY while a service holds it

private:
    const EOSUSBMONITORMODE m_mode;
    const std::string m_path;
    OsMutex m_lock;
    OsPtr<COsFile> m_marker OS_GUARDED_BY(m_lock); // of the service while it is online
};
