// OsMonitorLibrary: the library of a scanner model, which takes a task and gives a reply, both XML.

#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "os/base/os_mutex.h"
#include "os/document/os_tasklibrary.h"

// Any thread may send a task, and waits for those of others.
class OsMonitorLibrary {
public:
    ~OsMonitorLibrary() { Unload(); }

    bool Load(const std::string& a_path, const char* a_entry);
    void Unload();
    bool IsLoaded() const { return m_isLoaded; }
    // A call didn't come back until its thread was ended. No more tasks, and its code stays: its
    // own threads may still run.
    bool IsHanging() const { return m_library.IsInside(); }

    // Takes what stands in the <task>. A library that is busy is asked again, so often in all.
    // The reply is a failure where nobody answers.
    std::string DeviceEntry(std::string_view a_content, int a_attempts, int a_pause);

private:
    std::string Send(const std::string& a_task);

    std::atomic<bool> m_isLoaded = false;
    std::atomic<unsigned> m_taskId = 0;
    OsMutex m_lock; // from a task until its reply is copied
    OsTaskLibrary m_library;
};
