// The watch that a COsFile keeps for its owner: a thread that calls him when files have changed.

#pragma once

#include <memory>
#include <string>

#include "os/file/os_filewatch.h"
#include "os/process/os_costhread.h"

class COsFileMonitor : public std::enable_shared_from_this<COsFileMonitor> {
public:
    struct Info {
        std::string path;
        EOSSTS (*callback)(void*) = nullptr;
        void* argument = nullptr;
        bool isInitial = false; // the callback runs inside the start
        EOSSTS status = OS_STS_SUCCESS;
    };

    explicit COsFileMonitor(COsFile* a_file) : m_file(a_file) {}

    // Without patterns the path is that of one file.
    EOSSTS Start(const std::string& a_name, const char* a_patterns, const Info& a_info);
    void Stop();
    Info GetInfo();
    std::shared_ptr<OsFileWatch> GetWatch(); // null: nothing is watched

private:
    void Run();
    void Tell(const std::shared_ptr<OsFileWatch>& a_watch, OsFileWatch::Event a_event);
    bool Begin(const std::shared_ptr<OsFileWatch>& a_watch, const Info& a_info);
    bool IsOwnThread() const;

    COsFile* const m_file;
    OsMutex m_lock; // not held while a callback runs
    std::shared_ptr<OsFileWatch> m_watch OS_GUARDED_BY(m_lock);
    Info m_info OS_GUARDED_BY(m_lock);        // of the last watch, also after its end
    int m_stopping OS_GUARDED_BY(m_lock) = 0; // how many wait for the end of the thread

    COsThread m_thread;
};
