// The permissions of files that the programs of all users share.

#include "os/base/os_fd.h"
#include "os/base/os_cfgvalue.h"

#include <sys/stat.h>

mode_t OsSharedFileMode()
{
    // Unset or 0 would make a file that nobody can open.
    constexpr long everybody = 0777;
    const long mode = OsCfgLong(OS_CFGTAG_FORCE_FILE_CREATION_MASK, everybody);
    return static_cast<mode_t>(mode == 0 ? everybody : mode);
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
    // What the buttons of a scanner start, root's services start as the owner of this file: root's
    // own is written by root alone.
    const bool isRootsAlone = state.st_uid == 0 && a_path.ends_with(".buttons");
    const mode_t mode = OsSharedFileMode() & ~(isRootsAlone ? 0022u : 0u);
    if ((state.st_mode & 07777) != mode) {
        fchmod(a_fd, mode); // fails for the file of another user, who has done it
    }
}
