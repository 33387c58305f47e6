#include "dev/dev_callerfolder.h"

#include <charconv>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/process/os_cosprocess.h"
#include "os/process/os_costhread.h"

// The name of each process's subfolder consists of this string and the OsProcessMark of the
// process.
static constexpr std::string_view s_beginning = "caller.";

static bool IsShared(const std::string& a_logFolder)
{
    return a_logFolder.starts_with(std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) +
                                   "/isis/log/");
}

std::string DevCallerFolder()
{
    const std::string folder = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    return IsShared(folder) ? folder + "/" + std::string(s_beginning) +
                                  std::to_string(OsProcessGetMark(COsThread::GetProcessId()))
                            : folder;
}

std::string DevCallerFile(const std::string& a_name)
{
    const std::string folder = DevCallerFolder();
    if (!OsIsThere(folder)) {
        DevDropCallerFolders(); // otherwise, the folders of ended processes would accumulate
    }
    OsNeedFolder(folder);
    return folder + "/" + a_name;
}

void DevDropCallerFolders()
{
    OsForEachEntry(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), [](const OsFolderEntry& a_entry) {
        const std::string& name = a_entry.name;
        OsProcessMark mark = 0;
        if (name.starts_with(s_beginning) &&
            std::from_chars(name.data() + s_beginning.size(), name.data() + name.size(), mark).ec ==
                std::errc() &&
            !OsProcessLives(mark)) {
            OsDropFolder(a_entry.path);
        }
        return true;
    });
}
