// The files in which processes share named events and mutexes, and the lock of the folder that
// contains these files.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>

#include "os/base/os_fd.h"
#include "os/base/os_status.h"
#include "os/process/os_cossyncgroup.h"
#include "os/process/os_forkguard.h"

// Returns the folder for the files of private events. This is a_sharedFolder if other users can't
// write there, and otherwise a folder that only this user can access.
std::string OsGetPrivateSyncFolder(const std::string& a_sharedFolder);

// Locks the folder with the shared files of events and mutexes, as long as this object exists. Hold
// this lock while you create, open or delete such a file. The object converts to false if the lock
// couldn't be acquired within 10 seconds.
class OsSyncFolderLock {
public:
    explicit OsSyncFolderLock(const std::string& a_folder);
    ~OsSyncFolderLock();
    explicit operator bool() const { return m_isHeld; }

private:
    // Opens the lock file, and creates it if necessary. Returns false and sets errno on failure.
    bool Open(const std::string& a_path);

    OsFd m_file;
    // Prevents forked child processes from inheriting the lock.
    std::optional<OsForkGuard> m_lockForkGuard;
    bool m_isHeld = false;
};

// A file in which processes share an OsSyncGroup. The file is mapped into memory.
class OsSyncFile {
public:
    OsSyncFile() = default;
    OsSyncFile(const OsSyncFile&) = delete;
    OsSyncFile& operator=(const OsSyncFile&) = delete;
    ~OsSyncFile() { Close(); }

    // Call this before Create or Open if only processes of this user need the file. Other users
    // can't open the new file then, and Open refuses any file that they could have written. The
    // mutex in the file contains addresses: with wrong ones, another user could change any memory
    // of this process.
    void MakePrivate() { m_isPrivate = true; }
    bool IsPrivate() const { return m_isPrivate; }

    // Opens the file a_path if a running process uses it. Otherwise, or if a_replacesExisting is
    // true, replaces the file with a new one. a_structure says whether a new file is for a single
    // event or mutex, or for several.
    EOSSTS Create(const std::string& a_path, EOSSYNCSTRUCT a_structure, bool a_replacesExisting);
    // Opens the file a_path. Returns OS_STS_FILENOTFOUND if the file doesn't exist, or if no
    // running process uses the file any more.
    EOSSTS Open(const std::string& a_path);
    // Gives the file the additional name a_linkPath. The events and mutexes of a group share one
    // file. It gets an additional name for each of them, so that other processes can open an event
    // or mutex by its own name.
    EOSSTS CreateHardLink(const std::string& a_linkPath);
    // Deletes the file, unless another process has already replaced it. Processes that have opened
    // the file can still use it.
    void DeleteFile();
    // Deletes the name that CreateHardLink has added.
    void DeleteHardLink();
    // Deletes files that killed processes have left behind. If this file is called "event_abc12",
    // for example, deletes all files whose names begin with "event_abc" and that no running process
    // uses. If the name of this file doesn't end with a number, does nothing.
    void DeleteAbandonedFiles() const;
    void Close(); // unmaps the file, but doesn't delete it

    const std::string& Path() const { return m_path; }
    // Returns the content of the file, or null if no file is open.
    OsSyncGroup* Group() const { return m_group; }

private:
    OsFd OpenAllowed(const std::string& a_path) const;
    EOSSTS Map(int a_fd);
    EOSSTS CheckMemoryLayout() const;
    void Remove(std::string& a_path) const;

    bool m_isPrivate = false;
    OsSyncGroup* m_group = nullptr;
    dev_t m_device = 0;
    ino_t m_inode = 0;
    std::string m_path;
    std::string m_hardLinkPath;
};
