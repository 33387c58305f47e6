// A new file or folder, made beside the one whose place it takes when it is complete: at every
// moment there is the whole old one or the whole new one, also after a crash or on a full disk.

#pragma once

#include <string>
#include <string_view>
#include <sys/stat.h>

#include "os/base/os_fd.h"
#include "os/file/os_cosfile.h"

class OsSuccessor {
public:
    ~OsSuccessor(); // what hasn't taken its place goes

    // Makes an empty one. Also removes what killed programs left of earlier ones for a_target,
    // unless somebody has just done so.
    EOSSTS Begin(const std::string& a_target, EOSFILETYPE a_type, bool a_isTidy = false);
    const std::string& GetPath() const { return m_path; }
    const std::string& GetTarget() const { return m_target; } // absolute; of a file behind links
    int GetFd() const { return m_fd.Get(); }
    // Gives it the owner and the permissions of the old one, which each file gets in any case.
    bool KeepAccess() const;

    // A file is flushed. Unless it may replace one, a file that others made meanwhile stays:
    // OS_STS_ALREADYEXISTS. What isn't flushed always replaces.
    EOSSTS TakePlace(bool a_mayReplace = true, bool a_isFlushed = true);

private:
    bool IsReplacing() const { return m_old.st_mode != 0; }
    OsFd Make(const std::string& a_path) const;
    EOSSTS Create(bool a_isAgain);
    bool Rename(bool a_mayReplace, bool a_isFlushed) const;
    bool ReplaceFolder() const;

    std::string m_target;
    std::string m_path; // empty: there is none
    EOSFILETYPE m_type = OS_FILETYPE_UNDEFINED;
    struct stat m_old = {}; // all 0: there is nothing to replace
    OsFd m_fd;              // locked, which says that somebody works on it
};

// Whether a file is called as what somebody is just writing, or as what a killed program left of
// it. That goes, unless somebody still works on it.
bool OsIsSuccessor(std::string_view a_name);
void OsDropSuccessor(const std::string& a_path);
// A name that no file in the folder has, for one that somebody keeps: a_prefix and six characters.
// What killed programs left of such files goes. Empty, with a line in the log, when there is none.
std::string OsNameNewFile(const std::string& a_folder, const std::string& a_prefix);
// A folder that was to be replaced when the program was killed is there again.
void OsTakeBackFolder(const std::string& a_folder);

// A copy of a file that somebody keeps: the old one stays until the new one is complete.
EOSSTS OsReplaceWithCopy(const std::string& a_source, const std::string& a_destination);

// A whole file, as a successor with that content. Unless it may replace one, an existing file
// stays: OS_STS_ALREADYEXISTS.
EOSSTS OsReplaceFile(const std::string& a_path, std::string_view a_content,
                     bool a_mayReplace = true);
// The same for what nobody reads after a crash of the system, such as a reply: it doesn't wait for
// the disk. Zeros follow, up to a_size; they take no room.
EOSSTS OsPublishFile(const std::string& a_path, std::string_view a_content, size_t a_size = 0);
