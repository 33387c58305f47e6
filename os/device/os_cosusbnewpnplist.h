// COsUsbNewPnpList: reads the files that the scanner service writes about the scanners of this
// driver's model: the list of connected scanners, and events such as pressed buttons.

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
    // A function that is called after a change. Two threads may call it at the same time. No lock
    // is held during the call.
    //
    // a_event is the text of an event, such as a pressed button. If a_event is empty, the list of
    // scanners has changed or the service has ended: call Poll to get the changes.
    using Listener = std::function<void(const std::string& a_event)>;

    ~COsUsbNewPnpList() { MonitorStop(); }
    EOSSTS MonitorStart(Listener a_listener); // may call a_listener before it returns
    void MonitorStop();

    // Returns what has changed since the last call. Only the first scanner in the service's list is
    // monitored, so the result contains at most two records: a disconnected scanner, then a
    // connected scanner (see OsUsbFind::pnp).
    std::vector<OsUsbFind> Poll();

private:
    static EOSSTS OnFileChange(void* a_file); // called after each change, and by MonitorStart
    void ReportFileChanges();
    void ReportNewEvents();
    bool HasReportedList();
    void RunServiceMonitor();
    void ReportServiceEnd();

    Listener m_listener;
    OsPtr<COsFile> m_fileMonitor;
    COsThread m_thread; // detects that the service was killed, which changes no file

    OsMutex m_lock;
    // The device list that ReportFileChanges has last read, without white space. Empty if the
    // service isn't running.
    std::string m_reportedList OS_GUARDED_BY(m_lock);
    std::string m_reportedEvents OS_GUARDED_BY(m_lock);

    OsMutex m_pollLock;
    std::vector<OsUsbFind> m_polledScanner
        OS_GUARDED_BY(m_pollLock); // the scanner that the last Poll has found, if any
};
