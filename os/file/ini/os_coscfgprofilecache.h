// The cache of INI files: reads go to the texts that it holds, changes wait there until their file
// is flushed.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/file/ini/os_initext.h"
#include "os/file/os_filestate.h"

class OsProfileCache {
public:
    struct Edit {
        std::string section;
        std::string key;
        std::optional<std::string> value; // none: the key goes
    };

    std::optional<std::string> Get(const std::string& a_path, const char* a_section,
                                   const char* a_key);
    EOSSTS Change(const std::string& a_path, Edit a_edit);
    bool IsChanged(const std::string& a_path); // and not flushed
    EOSSTS Flush(const std::string& a_path);

private:
    static constexpr size_t ms_most = 8; // without those that can't be written now

    struct Profile {
        std::string path;
        OsFileState state;       // of the file when it was read
        OsIniText text;          // the file with the edits
        std::vector<Edit> edits; // not written yet
    };

    static bool Apply(const std::vector<Edit>& a_edits, OsIniText& a_text);
    static bool Load(Profile& a_profile);
    static void Refresh(Profile& a_profile);
    static EOSSTS Flush(Profile& a_profile);
    Profile* Find(const std::string& a_path) OS_REQUIRES(m_lock);
    Profile* FindOrLoad(const std::string& a_path) OS_REQUIRES(m_lock);
    void MakeRoom() OS_REQUIRES(m_lock);

    OsMutex m_lock; // no spin lock, since files are written under it
    std::vector<Profile> m_profiles OS_GUARDED_BY(m_lock);
};

// Keeps other processes from replacing the INI files of a folder while it lives: whoever reads one,
// changes it and writes it again would undo their changes.
class OsProfileLock {
public:
    explicit OsProfileLock(const std::string& a_file);
    ~OsProfileLock();
    OsProfileLock(const OsProfileLock&) = delete;
    OsProfileLock& operator=(const OsProfileLock&) = delete;
    explicit operator bool() const { return m_isOurs; }

private:
    OsFd m_folder; // a lock on the file itself would go with the file that is replaced
    bool m_isOurs = false;
};
