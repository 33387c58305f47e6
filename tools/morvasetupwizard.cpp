// Chooses a scanner for the scanner service, and prints its device record:
//     morvasetupwizard            the scanner that is connected by USB
//     morvasetupwizard ADDRESS    the network scanner with this name or address
//
// Install the program in the same folder as the library of the scanner's model. Don't rename it,
// because the scanner service recognizes it by its name.

#include <cstdio>

#include "os/base/memory/os_cosmem.h"
#include "os/start/os_services.h"
#include "os/usb/os_cosusb.h"

int main(int a_argc, char** a_argv)
{
    const bool isInNetwork = a_argc > 1;
    bool isFound = false;
    OsServicesStart(nullptr);
    COsUsb::StartVuscannerserviceDesktop(); // does nothing if the service is already running
    {
        COsUsb tool(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_FILTER,
                    "<devicelist></devicelist>");
        char* device = nullptr;
        const EOSSTS status =
            tool.MonitorConfigureSet(isInNetwork ? "" : "usb", isInNetwork ? a_argv[1] : "",
                                     "false", &device, nullptr, nullptr);
        isFound = status == OS_STS_SUCCESS && device != nullptr;
        std::puts(isFound ? device : "nothing found");
        OsMemFree(device);
    }
    OsServicesStop();
    return isFound ? 0 : 1;
}
