// Files under watch: the system tells when something happened to them, their content whether
// it is a change.

#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"

// One file of a folder under watch, in a list that SnapshotClean frees.
enum EOSFILESNAPSHOT : uint32_t {
    OS_FILESNAPSHOT_ADDED = 1,
    OS_FILESNAPSHOT_REMOVED = 2,
    OS_FILESNAPSHOT_CHANGED = 3,
    OS_FILESNAPSHOT_UNCHANGED = 4,
};
struct OsFileSnapshot {
    OsFileSnapshot* next;
    char path[g_osPathSize];
    EOSFILESNAPSHOT state;
    uint64_t checksum;
};

class OsFileWatch {
public:
    enum class Event { CHANGED, STOPPED, FAILED };

    // The files of a folder whose names match one of the patterns, separated by ";", in any
    // letter case; without a pattern all of them. Null when the system refuses.
    static std::shared_ptr<OsFileWatch> OfFolder(const std::string& a_folder,
                                                 std::string_view a_patterns);
    // One file, also after another one has taken its place. New times count as a change.
    static std::shared_ptr<OsFileWatch> OfFile(const std::string& a_file);

    // Gives every change since the watch was made once. FAILED: what is watched has gone.
    Event WaitForChange();
    void Stop(); // ends the wait, now or later

    // The comparison by itself. The copy takes the place of the list that the caller holds.
    bool Compare(OsFileSnapshot** a_copy = nullptr);
    void Clean(); // forgets the files that are known as removed
    bool IsFolder() const { return m_file.empty(); }
    static void Free(OsFileSnapshot** a_copy);

private:
    struct File {
        uint64_t checksum = 0;
        EOSFILESNAPSHOT state = OS_FILESNAPSHOT_ADDED;
        bool isSeen = false;
    };

    // What others did to our files since we looked.
    enum class Activity { NONE, GOES_ON, DONE };

    bool Begin();
    bool Arm();
    Activity ReadEvents();
    bool Concerns(std::string_view a_name) const;
    bool CompareFiles() OS_REQUIRES(m_filesLock);
    bool CompareFile(const std::string& a_path) OS_REQUIRES(m_filesLock);
    bool CopyFiles(OsFileSnapshot** a_copy) const OS_REQUIRES(m_filesLock);

    std::string m_folder;
    std::string m_file;                  // its name, when it is only one
    std::vector<std::string> m_patterns; // in lower case
    OsFd m_notify;
    OsFd m_stop;

    OsMutex m_filesLock;
    std::map<std::string, File> m_files OS_GUARDED_BY(m_filesLock);
};
