// Permissions of files and folders that the programs of all users share.

#include "os/base/os_fd.h"
#include "os/base/os_cfgvalue.h"

#include <atomic>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>

mode_t OsGetSharedFileMode()
{
    // The default is 0777. It also replaces a configured mode of 0, with which users couldn't open
    // the files.
    constexpr long everybody = 0777;
    // Any user can write const.ini. So ignore the set-user-ID bit: other users could write a
    // program into the new file, and run it as the user of this process.
    const long mode = OsGetCfgLong(OS_CFGTAG_FORCE_FILE_CREATION_MASK, everybody) & everybody;
    // The new file may contain text from other users. So it must not look like a file that only its
    // owner can write, because OsReadIniFile and the scanner service trust such files.
    return static_cast<mode_t>(mode == 0 ? everybody : mode | S_IWGRP);
}

bool OsIsScannerButtonsFile(std::string_view a_path) { return a_path.ends_with(".buttons"); }

mode_t OsGetModeWithoutUnsafeWrite(std::string_view a_path, const struct stat& a_file)
{
    const bool isRootsAlone = a_file.st_uid == 0 && OsIsScannerButtonsFile(a_path);
    return a_file.st_mode & ~(isRootsAlone ? 0022u : 0u);
}

bool OsIsInSharedFolder(std::string_view a_path)
{
    const std::string root = OsGetCfgText(OS_CFGTAG_ROOT_PATH);
    return !root.empty() && a_path.find(root) != std::string_view::npos;
}

void OsSetSharedFileMode(std::string_view a_path, int a_fd)
{
    struct stat state = {};
    if (!OsIsInSharedFolder(a_path) || fstat(a_fd, &state) != 0) {
        return;
    }
    const mode_t before = state.st_mode & 07777;
    const bool isRead = (fcntl(a_fd, F_GETFL) & O_ACCMODE) == O_RDONLY;
    // Don't correct an unsafe mode if the file is opened only for reading. The mode warns the code
    // that reads the file: other users may have changed the file.
    if (isRead && OsGetModeWithoutUnsafeWrite(a_path, state) != state.st_mode) {
        return;
    }
    state.st_mode = OsGetSharedFileMode();
    const mode_t mode = OsGetModeWithoutUnsafeWrite(a_path, state);
    if (before != mode) {
        // This fails if the file belongs to another user. That user's program has already set the
        // mode.
        fchmod(a_fd, mode);
    }
}

static bool CreateFolderAtomically(const std::string& a_temporaryPath, const std::string& a_path,
                                   mode_t a_mode)
{
    struct stat state = {};
    if (mkdir(a_temporaryPath.c_str(), 0700) != 0) {
        return false;
    }
    {
        // Don't use chmod(): another user could already have replaced the folder by a link.
        const OsFd folder(
            open(a_temporaryPath.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (fstat(folder.Get(), &state) != 0) {
            return false;
        }
        fchmod(folder.Get(), (state.st_mode & 07000) | a_mode); // keeps an inherited setgid bit
    }
    // Some file systems don't support RENAME_NOREPLACE. Use rename there, which replaces a_path
    // only if it is an empty folder.
    if (renameat2(AT_FDCWD, a_temporaryPath.c_str(), AT_FDCWD, a_path.c_str(), RENAME_NOREPLACE) ==
            0 ||
        ((errno == EINVAL || errno == ENOSYS) &&
         rename(a_temporaryPath.c_str(), a_path.c_str()) == 0)) {
        return true;
    }
    const int error = errno;
    rmdir(a_temporaryPath.c_str());
    errno = error;
    return false;
}

bool OsCreateFolderWithMode(const std::string& a_path, mode_t a_mode)
{
    static std::atomic<unsigned> s_count{0};
    constexpr int tries = 3; // another process may delete the temporary folder, so try again
    const std::string front =
        a_path.substr(0, a_path.rfind('/') + 1) + '.' + std::to_string(getpid()) + '.';
    struct stat state = {};
    for (int i = 0; i < tries && lstat(a_path.c_str(), &state) != 0; ++i) {
        if (CreateFolderAtomically(front + std::to_string(++s_count) + ".new", a_path, a_mode)) {
            return true;
        }
        if (errno != EEXIST && errno != ENOENT) {
            return false;
        }
    }
    errno = lstat(a_path.c_str(), &state) == 0 ? EEXIST : errno;
    return false;
}
