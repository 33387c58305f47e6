// A scanner service for tests. The real service is a separate product. This program does only what
// the library needs.

#include <csignal>
#include <string>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_services.h"
#include "os/usb/os_cosusb.h"

static EOSSTS OnFilterChange(void* a_watch)
{
    bool isOnlyTheStart = false;
    std::ignore = static_cast<COsFile*>(a_watch)->MonitorGetInfo(&isOnlyTheStart, nullptr, 0,
                                                                 nullptr, nullptr, nullptr);
    return isOnlyTheStart || kill(getpid(), SIGUSR1) == 0 ? OS_STS_SUCCESS : OS_STS_FAILED;
}

int main()
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGTERM, SIGINT, SIGUSR1}) {
        sigaddset(&signals, signal);
    }
    sigprocmask(SIG_BLOCK, &signals, nullptr); // threads that start later inherit the mask
    OsServicesStart(nullptr);
    {
        COsFile filters;
        const std::string folder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED) +
                                   std::string("/vuscannerservice/filters");
        std::ignore = COsFile::Create(folder.c_str()); // fails if the folder exists already
        std::ignore =
            filters.MonitorStart("filters", folder.c_str(), "*.filter", OnFilterChange, nullptr);
        int signal = SIGUSR1;
        // The signal SIGUSR1 means that the filters have changed. A new monitor then reads them.
        while (signal == SIGUSR1) {
            COsUsb monitor(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_SERVICE);
            if (monitor.MonitorStart() != OS_STS_SUCCESS) {
                break; // another service is running, or no model needs a service
            }
            // Reports which user is logged in, because scanners show the buttons of this user on
            // their panels. A service for several users would report each login and logout.
            monitor.MonitorUserChanged("true", "1", COsCfg::GetText(OS_CFGTAG_USERNAME));
            sigwait(&signals, &signal);
        }
    }
    OsServicesStop();
}
