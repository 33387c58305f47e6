// The class COsFileMonitor, which implements COsFile::MonitorStart.

#pragma once

#include <memory>
#include <string>

#include "os/file/os_filewatch.h"
#include "os/process/os_costhread.h"

// Watches files on a separate thread, and calls a callback when they change. The callback may
// delete the COsFile to which this object belongs, so the thread keeps this object alive with a
// shared pointer.
class COsFileMonitor : public std::enable_shared_from_this<COsFileMonitor> {
public:
    // A watched file or folder, and the callback for its changes.
    struct Info {
        std::string path;
        EOSSTS (*callback)(void*) = nullptr;
        void* argument = nullptr;
        bool isInitial = false;         // true while Start itself calls the callback
        EOSSTS status = OS_STS_SUCCESS; // an error if the watched file or folder no longer exists
    };

    // When a watched file changes, Info::callback is called with the argument a_file.
    explicit COsFileMonitor(COsFile* a_file) : m_file(a_file) {}

    // Implements COsFile::MonitorStart. a_patterns is null if a_info.path is a file and not a
    // folder.
    EOSSTS Start(const std::string& a_name, const char* a_patterns, const Info& a_info);
    void Stop(); // waits until a running callback returns, unless the callback calls Stop
    Info GetWatchInfo();
    std::shared_ptr<OsFileWatch> GetWatch(); // null if no watch is running

private:
    void Run();
    void NotifyCallback(const std::shared_ptr<OsFileWatch>& a_watch, OsFileWatch::Event a_event);
    bool SetWatchUnlessStopping(const std::shared_ptr<OsFileWatch>& a_watch, const Info& a_info);
    bool IsCalledOnMonitorThread() const;

    COsFile* const m_file;
    OsMutex m_lock; // not held while a callback runs
    std::shared_ptr<OsFileWatch> m_watch OS_GUARDED_BY(m_lock);
    Info m_info OS_GUARDED_BY(m_lock);               // remains valid after the end of the watch
    int m_stoppingThreads OS_GUARDED_BY(m_lock) = 0; // number of threads that wait in Stop

    COsThread m_thread;
};
