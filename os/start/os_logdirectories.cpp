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
#include "os/base/os_openfile.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/process/os_costhread.h"

namespace fs = std::filesystem;

namespace {

struct LogFolderManager {
    OsFd lockFile;   // lock file of the current log folder
    fs::path root;   // folder that contains the log folders
    size_t keep = 0; // how many of the newest log folders aren't deleted
    OsPtr<COsThread> thread;
};
LogFolderManager s_manager;

// Returns whether a_name is the name of a log folder: "log." and at least 20 digits for the time
// and the process id. Shorter names, such as "log.2024", may belong to folders of users.
bool IsLogFolderName(const std::string& a_name)
{
    static constexpr std::string_view start = "log.";
    static constexpr size_t leastDigits = 20;
    return a_name.starts_with(start) && a_name.size() >= start.size() + leastDigits &&
           a_name.find_first_not_of("0123456789", start.size()) == std::string::npos;
}

// Returns the log folder that contains a_path, or a_path itself if it is a log folder. Returns an
// empty path if there is none.
fs::path FindEnclosingLogFolder(fs::path a_path)
{
    while (!a_path.empty() && a_path != a_path.root_path() && !IsLogFolderName(a_path.filename())) {
        a_path = a_path.parent_path();
    }
    return IsLogFolderName(a_path.filename()) ? a_path : fs::path();
}

OsFd OpenLockFile(const fs::path& a_logFolder, int a_openFlags)
{
    return OsOpenFile(a_logFolder / "log.lock", O_RDWR | O_NOFOLLOW | a_openFlags, 0666);
}

// Returns whether the lock file is less than a minute old. A process that is just starting may have
// created the file, but not locked it yet.
bool IsRecentlyCreated(const OsFd& a_lockFile)
{
    static constexpr time_t seconds = 60;
    struct stat state;
    return fstat(a_lockFile.Get(), &state) != 0 || time(nullptr) - state.st_mtime < seconds;
}

// Deletes a log folder that no process uses. A folder without a lock file wasn't created by the
// library, so it isn't deleted.
void DeleteLogFolderIfUnused(const fs::path& a_folder)
{
    const OsFd lock = OpenLockFile(a_folder, 0);
    if (lock && !IsRecentlyCreated(lock) && flock(lock.Get(), LOCK_EX | LOCK_NB) == 0) {
        OS_LOG_DEBUG("deleting old log folder...<%s>", a_folder.c_str());
        // Files that can't be deleted now are deleted when the OS services start again.
        OsDeleteFolder(a_folder);
    }
}

void* DeleteOldLogFolders(void* a_thread)
{
    const COsThread& thread = *static_cast<COsThread*>(a_thread);
    std::vector<fs::path> folders;
    OsForEachEntry(s_manager.root, [&](const OsFolderEntry& a_entry) {
        if (a_entry.type == OS_FILETYPE_FOLDER && !a_entry.isLink &&
            IsLogFolderName(a_entry.name)) {
            folders.push_back(a_entry.path);
        }
        return true;
    });
    std::sort(folders.rbegin(), folders.rend()); // the newest first
    for (size_t i = s_manager.keep; i < folders.size(); ++i) {
        if (thread.GetCommand() != OS_THREADCMD_RUN) {
            break;
        }
        DeleteLogFolderIfUnused(folders[i]);
    }
    return nullptr;
}

} // namespace

void OsLockLogFolder(const std::string& a_logFolder, long a_keptFolderCount,
                     bool a_deletesOldFolders)
{
    OsReleaseLogFolderLock();
    const fs::path folder = FindEnclosingLogFolder(a_logFolder);
    if (folder.empty()) {
        return;
    }
    const bool isOurs = folder == a_logFolder; // otherwise the log folder of a parent process
    s_manager.lockFile = OpenLockFile(folder, isOurs ? O_CREAT : 0);
    if (s_manager.lockFile) {
        // Programs of other users may use the folder, too.
        OsSetModeIfEmpty(s_manager.lockFile.Get(), 0666);
        flock(s_manager.lockFile.Get(), LOCK_SH | LOCK_NB);
    }
    if (a_deletesOldFolders && isOurs) {
        s_manager.root = folder.parent_path();
        s_manager.keep = static_cast<size_t>(std::max(a_keptFolderCount, 1L));
        s_manager.thread = OS_NEW(COsThread);
        if (s_manager.thread == nullptr ||
            s_manager.thread->Start("managelogdirectories", DeleteOldLogFolders, nullptr) !=
                OS_STS_SUCCESS) {
            OS_LOG_ERROR("old log folders stay...<%s>", s_manager.root.c_str());
        }
    }
}

void OsReleaseLogFolderLock()
{
    static constexpr int milliseconds = 30000;
    if (s_manager.thread != nullptr) {
        s_manager.thread->End(milliseconds);
        s_manager.thread.reset();
    }
    s_manager.lockFile.Reset();
}
