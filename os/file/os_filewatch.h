// The class OsFileWatch, which waits until files change. It uses inotify.

#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"

// How a file has changed since the previous comparison.
enum EOSFILESNAPSHOT : uint32_t {
    OS_FILESNAPSHOT_ADDED = 1,
    OS_FILESNAPSHOT_REMOVED = 2,
    OS_FILESNAPSHOT_CHANGED = 3,
    OS_FILESNAPSHOT_UNCHANGED = 4,
};
// A file in a watched folder. COsFile::SnapshotCompare returns a linked list of these structures.
struct OsFileSnapshot {
    OsFileSnapshot* next;
    char path[g_osPathSize];
    EOSFILESNAPSHOT state;
    uint64_t checksum;
};

// Watches the files in a folder, or a single file. One thread calls WaitForChange. Other threads
// may call the other functions at the same time.
class OsFileWatch {
public:
    // The result of WaitForChange.
    enum class Event { CHANGED, STOPPED, FAILED };

    // Watches the files in a folder whose names match one of the patterns. The patterns are
    // separated by ";" and aren't case-sensitive. If a_patterns is empty, all files are watched.
    // Returns null if the folder can't be watched.
    static std::shared_ptr<OsFileWatch> WatchFolder(const std::string& a_folder,
                                                    std::string_view a_patterns);
    // Watches a single file. If the file is replaced, the new file is watched. A new modification
    // time is reported as a change, even if the content is the same. Returns null if the file can't
    // be watched.
    static std::shared_ptr<OsFileWatch> WatchFile(const std::string& a_file);

    // Waits until the watched files have changed since the previous comparison (see Compare), then
    // returns CHANGED. Returns FAILED if the files can't be watched any more, for example because
    // the folder was deleted.
    Event WaitForChange();
    // Makes WaitForChange return STOPPED, both in a current call and in all later calls.
    void Stop();

    // Returns true if the watched files have changed since the previous comparison. If a_list isn't
    // null, *a_list receives a list of the watched files, which says how each file has changed.
    // Initialize *a_list with null before the first call. Later calls free the previous list.
    bool Compare(OsFileSnapshot** a_list = nullptr);
    // Call this after Compare has listed deleted files. Otherwise, Compare lists these files again
    // each time.
    void ForgetDeletedFiles();
    // Returns true if a folder is watched, and false if a single file is watched.
    bool IsWatchingFolder() const { return m_file.empty(); }
    static void Free(OsFileSnapshot** a_list); // frees a complete list

private:
    struct File {
        uint64_t checksum = 0;
        EOSFILESNAPSHOT state = OS_FILESNAPSHOT_ADDED;
        bool isSeen = false; // the current comparison has found the file
    };

    // What inotify reports about the watched files: no change, a change that may continue, or a
    // completed change.
    enum class Activity { NONE, CONTINUING, DONE };

    bool StartWatching();
    bool AddInotifyWatches();
    Activity ReadPendingEvents();
    bool IsWatchedFile(std::string_view a_name) const;
    bool HaveFilesChanged() OS_REQUIRES(m_filesLock);
    bool HasFileChanged(const std::string& a_path) OS_REQUIRES(m_filesLock);
    bool CreateSnapshotList(OsFileSnapshot** a_list) const OS_REQUIRES(m_filesLock);

    std::string m_folder;
    std::string m_file;                  // the name of a single watched file; empty for a folder
    std::vector<std::string> m_patterns; // in lower case
    OsFd m_inotify;                      // from inotify_init1()
    OsFd m_stopEvent;                    // an eventfd, which Stop uses to wake WaitForChange
    bool m_isPolling = false; // no inotify: WaitForChange compares the files every second

    OsMutex m_filesLock;
    std::map<std::string, File> m_files OS_GUARDED_BY(m_filesLock);
};
