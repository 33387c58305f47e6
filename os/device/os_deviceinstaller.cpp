#include "os/device/os_deviceinstaller.h"

#include "os/base/os_object.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"

bool OsIsInstallerRunning(int a_programMask, unsigned long long* a_pid)
try {
    enum : int { WIZARD = 1, REMOVAL = 2 };
    uint64_t pid = 0;
    const auto isRunning = [&](const char* a_names, const char* a_user) {
        return COsThread::FindProcessByName(a_names, 0, &pid, 1, a_user) == OS_STS_SUCCESS;
    };
    const char* const user =
        COsCfg::UseUsersFolder() != 0 ? COsCfg::GetText(OS_CFGTAG_USERNAME) : nullptr;
    const bool isFound =
        ((a_programMask & REMOVAL) != 0 && isRunning("UNWISE.EXE", nullptr)) ||
        ((a_programMask & WIZARD) != 0 && isRunning("morvasetupwizard|morvas~1", user));
    if (a_pid != nullptr) {
        *a_pid = isFound ? pid : 0;
    }
    return isFound;
}
OS_CATCH(false)
