// Deletes old log folders. Each process that logs to a folder holds a shared lock on the file
// "log.lock" in this folder. A process may delete the folder only if it can lock the file
// exclusively.

#include "os/start/os_logdirectories.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <vector>

#include "os/base/os_coslog.h"
#include "os/base/os_fd.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/process/os_costhread.h"

namespace fs = std::filesystem;

namespace {

struct Manager {
    OsFd use;        // lock file of the current log folder
    fs::path root;   // folder that contains the log folders
    size_t keep = 0; // this many of the newest log folders aren't deleted
    OsPtr<COsThread> thread;
};
Manager s_manager;

// Returns whether a folder with this name was created by the library. Such a name is "log." and at
// least 20 digits for the time and the process id. Users may have their own folders with names such
// as "log.2024".
bool IsLogFolder(const std::string& a_name)
{
    static constexpr std::string_view start = "log.";
    static constexpr size_t leastDigits = 20;
    return a_name.starts_with(start) && a_name.size() >= start.size() + leastDigits &&
           a_name.find_first_not_of("0123456789", start.size()) == std::string::npos;
}

// Returns the log folder that contains a_path, or a_path itself if it is a log folder. Returns an
// empty path if there is none.
fs::path FindLogFolder(fs::path a_path)
{
    while (!a_path.empty() && a_path != a_path.root_path() && !IsLogFolder(a_path.filename())) {
        a_path = a_path.parent_path();
    }
    return IsLogFolder(a_path.filename()) ? a_path : fs::path();
}

OsFd OpenLock(const fs::path& a_folder, int a_options)
{
    const int flags = O_RDWR | O_CLOEXEC | O_NOFOLLOW | a_options;
    return OsFd(open((a_folder / "log.lock").c_str(), flags, 0666));
}

// Returns whether the lock file is less than a minute old. A process that is just starting may have
// created the file, but not locked it yet.
bool IsNew(const OsFd& a_lock)
{
    static constexpr time_t seconds = 60;
    struct stat state;
    return fstat(a_lock.Get(), &state) != 0 || time(nullptr) - state.st_mtime < seconds;
}

// Deletes a log folder that no process uses. A folder without a lock file wasn't created by the
// library, so it isn't deleted.
void DeleteUnused(const fs::path& a_folder)
{
    const OsFd lock = OpenLock(a_folder, 0);
    if (lock && !IsNew(lock) && flock(lock.Get(), LOCK_EX | LOCK_NB) == 0) {
        OS_LOG_DEBUG("deleting old log folder...<%s>", a_folder.c_str());
        // Files that can't be deleted now are deleted after a later start.
        OsDropFolder(a_folder);
    }
}

void* ManageLogDirectories(void* a_thread)
{
    const COsThread& thread = *static_cast<COsThread*>(a_thread);
    std::vector<fs::path> folders;
    OsForEachEntry(s_manager.root, [&](const OsFolderEntry& a_entry) {
        if (a_entry.type == OS_FILETYPE_FOLDER && !a_entry.isLink && IsLogFolder(a_entry.name)) {
            folders.push_back(a_entry.path);
        }
        return true;
    });
    std::sort(folders.rbegin(), folders.rend()); // the newest first
    for (size_t i = s_manager.keep; i < folders.size(); ++i) {
        if (thread.GetCommand() != OS_THREADCMD_RUN) {
            break;
        }
        DeleteUnused(folders[i]);
    }
    return nullptr;
}

} // namespace

void OsLogDirectoriesStart(const std::string& a_logDirectory, long a_keep, bool a_clean)
{
    OsLogDirectoriesStop();
    const fs::path folder = FindLogFolder(a_logDirectory);
    if (folder.empty()) {
        return;
    }
    const bool isOurs = folder == a_logDirectory; // otherwise the log folder of a parent process
    s_manager.use = OpenLock(folder, isOurs ? O_CREAT : 0);
    if (s_manager.use) {
        fchmod(s_manager.use.Get(), 0666); // programs of other users may use the folder, too
        flock(s_manager.use.Get(), LOCK_SH | LOCK_NB);
    }
    if (a_clean && isOurs) {
        s_manager.root = folder.parent_path();
        s_manager.keep = static_cast<size_t>(std::max(a_keep, 1L));
        s_manager.thread = OS_NEW(COsThread);
        if (s_manager.thread == nullptr ||
            s_manager.thread->Start("managelogdirectories", ManageLogDirectories, nullptr) !=
                OS_STS_SUCCESS) {
            OS_LOG_ERROR("old log folders stay...<%s>", s_manager.root.c_str());
        }
    }
}

void OsLogDirectoriesStop()
{
    static constexpr int milliseconds = 30000;
    if (s_manager.thread != nullptr) {
        s_manager.thread->End(milliseconds);
        s_manager.thread.reset();
    }
    s_manager.use.Reset();
}
