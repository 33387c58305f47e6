// The permissions of files that the programs of all users share.

#include "os/base/os_fd.h"
#include "os/base/os_cfgvalue.h"

#include <fcntl.h>
#include <sys/stat.h>

mode_t OsSharedFileMode()
{
    // Unset or 0 would make a file that nobody can open.
    constexpr long everybody = 0777;
    const long mode = OsCfgLong(OS_CFGTAG_FORCE_FILE_CREATION_MASK, everybody);
    return static_cast<mode_t>(mode == 0 ? everybody : mode);
}

mode_t OsWithoutOthers(std::string_view a_path, const struct stat& a_file)
{
    const bool isRootsAlone = a_file.st_uid == 0 && a_path.ends_with(".buttons");
    return a_file.st_mode & ~(isRootsAlone ? 0022u : 0u);
}

void OsShareFile(std::string_view a_path, int a_fd)
{
    const std::string root = OsCfgText(OS_CFGTAG_ROOT_PATH);
    if (root.empty() || a_path.find(root) == std::string_view::npos) {
        return;
    }
    struct stat state = {};
    if (fstat(a_fd, &state) != 0) {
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
