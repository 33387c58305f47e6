// Opens the log files that the collector appends to.

#define OS_SOURCE "os_coslogcollector"
#include "os/channel/os_coslogcollectorfile.h"

#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>

#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

namespace {

// Programs keep their logs side by side, in folders "log.<time>": the root is what holds them.
std::string LogRoot()
{
    const std::string folder = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    const size_t last = folder.rfind('/');
    const bool isOneOfMany = last != std::string::npos && folder.find("log.", last) == last + 1;
    return isOneOfMany ? folder.substr(0, last) : folder;
}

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

OsFd OsOpenCollectedLog(const std::string& a_path)
{
    const std::string root = LogRoot();
    OsFd file;
    if (!root.empty() && a_path.starts_with(root + "/") && a_path.ends_with(".log")) {
        OsFd folder(open(root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        size_t start = root.size() + 1;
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
