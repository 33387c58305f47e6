// The scanner service, which looks for scanners on behalf of all drivers of a computer. The real
// one is another product; this is all that the library needs of it.

#include <csignal>
#include <string>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_services.h"
#include "os/usb/os_cosusb.h"

static EOSSTS OnFilters(void* a_watch)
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
    sigprocmask(SIG_BLOCK, &signals, nullptr); // also for the threads to come
    OsServicesStart(nullptr);
    {
        COsFile filters;
        const std::string folder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED) +
                                   std::string("/vuscannerservice/filters");
        std::ignore = COsFile::Create(folder.c_str()); // or it is there
        std::ignore =
            filters.MonitorStart("filters", folder.c_str(), "*.filter", OnFilters, nullptr);
        int signal = SIGUSR1;
        while (signal == SIGUSR1) { // users have chosen other scanners: a new monitor reads them
            COsUsb monitor(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_SERVICE);
            if (monitor.MonitorStart() != OS_STS_SUCCESS) {
                break; // another service runs, or no model needs one
            }
            // Whose buttons a scanner's panel shows. A service for several users says so whenever
            // one logs in or out.
            monitor.MonitorUserChanged("true", "1", COsCfg::GetText(OS_CFGTAG_USERNAME));
            sigwait(&signals, &signal);
        }
    }
    OsServicesStop();
}
