#include "os/device/os_devicebusy.h"

#include <fcntl.h>

#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

bool OsIsLockFileHeld(const std::string& a_path)
{
    const OsFd file = OsOpenFile(a_path, O_RDONLY);
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_len = 1;
    return file && fcntl(file.Get(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

int OsIsAnyScannerInUse(const char* a_lockFileFolder)
{
    const bool isOwn = *OsStrOrDefault(a_lockFileFolder) == '\0';
    const char* const folder =
        isOwn ? COsCfg::GetText(OS_CFGTAG_DEVICE_DIRECTORY_LEGACY) : a_lockFileFolder;
    bool isBusy = false;
    const bool isThere = (isOwn || COsString::StrEndsWith(folder, "device", true)) &&
                         OsForEachEntry(folder, [&isBusy](const OsFolderEntry& a_entry) {
                             isBusy =
                                 a_entry.name.ends_with(".lock") && OsIsLockFileHeld(a_entry.path);
                             return !isBusy;
                         });
    return isThere ? isBusy : -1;
}

// Another process that releases the lock may delete the file after it was opened here. In that
// case, the next attempt creates a new file.
EOSSTS OsAcquireLockFile(COsFile& a_lockFile, const std::string& a_path, int a_timeoutMs)
{
    for (int i = 0; i < 3; ++i) {
        EOSSTS status = a_lockFile.Open(a_path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE,
                                        OS_FILESHARE_READWRITE);
        if (status == OS_STS_SUCCESS) {
            a_lockFile.KeepFromForks();
            status = a_lockFile.Lock(0, 1, a_timeoutMs, nullptr, false, false);
        }
        if (status != OS_STS_SUCCESS || OsPathExists(a_path)) {
            return status;
        }
        std::ignore = a_lockFile.Close();
    }
    return OS_STS_FAILED;
}
