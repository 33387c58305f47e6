// The permissions of files that the programs of all users share.

#include "os/base/os_fd.h"
#include "os/base/os_cfgvalue.h"

#include <atomic>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>

mode_t OsSharedFileMode()
{
    // Unset or 0 would make a file that nobody can open.
    constexpr long everybody = 0777;
    const long mode = OsCfgLong(OS_CFGTAG_FORCE_FILE_CREATION_MASK, everybody);
    return static_cast<mode_t>(mode == 0 ? everybody : mode);
}

bool OsBelongsToWriter(std::string_view a_path) { return a_path.ends_with(".buttons"); }

mode_t OsWithoutOthers(std::string_view a_path, const struct stat& a_file)
{
    const bool isRootsAlone = a_file.st_uid == 0 && OsBelongsToWriter(a_path);
    return a_file.st_mode & ~(isRootsAlone ? 0022u : 0u);
}

bool OsIsShared(std::string_view a_path)
{
    const std::string root = OsCfgText(OS_CFGTAG_ROOT_PATH);
    return !root.empty() && a_path.find(root) != std::string_view::npos;
}

void OsShareFile(std::string_view a_path, int a_fd)
{
    struct stat state = {};
    if (!OsIsShared(a_path) || fstat(a_fd, &state) != 0) {
        return;
    }
    const mode_t before = state.st_mode & 07777;
    const bool isRead = (fcntl(a_fd, F_GETFL) & O_ACCMODE) == O_RDONLY;
    if (isRead && OsWithoutOthers(a_path, state) != state.st_mode) {
        return; // others may have written it, and that has to be seen
    }
    state.st_mode = OsSharedFileMode();
    const mode_t mode = OsWithoutOthers(a_path, state);
    if (before != mode) {
        fchmod(a_fd, mode); // fails for the file of another user, who has done it
    }
}

static bool MakeFolder(const std::string& a_made, const std::string& a_path, mode_t a_mode)
{
    struct stat state = {};
    if (mkdir(a_made.c_str(), 0700) != 0 || stat(a_made.c_str(), &state) != 0) {
        return false;
    }
    chmod(a_made.c_str(), (state.st_mode & 07000) | a_mode); // its group may be for all in it
    // Where the system can't refuse to replace, it replaces nothing but an empty folder.
    if (renameat2(AT_FDCWD, a_made.c_str(), AT_FDCWD, a_path.c_str(), RENAME_NOREPLACE) == 0 ||
        ((errno == EINVAL || errno == ENOSYS) && rename(a_made.c_str(), a_path.c_str()) == 0)) {
        return true;
    }
    const int error = errno;
    rmdir(a_made.c_str());
    errno = error;
    return false;
}

bool OsMakeFolder(const std::string& a_path, mode_t a_mode)
{
    static std::atomic<unsigned> s_count{0};
    constexpr int tries = 3; // who tidies up may take what is called so for abandoned
    const std::string front =
        a_path.substr(0, a_path.rfind('/') + 1) + '.' + std::to_string(getpid()) + '.';
    struct stat state = {};
    for (int i = 0; i < tries && lstat(a_path.c_str(), &state) != 0; ++i) {
        if (MakeFolder(front + std::to_string(++s_count) + ".new", a_path, a_mode)) {
            return true;
        }
        if (errno != EEXIST && errno != ENOENT) {
            return false;
        }
    }
    errno = lstat(a_path.c_str(), &state) == 0 ? EEXIST : errno;
    return false;
}
