// OsMonitorLibrary: loads the device library of a scanner model and sends tasks to it.

#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "os/base/os_mutex.h"
#include "os/document/os_tasklibrary.h"

// A device library that is used to monitor the buttons of a scanner. Any thread may use this
// object. The library processes one task at a time, so a thread may have to wait for the tasks of
// other threads.
class OsMonitorLibrary {
public:
    ~OsMonitorLibrary() { Unload(); }

    // Loads the device library. a_entry is the name of the library's function that processes tasks.
    // Returns false after a failure.
    bool Load(const std::string& a_path, const char* a_entry);
    void Unload();
    bool IsLoaded() const { return m_isLoaded; }
    // Returns true while the library processes a task. If a task never ends, the library gets no
    // more tasks and is never unloaded.
    bool IsTaskRunning() const { return m_library.IsTaskRunning(); }

    // Sends a task with the content a_content to the library, and returns the reply. While the
    // library replies "busy", sends the task again after a_pauseMs milliseconds, up to
    // a_maxAttempts times in total. If the library doesn't reply, the returned status is "fail".
    std::string DeviceEntry(std::string_view a_content, int a_maxAttempts, int a_pauseMs);

private:
    std::string Send(const std::string& a_task);

    std::atomic<bool> m_isLoaded = false;
    std::atomic<unsigned> m_taskId = 0;
    OsMutex m_lock; // held from sending a task until the reply is copied
    OsTaskLibrary m_library;
};
