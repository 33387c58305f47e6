// OsTaskLibrary: loads a shared library that processes tasks, such as a device library. Tasks and
// replies are XML texts.

#pragma once

#include <atomic>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>

#include "os/file/os_cosfile.h"

// A shared library that processes tasks. Only one thread at a time may use the object, so its owner
// needs a lock. Only IsTaskRunning may be called without this lock.
class OsTaskLibrary {
public:
    EOSSTS Load(const std::string& a_path) { return m_file.SharedLibraryLoad(a_path.c_str()); }
    // Finds the function a_functionName, which processes the tasks. If the library has no such
    // function, it is unloaded, and the result is false.
    bool FindTaskFunction(const char* a_functionName);
    bool HasTaskFunction() const { return m_taskFunction != nullptr; }
    // Returns the address of the function that processes the tasks. Two objects that return the
    // same address use the same library in memory, even if they have loaded it by different paths.
    std::string GetFunctionAddress() const
    {
        return std::to_string(reinterpret_cast<uintptr_t>(m_taskFunction));
    }
    void Unload();

    // Sends a task to the library. *a_reply receives a copy of the reply, or an empty string if the
    // library returns null. Returns false if the library has thrown an exception.
    bool SendTask(const char* a_task, std::string* a_reply);
    // Returns true while a thread executes a task in the library. If the thread is cancelled there,
    // the result remains true. In this case, don't call the library again, and don't unload it (see
    // OsLeakOnPurpose).
    bool IsTaskRunning() const { return m_isTaskRunning; }

private:
    bool IsNewReply(std::string_view a_task, std::string_view a_reply);

    COsFile m_file;
    const char* (*m_taskFunction)(const char*) = nullptr;
    std::atomic<bool> m_isTaskRunning = false;
    std::set<std::string> m_knownReplies; // the commands and statuses that IsNewReply has received
};
