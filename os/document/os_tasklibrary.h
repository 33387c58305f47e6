// OsTaskLibrary: a library of others, such as a scanner model's. It takes tasks and gives replies,
// both XML, and it may crash or hang.

#pragma once

#include <atomic>
#include <cstdint>
#include <set>
#include <string>
#include <string_view>

#include "os/file/os_cosfile.h"

// One task at a time: its owner has a lock for that.
class OsTaskLibrary {
public:
    EOSSTS Load(const std::string& a_path) { return m_file.SharedLibraryLoad(a_path.c_str()); }
    // Finds the function that takes the tasks. False when there is none: the library is unloaded.
    bool Bind(const char* a_entry);
    bool IsBound() const { return m_entry != nullptr; }
    // Where it lies in this process: the loader may take two files for one library.
    std::string Place() const { return std::to_string(reinterpret_cast<uintptr_t>(m_entry)); }
    void Unload();

    // The reply is a copy, and empty where the library gives none. False when it has crashed.
    bool Ask(const char* a_task, std::string* a_reply);
    // A thread is in the library. That stays so for one that had to be cancelled there: nobody may
    // call the library any more, and its code has to stay (OsLeaveBehind).
    bool IsInside() const { return m_isInside; }

private:
    bool IsNew(std::string_view a_task, std::string_view a_reply);

    COsFile m_file;
    const char* (*m_entry)(const char*) = nullptr;
    std::atomic<bool> m_isInside = false;
    std::set<std::string> m_known; // kinds of tasks and replies since it was loaded
};
