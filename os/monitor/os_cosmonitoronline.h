// COsMonitorOnline: the file by which the scanner service shows that it runs. It keeps it locked,
// and the system drops the lock of a process that dies.

#pragma once

#include <atomic>
#include <string>

#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"
#include "os/usb/os_cosusb.h"

class COsMonitorOnline {
public:
    explicit COsMonitorOnline(EOSUSBMONITORMODE a_mode);
    ~COsMonitorOnline(); // waits for nobody who still asks: see Close

    // The service.
    void SetOnline();
    void SetOffline();

    // Everybody else. A service that is just starting is given up to 10 seconds.
    bool IsOnline();
    void Close() { m_isClosing = true; } // ends the waits of IsOnline

private:
    const EOSUSBMONITORMODE m_mode;
    const std::string m_path;
    const bool m_isService; // also when a client lives in its program
    std::atomic<bool> m_isClosing = false;
    OsMutex m_lock;
    OsPtr<COsFile> m_marker OS_GUARDED_BY(m_lock); // of the service while it is online
};
