// The files in which processes share events and mutexes.

#pragma once

#include <optional>
#include <string>
#include <sys/types.h>

#include "os/base/os_fd.h"
#include "os/base/os_status.h"
#include "os/process/os_cossyncgroup.h"
#include "os/process/os_forkguard.h"

// The lock on the folder of those files. Whoever holds it is alone in making, opening and
// removing one, so nobody meets a file that is half made.
class OsSyncFolderLock {
public:
    explicit OsSyncFolderLock(const std::string& a_folder);
    ~OsSyncFolderLock();
    explicit operator bool() const { return m_isHeld; }

private:
    bool Open(const std::string& a_path); // false with errno

    OsFd m_file;
    std::optional<OsForkGuard> m_own; // the lock goes with us
    bool m_isHeld = false;
};

// A group in its file.
class OsSyncFile {
public:
    OsSyncFile() = default;
    OsSyncFile(const OsSyncFile&) = delete;
    OsSyncFile& operator=(const OsSyncFile&) = delete;
    ~OsSyncFile() { Close(); }

    // Takes the file as it is while somebody uses it, unless it is to be a new one.
    EOSSTS Create(const std::string& a_path, EOSSYNCSTRUCT a_structure, bool a_isNew);
    EOSSTS Open(const std::string& a_path);
    // Another name for the same file.
    EOSSTS Link(const std::string& a_path);
    // Remove the names, if they still lead to this file.
    void RemoveFile();
    void RemoveLink();
    // A name that ends in a number is given once: nobody who comes later would take the place of
    // what killed processes left. Removes those that are like this file's but for the number.
    void RemoveAbandoned() const;
    void Close(); // keeps the names

    const std::string& Path() const { return m_path; }
    OsSyncGroup* Group() const { return m_group; }

private:
    EOSSTS Map(int a_fd);
    EOSSTS CheckLayout() const;
    void Remove(std::string& a_path) const;

    OsSyncGroup* m_group = nullptr;
    dev_t m_device = 0;
    ino_t m_inode = 0;
    std::string m_path;
    std::string m_link;
};
