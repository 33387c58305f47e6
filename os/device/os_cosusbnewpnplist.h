// COsUsbNewPnpList: what the scanner service tells the programs of this model: which scanners there
// are, and which buttons were pressed.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_usbfind.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"

class COsUsbNewPnpList {
public:
    // An empty text: the list has changed, or the service has gone, and Poll tells. Else an event.
    // Calls may come from two threads. No lock is held.
    using Listener = std::function<void(const std::string& a_event)>;

    ~COsUsbNewPnpList() { MonitorStop(); }
    EOSSTS MonitorStart(Listener a_listener); // calls at once if there is a list
    void MonitorStop();

    // The scanner that went, then the one that came, since the last call.
    std::vector<OsUsbFind> Poll();

private:
    static EOSSTS FilesChanged(void* a_file); // also at the start
    void Look();
    void LookAtEvents();
    bool HasList();
    void WatchService();
    void ServiceIsGone();

    Listener m_listener;
    OsPtr<COsFile> m_files;
    COsThread m_thread; // a service that is killed changes no file

    OsMutex m_lock;
    std::string m_list OS_GUARDED_BY(m_lock); // as last told, without blanks; empty: no service
    std::string m_events OS_GUARDED_BY(m_lock);

    OsMutex m_pollLock;
    std::vector<OsUsbFind>
        m_known OS_GUARDED_BY(m_pollLock); // the scanner at the last poll, if any
};
