#include "os/device/os_devicebusy.h"

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

static bool IsLocked(const std::string& a_path)
{
    COsFile file;
    return file.Open(a_path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                     OS_FILESHARE_READWRITE) == OS_STS_SUCCESS &&
           file.TestLock(0, 1) == OS_STS_BUSY;
}

int OsUsbIsBusy(const char* a_folder)
{
    const bool isOwn = *OsStrOr(a_folder) == '\0';
    const char* const folder =
        isOwn ? COsCfg::GetText(OS_CFGTAG_DEVICE_DIRECTORY_LEGACY) : a_folder;
    bool isBusy = false;
    const bool isThere = (isOwn || COsString::StrEndsWith(folder, "device", true)) &&
                         OsForEachEntry(folder, [&isBusy](const OsFolderEntry& a_entry) {
                             isBusy = a_entry.name.ends_with(".lock") && IsLocked(a_entry.path);
                             return !isBusy;
                         });
    return isThere ? isBusy : -1;
}
