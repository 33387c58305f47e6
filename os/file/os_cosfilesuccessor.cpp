#include "os/file/os_cosfilesuccessor.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/file/os_cosfileimpl.h"

namespace fs = std::filesystem;

namespace {

// Returns the absolute path of the file or folder to replace. If a_target is a trusted symbolic
// link to a file, returns the path of that file.
std::string GetPathToReplace(const std::string& a_target, bool a_isFile)
{
    std::string resolved;
    std::error_code ignored;
    if (a_isFile && fs::is_symlink(a_target, ignored) &&
        !OsHasUntrustedSymlink(a_target, &resolved) && OsPathExists(resolved)) {
        return fs::absolute(resolved);
    }
    // Don't resolve links to folders, because OsSetSharedFileMode recognizes a shared folder by its
    // path.
    return fs::absolute(a_target);
}

void Remove(const std::string& a_path)
{
    if (!OsRemoveAll(a_path)) {
        OS_LOG_ERROR("remove failed...%d <%s>", errno, a_path.c_str());
    }
}

// Writes the folder that contains a_filePath to the disk. Otherwise a crash of the system could
// undo the renaming of the file.
void FlushParentFolder(const std::string& a_filePath)
{
    const OsFd folder = OsOpenFile(OsSplitPath(a_filePath).first, O_RDONLY | O_DIRECTORY);
    fsync(folder.Get());
}

// New versions have the temporary name ".NAME.PROCESSID.NUMBER.new". While a folder is being
// replaced, its old version can have the name ".NAME.PROCESSID.NUMBER.old".
constexpr std::string_view s_new = ".new";
constexpr std::string_view s_old = ".old";

// Returns the start of the temporary name, ".NAME.". A long NAME is cut off, because file systems
// limit the length of file names.
std::string GetTemporaryNamePrefix(const std::string& a_targetName)
{
    constexpr size_t maxLength = 200;
    return '.' + a_targetName.substr(0, maxLength) + '.';
}

// Returns true if a_name is a temporary name that begins with a_prefix.
bool IsTemporaryNameOfTarget(const std::string& a_name, const std::string& a_prefix)
{
    if (!a_name.starts_with(a_prefix)) {
        return false;
    }
    int length = 0; // remains 0 if one of the two numbers is missing
    std::sscanf(a_name.c_str() + a_prefix.size(), "%*u.%*u%n", &length);
    const std::string_view end = std::string_view(a_name).substr(a_prefix.size() + length);
    return length > 0 && (end == s_new || end == s_old);
}

// Opens and locks a file or folder. Returns an empty OsFd if this fails, for example because a
// running process has locked it.
OsFd Lock(const std::string& a_path)
{
    OsFd file = OsOpenFile(a_path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    return file && flock(file.Get(), LOCK_EX | LOCK_NB) == 0 ? std::move(file) : OsFd();
}

// Deletes the temporary files and folders that killed programs have left.
void DeleteAbandonedFiles(const std::string& a_folder, const std::string& a_namePrefix)
{
    OsForEachEntry(a_folder, [&a_namePrefix](const OsFolderEntry& a_entry) {
        if (IsTemporaryNameOfTarget(a_entry.name, a_namePrefix)) {
            OsDeleteIfAbandoned(a_entry.path);
        }
        return true;
    });
}

} // namespace

bool OsIsTemporaryFileName(std::string_view a_name)
{
    return a_name.starts_with('.') && a_name.ends_with(s_new);
}

void OsDeleteIfAbandoned(const std::string& a_temporaryPath)
{
    if (const OsFd file = Lock(a_temporaryPath)) {
        Remove(a_temporaryPath);
    }
}

std::string OsChooseTemporaryPath(const std::string& a_folder, const std::string& a_prefix)
{
    OsForEachEntry(a_folder, [&a_prefix](const OsFolderEntry& a_entry) {
        if (a_entry.name.starts_with('.' + a_prefix) && OsIsTemporaryFileName(a_entry.name)) {
            OsDeleteIfAbandoned(a_entry.path);
        }
        return true;
    });
    char path[g_osPathSize] = {};
    std::ignore = // logs any error itself
        COsFile::GetTempName(a_folder.c_str(), path, a_prefix.c_str(), sizeof path);
    return path;
}

void OsUndoInterruptedFolderReplacement(const std::string& a_folder)
{
    if (OsPathExists(a_folder)) {
        return;
    }
    const auto [parent, name] = OsSplitPath(a_folder);
    OsForEachEntry(parent, [&, front = GetTemporaryNamePrefix(name)](const OsFolderEntry& a_entry) {
        const bool isOld =
            IsTemporaryNameOfTarget(a_entry.name, front) && a_entry.name.ends_with(s_old);
        const OsFd old = isOld ? Lock(a_entry.path) : OsFd();
        return !old || !OsRename(a_entry.path, a_folder);
    });
}

OsFileReplacer::~OsFileReplacer()
{
    if (!m_temporaryPath.empty()) {
        Remove(m_temporaryPath);
    }
}

EOSSTS OsFileReplacer::CreateTemporary(const std::string& a_target, EOSFILETYPE a_type,
                                       bool a_skipCleanup)
{
    m_type = a_type;
    if (a_type == OS_FILETYPE_FOLDER) {
        OsUndoInterruptedFolderReplacement(a_target);
    }
    const bool isKnown =
        a_skipCleanup && lstat(a_target.c_str(), &m_oldState) == 0 && S_ISREG(m_oldState.st_mode);
    if (!isKnown && OsHasUntrustedSymlink(OsSplitPath(a_target).first)) {
        return OS_STS_ACCESSDENIED;
    }
    m_targetPath = isKnown ? a_target : GetPathToReplace(a_target, a_type == OS_FILETYPE_FILE);
    if (!isKnown && stat(m_targetPath.c_str(), &m_oldState) != 0) {
        m_oldState = {};
    } else if (a_type == OS_FILETYPE_FILE && !S_ISREG(m_oldState.st_mode)) {
        OS_LOG_ERROR("this is no file that can be replaced...<%s>", m_targetPath.c_str());
        return OS_STS_FAILED;
    }
    // Don't copy the set-user-ID bit of a file. The old file may belong to another user, but the
    // new one belongs to the user of this process. Folders keep the set-group-ID bit, which gives
    // new files the group of the folder.
    const mode_t dropped = a_type == OS_FILETYPE_FILE ? 07000 : 0;
    m_oldState.st_mode = OsGetModeWithoutUnsafeWrite(m_targetPath, m_oldState) & ~dropped;
    const EOSSTS status = CreateWithUniqueName(a_skipCleanup);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", m_targetPath.c_str());
        return status;
    }
    if (a_type == OS_FILETYPE_FILE && !HasOldVersion() && !m_mode) {
        OsSetSharedFileMode(m_targetPath, m_fd.Get());
    }
    return OS_STS_SUCCESS;
}

// Creates the empty file or folder. If the file will replace an existing file, only the current
// user can access the new file until Commit copies the permissions.
OsFd OsFileReplacer::CreateEmptyFileOrFolder(const std::string& a_path) const
{
    if (m_type == OS_FILETYPE_FOLDER) {
        return OsMakeFolder(a_path) ? OsOpenFile(a_path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW)
                                    : OsFd();
    }
    if (IsPrivate()) {
        return OsCreatePrivateFile(a_path);
    }
    const mode_t mode = HasOldVersion() || m_mode ? 0600 : 0666;
    return OsOpenFile(a_path, O_RDWR | O_CREAT | O_EXCL, mode);
}

EOSSTS OsFileReplacer::CreateWithUniqueName(bool a_skipCleanup)
{
    static std::atomic<unsigned> s_count{0};
    const auto [folder, name] = OsSplitPath(m_targetPath);
    const std::string front = GetTemporaryNamePrefix(name);
    if (!a_skipCleanup) {
        DeleteAbandonedFiles(folder, front);
    }
    for (;;) {
        const std::string path =
            folder + front + std::to_string(getpid()) + '.' + std::to_string(++s_count) + ".new";
        m_fd = CreateEmptyFileOrFolder(path);
        if (!m_fd && errno != EEXIST) {
            return OsStatusFromErrno(errno);
        }
        // Another process may have deleted the file as abandoned before it was locked. In this
        // case, try again with another name.
        if (m_fd && (flock(m_fd.Get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) &&
            OsIsPathOfOpenFile(path, m_fd.Get())) {
            m_temporaryPath = path;
            return OS_STS_SUCCESS;
        }
    }
}

// Gives the new version its final name.
//
// A plain rename() can't replace a folder that contains files, and can be slow for a file that
// isn't flushed. So for folders and for such files, first tries to exchange the names of the old
// and the new version.
bool OsFileReplacer::Rename(bool a_overwrite, bool a_isFlushed) const
{
    const auto rename = [this](unsigned a_flags) {
        return OsRename(m_temporaryPath, m_targetPath, a_flags);
    };
    // Not all file systems support flags for renameat2().
    const auto isUnknown = [] { return errno == EINVAL || errno == ENOSYS || errno == EXDEV; };
    if (m_type == OS_FILETYPE_FILE && a_isFlushed) {
        return a_overwrite ? rename(0) : rename(RENAME_NOREPLACE) || (isUnknown() && rename(0));
    }
    if (rename(RENAME_EXCHANGE)) {
        Remove(m_temporaryPath); // the old version, which now has the temporary name
        return true;
    }
    if (m_type == OS_FILETYPE_FILE) {
        return rename(0);
    }
    if (errno != ENOENT && !isUnknown()) {
        return false;
    }
    return ReplaceFolder();
}

// Gives the new folder its final name if the names of the old and the new folder can't be
// exchanged. First renames the old folder, so that OsUndoInterruptedFolderReplacement can restore
// it if the process is killed.
bool OsFileReplacer::ReplaceFolder() const
{
    const std::string aside =
        m_temporaryPath.substr(0, m_temporaryPath.size() - s_new.size()).append(s_old);
    const OsFd old = Lock(m_targetPath);
    const bool isAside = OsRename(m_targetPath, aside);
    if (!isAside && errno == EXDEV) {
        Remove(m_targetPath); // the folder belongs to a container image and can't be renamed
    } else if (!isAside && errno != ENOENT) {
        return false;
    }
    // The old folder is no longer at m_targetPath. If another process has created a new folder
    // there in the meantime, that folder is replaced, too.
    const auto takePlace = [this](const std::string& a_path) {
        int tries = 10;
        while (!OsRename(a_path, m_targetPath)) {
            if ((errno != ENOTEMPTY && errno != EEXIST) || --tries == 0) {
                return false;
            }
            Remove(m_targetPath);
        }
        return true;
    };
    if (!takePlace(m_temporaryPath)) {
        const int error = errno;
        takePlace(aside);
        errno = error;
        return false;
    }
    if (isAside) {
        Remove(aside);
    }
    return true;
}

// Only root can change the owner, and other users can only choose one of their own groups. So
// errors of fchown() are ignored.
//
// Some file systems, such as network folders, give all files the same owner and permissions, and
// refuse any change. So an error of fchmod() is ignored if the old version had the same
// permissions.
bool OsFileReplacer::CopyPermissions() const
{
    if (!HasOldVersion()) {
        [[maybe_unused]] const int refused = m_mode ? fchmod(m_fd.Get(), *m_mode) : 0;
        return true;
    }
    const mode_t mode = m_mode.value_or(m_oldState.st_mode) & 07777;
    // The old owner must not get a private file.
    if (!IsPrivate() && fchown(m_fd.Get(), m_oldState.st_uid, m_oldState.st_gid) != 0) {
        [[maybe_unused]] const int refused = fchown(m_fd.Get(), -1, m_oldState.st_gid);
    }
    struct stat state;
    return fchmod(m_fd.Get(), mode) == 0 ||
           (fstat(m_fd.Get(), &state) == 0 && state.st_mode == m_oldState.st_mode);
}

EOSSTS OsFileReplacer::Commit(bool a_overwrite, bool a_flush)
{
    const bool isFile = m_type == OS_FILETYPE_FILE;
    const bool isReady = !isFile || (CopyPermissions() && (!a_flush || fsync(m_fd.Get()) == 0));
    if (!isReady || !Rename(a_overwrite, a_flush)) {
        const EOSSTS status = OsStatusFromErrno(errno);
        OS_LOG_ERROR("Write failed...%d <%s>", errno, m_targetPath.c_str());
        return status;
    }
    m_temporaryPath.clear();
    if (isFile && a_flush) {
        FlushParentFolder(m_targetPath);
    }
    return OS_STS_SUCCESS;
}
