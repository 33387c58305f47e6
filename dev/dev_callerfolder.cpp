#include "dev/dev_callerfolder.h"

#include <charconv>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/process/os_cosprocess.h"
#include "os/process/os_costhread.h"

// Processes that share a log folder each have a subfolder there. The name of a subfolder consists
// of this string and the OsProcessIdentity of the process.
static constexpr std::string_view s_folderPrefix = "caller.";

static bool IsSharedLogFolder(const std::string& a_logFolder)
{
    return a_logFolder.starts_with(std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) +
                                   "/isis/log/");
}

std::string DevFrontEndFolderPath()
{
    const std::string folder = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    return IsSharedLogFolder(folder)
               ? folder + "/" + std::string(s_folderPrefix) +
                     std::to_string(OsProcessGetIdentity(COsThread::GetProcessId()))
               : folder;
}

std::string DevFrontEndFilePath(const std::string& a_fileName)
{
    const std::string folder = DevFrontEndFolderPath();
    if (!OsPathExists(folder)) {
        DevDeleteOldFrontEndFolders(); // otherwise, the folders of ended processes would accumulate
    }
    OsCreateFolderIfMissing(folder);
    return folder + "/" + a_fileName;
}

void DevDeleteOldFrontEndFolders()
{
    OsForEachEntry(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), [](const OsFolderEntry& a_entry) {
        const std::string& name = a_entry.name;
        OsProcessIdentity mark = 0;
        if (name.starts_with(s_folderPrefix) &&
            std::from_chars(name.data() + s_folderPrefix.size(), name.data() + name.size(), mark)
                    .ec == std::errc() &&
            !OsProcessIsRunning(mark)) {
            OsDeleteFolder(a_entry.path);
        }
        return true;
    });
}
