// The watch that a COsFile keeps for its owner: a thread that calls him when files have changed.

#pragma once

#include <memory>
#include <mutex>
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
    static void* RunThread(void* a_thread);
    void Tell(const std::shared_ptr<OsFileWatch>& a_watch, OsFileWatch::Event a_event);
    bool Begin(const std::shared_ptr<OsFileWatch>& a_watch, const Info& a_info);
    bool IsOwnThread() const;

    COsFile* const m_file;
    std::mutex m_mutex; // guards what follows; not held while a callback runs
    std::shared_ptr<OsFileWatch> m_watch;
    Info m_info;        // of the last watch, also after its end
    int m_stopping = 0; // how many wait for the end of the thread

    COsThread m_thread;
};
