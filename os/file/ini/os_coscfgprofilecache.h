// A cache for INI files, and a lock for changing them.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/file/ini/os_initext.h"
#include "os/file/os_filestate.h"

// Reads and changes INI files. Changes are made in memory, and Flush writes them to the file. Any
// thread may call the functions.
class OsIniCache {
public:
    // A change that hasn't been written to the file yet.
    struct Edit {
        std::string section;
        std::string key;
        std::optional<std::string> value; // no value: the key is deleted
    };

    // Returns the value of a key, including changes that haven't been written to the file. Returns
    // std::nullopt if the key doesn't exist.
    std::optional<std::string> Get(const std::string& a_path, const char* a_section,
                                   const char* a_key);
    // Sets or deletes a key. Call Flush to write the change to the file.
    EOSSTS Change(const std::string& a_path, Edit a_edit);
    // Returns true if the file has changes that Flush hasn't written yet.
    bool HasUnwrittenChanges(const std::string& a_path);
    // Writes the changes to the file, and keeps changes that other processes have made to other
    // keys. Also fails if the file isn't in the cache, for example because it was never read or
    // changed.
    EOSSTS Flush(const std::string& a_path);

private:
    // The maximum number of files in the cache. It is exceeded only while some files can't be
    // written.
    static constexpr size_t ms_maxFiles = 8;

    // An INI file in the cache.
    struct IniFile {
        std::string path;
        OsFileState state;       // the state of the file when it was last read or written
        OsIniText text;          // the content of the file, including the edits
        std::vector<Edit> edits; // changes that haven't been written yet
    };

    static bool ApplyEdits(const std::vector<Edit>& a_edits, OsIniText& a_text);
    static bool Load(IniFile& a_file);
    static void ReloadIfChanged(IniFile& a_file);
    static EOSSTS Flush(IniFile& a_file);
    IniFile* Find(const std::string& a_path) OS_REQUIRES(m_lock);
    IniFile* FindOrLoadFile(const std::string& a_path) OS_REQUIRES(m_lock);
    void FlushAndEvictAllFiles() OS_REQUIRES(m_lock);

    OsMutex m_lock; // must not be a spin lock, because files are written while it is held
    std::vector<IniFile> m_files OS_GUARDED_BY(m_lock);
};

// Locks the INI files in a folder, so that no other OsIniFolderLock can lock them, in this process
// or another. To change a file, create this object before you read the file, and destroy it after
// you have written the file.
class OsIniFolderLock {
public:
    // Locks the folder that contains a_iniPath. Gives up if another process still holds the lock
    // after 10 seconds. Use the conversion to bool to check this.
    explicit OsIniFolderLock(const std::string& a_iniPath);
    ~OsIniFolderLock();
    OsIniFolderLock(const OsIniFolderLock&) = delete;
    OsIniFolderLock& operator=(const OsIniFolderLock&) = delete;
    explicit operator bool() const { return m_isLocked; } // false if another process holds the lock

private:
    // The locked folder. A lock on the file itself would be lost when the file is replaced.
    OsFd m_folder;
    bool m_isLocked = false;
};
