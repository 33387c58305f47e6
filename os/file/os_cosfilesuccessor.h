// Functions that replace a file or folder. The new content is written under a temporary name in the
// same folder, and is renamed when it is complete.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>

#include "os/base/os_fd.h"
#include "os/file/os_cosfile.h"

// The new version of a file or folder, which has a temporary name until it is complete. Call
// CreateTemporary, write the new content to GetFd() or GetTemporaryPath(), then call Commit. If
// Commit fails or isn't called, the old version isn't changed.
class OsFileReplacer {
public:
    ~OsFileReplacer(); // deletes the new version, unless Commit has succeeded

    // Call this before CreateTemporary to give the new version of a file the permissions a_mode.
    // Otherwise, it gets the permissions of the old version.
    void SetPermissions(mode_t a_mode) { m_mode = a_mode; }
    // Creates an empty file or folder, which will replace a_target. Also deletes temporary files
    // that killed programs have left when they replaced a_target.
    //
    // If a_skipCleanup is true, deletes no temporary files, and doesn't check the path for
    // untrusted links, which saves time. Pass true only if a_target is an absolute path and this
    // process has just replaced the same file.
    EOSSTS CreateTemporary(const std::string& a_target, EOSFILETYPE a_type,
                           bool a_skipCleanup = false);
    // Returns the temporary path of the new version.
    const std::string& GetTemporaryPath() const { return m_temporaryPath; }
    // Returns the absolute path of the file or folder that Commit replaces. If CreateTemporary was
    // called for a trusted symbolic link to a file (see OsHasUntrustedSymlink), this is the path of
    // that file.
    const std::string& GetTargetPath() const { return m_targetPath; }
    // Returns an open file descriptor of the new version, which this object will close.
    int GetFd() const { return m_fd.Get(); }
    // Copies the permissions of the old version to the new version, and also the owner if this
    // process may change it. Call this function only for folders, because Commit does the same for
    // files.
    bool CopyPermissions() const;

    // Replaces the old version with the new version. If a_flush is true, waits until the new
    // version is on the disk. For folders, a_flush has no effect.
    //
    // If a_overwrite is false, returns OS_STS_ALREADYEXISTS instead of replacing an existing file.
    // a_overwrite may only be false if a_flush is true.
    EOSSTS Commit(bool a_overwrite = true, bool a_flush = true);

private:
    // Returns true if only the user of this process may access the new version.
    bool IsPrivate() const { return m_mode && (*m_mode & 0077) == 0; }
    bool HasOldVersion() const { return m_oldState.st_mode != 0; }
    OsFd CreateEmptyFileOrFolder(const std::string& a_path) const;
    EOSSTS CreateWithUniqueName(bool a_skipCleanup);
    bool Rename(bool a_overwrite, bool a_isFlushed) const;
    bool ReplaceFolder() const;

    std::string m_targetPath;
    std::string m_temporaryPath;  // temporary path of the new version; empty if there is none
    std::optional<mode_t> m_mode; // see SetPermissions
    EOSFILETYPE m_type = OS_FILETYPE_UNDEFINED;
    struct stat m_oldState = {}; // properties of the old version; all 0 if there is none
    OsFd m_fd; // the new version; locked, so that other processes don't delete it as abandoned
};

// Returns true if a_name begins with '.' and ends with ".new", like the files that OsFileReplacer
// hasn't completed.
bool OsIsTemporaryFileName(std::string_view a_name);
// Deletes a file or folder with a temporary name of OsFileReplacer, unless a running program is
// still writing it.
void OsDeleteIfAbandoned(const std::string& a_temporaryPath);
// Returns an unused path in a_folder, or an empty string after an error. The file name consists of
// a_prefix and six random characters. Also deletes incomplete files with this prefix that killed
// programs have left.
std::string OsChooseTemporaryPath(const std::string& a_folder, const std::string& a_prefix);
// Restores the old version of a_folder if a program was killed while it replaced this folder. Does
// nothing if a_folder exists.
void OsUndoInterruptedFolderReplacement(const std::string& a_folder);

// Copies a file. If the destination exists, its content isn't changed until the copy is complete.
EOSSTS OsCopyFileAtomically(const std::string& a_source, const std::string& a_destination);

// Creates or replaces a file by means of OsFileReplacer, and waits until the content is on the
// disk. If a_overwrite is false and the file exists, it isn't changed, and the function returns
// OS_STS_ALREADYEXISTS.
EOSSTS OsWriteFileAtomically(const std::string& a_path, std::string_view a_content,
                             bool a_overwrite = true);
// Like OsWriteFileAtomically, but doesn't wait until the content is on the disk. Use this function
// for files that aren't needed after a crash of the system, such as replies. If a_content is
// shorter than a_paddedSize, the rest of the file is filled with zeros.
EOSSTS OsWriteFileAtomicallyUnsynced(const std::string& a_path, std::string_view a_content,
                                     size_t a_paddedSize = 0);
