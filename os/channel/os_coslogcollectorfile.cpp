// Opens the log files to which the log collector appends data.

#include "os/channel/os_coslogcollectorfile.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>

#include "os/base/os_coslog.h"
#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/config/os_coscfg.h"

namespace {

// Opens a subfolder, and creates it if it is missing.
OsFd Enter(const OsFd& a_folder, const char* a_name)
{
    OsCreateFolderWithMode(OsGetPathOfFd(a_folder.Get()) + '/' + a_name); // fails if it exists
    return OsFd(openat(a_folder.Get(), a_name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// Opens a file to append data. Refuses files with a second hard link, because such a link could
// lead to a file in another folder.
OsFd OpenFileForAppending(const OsFd& a_folder, const char* a_name)
{
    constexpr int options = O_WRONLY | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    OsFd file(openat(a_folder.Get(), a_name, options | O_CREAT | O_EXCL, 0666));
    if (file) {
        // Give all users write access regardless of the umask, because their processes can also
        // write to the file without the log collector.
        fchmod(file.Get(), 0666);
    } else {
        file = OsFd(openat(a_folder.Get(), a_name, options));
    }
    struct stat status {};
    if (file &&
        (fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_nlink != 1)) {
        file.Reset();
    }
    return file;
}

bool IsLogFileInFolder(const std::string& a_rootFolder, const std::string& a_path)
{
    return !a_rootFolder.empty() && a_path.starts_with(a_rootFolder + "/") &&
           a_path.ends_with(".log");
}

OsFd OpenLogFileInFolder(const std::string& a_rootFolder, const std::string& a_path)
{
    OsFd folder = OsOpenFile(a_rootFolder, O_PATH | O_DIRECTORY);
    size_t start = a_rootFolder.size() + 1;
    for (size_t end = a_path.find('/', start); folder && end != std::string::npos;
         start = end + 1, end = a_path.find('/', start)) {
        const std::string name = a_path.substr(start, end - start);
        folder = name == ".." ? OsFd() : Enter(folder, name.c_str());
    }
    return folder ? OpenFileForAppending(folder, a_path.c_str() + start) : OsFd();
}

} // namespace

std::vector<std::string> OsGetAllowedLogFolders(const std::string& a_logFolder)
{
    // If the log folder is named "log.<time>", other programs have similar log folders next to it.
    // So return the parent folder, which contains all of them.
    const size_t last = a_logFolder.rfind('/');
    const bool isOneOfMany =
        last != std::string::npos && a_logFolder.find("log.", last) == last + 1;
    return {COsCfg::GetText(OS_CFGTAG_ROOT_PATH),
            isOneOfMany ? a_logFolder.substr(0, last) : a_logFolder};
}

OsFd OsOpenLogFileForAppending(const std::vector<std::string>& a_allowedFolders,
                               const std::string& a_path)
{
    constexpr size_t maxLength = 1023;
    // Refuse a path that contains a NUL. The system would read it only up to the NUL, and open a
    // different file than the one that was checked.
    const bool isPath = a_path.size() <= maxLength && a_path.find('\0') == std::string::npos;
    const auto root = std::ranges::find_if(a_allowedFolders, [&](const std::string& a_root) {
        return IsLogFileInFolder(a_root, a_path);
    });
    OsFd file =
        isPath && root != a_allowedFolders.end() ? OpenLogFileInFolder(*root, a_path) : OsFd();
    if (!file) {
        OS_LOG_ERROR("log file refused...<%s>", a_path.c_str());
    }
    return file;
}
