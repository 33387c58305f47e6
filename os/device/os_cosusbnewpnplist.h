// COsUsbNewPnpList: follows what the scanner service tells the clients of this model: its list of
// scanners, and the buttons that were pressed.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_usbfind.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"

class COsUsbNewPnpList {
public:
    // Without events the list has changed, or the service has gone: Poll tells. Calls may come from
    // two threads. No lock is held.
    using Callback = void (*)(void* a_argument, const char* a_events);

    ~COsUsbNewPnpList() { MonitorStop(); }
    EOSSTS MonitorStart(Callback a_callback, void* a_argument); // calls at once if there is a list
    void MonitorStop();

    // The scanner that went, then the one that came, since the last call.
    std::vector<OsUsbFind> Poll();

private:
    static EOSSTS FilesChanged(void* a_file);
    void Look();
    void LookAtEvents();
    bool HasList();
    void WatchService();
    void ServiceIsGone();

    Callback m_callback = nullptr;
    void* m_argument = nullptr;
    OsPtr<COsFile> m_files;
    COsThread m_thread; // a service that is killed changes no file

    OsMutex m_lock;
    std::string m_list OS_GUARDED_BY(m_lock); // as last told, without blanks; empty: no service
    std::string m_events OS_GUARDED_BY(m_lock);

    OsMutex m_pollLock;
    std::vector<OsUsbFind>
        m_known OS_GUARDED_BY(m_pollLock); // the scanner at the last poll, if any
};
