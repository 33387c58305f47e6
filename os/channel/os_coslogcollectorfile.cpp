// Opens the log files that the collector appends to.

#include "os/channel/os_coslogcollectorfile.h"

#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>

#include "os/base/os_coslog.h"

namespace {

// Goes one folder down, creating it when it is missing.
OsFd Enter(const OsFd& a_folder, const char* a_name)
{
    constexpr mode_t everybody = 0777;
    if (mkdirat(a_folder.Get(), a_name, everybody) == 0) {
        fchmodat(a_folder.Get(), a_name, everybody, 0);
    }
    return OsFd(openat(a_folder.Get(), a_name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// A plain file with no second name elsewhere.
OsFd OpenToAppend(const OsFd& a_folder, const char* a_name)
{
    OsFd file(openat(a_folder.Get(), a_name,
                     O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666));
    struct stat status {};
    if (file &&
        (fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_nlink != 1)) {
        file.Reset();
    }
    if (file && status.st_size == 0) {
        fchmod(file.Get(), 0666); // whoever sends may write to it directly next time
    }
    return file;
}

} // namespace

std::string OsLogRoot(const std::string& a_logFolder)
{
    const size_t last = a_logFolder.rfind('/');
    const bool isOneOfMany =
        last != std::string::npos && a_logFolder.find("log.", last) == last + 1;
    return isOneOfMany ? a_logFolder.substr(0, last) : a_logFolder;
}

OsFd OsOpenCollectedLog(const std::string& a_root, const std::string& a_path)
{
    OsFd file;
    if (!a_root.empty() && a_path.starts_with(a_root + "/") && a_path.ends_with(".log")) {
        OsFd folder(open(a_root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        size_t start = a_root.size() + 1;
        for (size_t end = a_path.find('/', start); folder && end != std::string::npos;
             start = end + 1, end = a_path.find('/', start)) {
            const std::string name = a_path.substr(start, end - start);
            folder = name == ".." ? OsFd() : Enter(folder, name.c_str());
        }
        if (folder) {
            file = OpenToAppend(folder, a_path.c_str() + start);
        }
    }
    if (!file) {
        OS_LOG_ERROR("log file refused...<%s>", a_path.c_str());
    }
    return file;
}
