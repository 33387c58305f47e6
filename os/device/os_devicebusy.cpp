#include "os/device/os_devicebusy.h"

#include <fcntl.h>

#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

bool OsUsbIsLocked(const std::string& a_path)
{
    const OsFd file = OsOpenFile(a_path, O_RDONLY);
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_len = 1;
    return file && fcntl(file.Get(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

int OsUsbIsBusy(const char* a_folder)
{
    const bool isOwn = *OsStrOr(a_folder) == '\0';
    const char* const folder =
        isOwn ? COsCfg::GetText(OS_CFGTAG_DEVICE_DIRECTORY_LEGACY) : a_folder;
    bool isBusy = false;
    const bool isThere = (isOwn || COsString::StrEndsWith(folder, "device", true)) &&
                         OsForEachEntry(folder, [&isBusy](const OsFolderEntry& a_entry) {
                             isBusy =
                                 a_entry.name.ends_with(".lock") && OsUsbIsLocked(a_entry.path);
                             return !isBusy;
                         });
    return isThere ? isBusy : -1;
}
