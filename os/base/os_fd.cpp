// Permissions of files and folders that the programs of all users share.

#include "os/base/os_fd.h"
#include "os/base/os_cfgvalue.h"

#include <sys/stat.h>

std::string OsGetPathOfFd(int a_fd) { return "/proc/self/fd/" + std::to_string(a_fd); }

mode_t OsGetSharedFileMode()
{
    // The default is 0777. It also replaces a configured mode of 0, with which users couldn't open
    // the files.
    constexpr long everybody = 0777;
    // Any user can write const.ini. So ignore the set-user-ID bit: other users could write a
    // program into the new file, and run it as the user of this process.
    const long mode = OsGetCfgLong(OS_CFGTAG_FORCE_FILE_CREATION_MASK, everybody) & everybody;
    return static_cast<mode_t>(mode == 0 ? everybody : mode);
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

bool OsIsBelowSharedRoot(std::string_view a_path)
{
    const std::string root = OsGetCfgText(OS_CFGTAG_ROOT_PATH);
    return !root.empty() && a_path.starts_with(root) &&
           (a_path.size() == root.size() || a_path[root.size()] == '/');
}

void OsSetModeIfEmpty(int a_fd, mode_t a_mode)
{
    struct stat state = {};
    if (fstat(a_fd, &state) == 0 && state.st_size == 0 && (state.st_mode & 07777) != a_mode) {
        // This fails if the file belongs to another user. That user's program has already set the
        // mode.
        fchmod(a_fd, a_mode);
    }
}

void OsSetSharedFileMode(std::string_view a_path, int a_fd)
{
    struct stat state = {};
    if (OsIsBelowSharedRoot(a_path) && fstat(a_fd, &state) == 0) {
        state.st_mode = OsGetSharedFileMode();
        OsSetModeIfEmpty(a_fd, OsGetModeWithoutUnsafeWrite(a_path, state));
    }
}
