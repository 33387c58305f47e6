// Starts and stops the OS services with the driver's own configuration keys.

#include "drv/drv_services.h"

#include "drv/drv_cfgtable.h"
#include "os/base/os_mutex.h"
#include "os/base/os_object.h"
#include "os/start/os_services.h"
#include "os/usb/os_cosusb.h"

static OsMutex s_lock;
static int s_users OS_GUARDED_BY(s_lock) = 0;
static bool s_isStarted OS_GUARDED_BY(s_lock) = false; // never reset: a second start isn't possible

bool DrvOsServicesStart(const char* a_openingTask)
{
    OsGuard guard(s_lock);
    if (s_users > 0) {
        ++s_users;
        return true;
    }
    if (s_isStarted) {
        return false;
    }
    s_isStarted = true;
    const OsMemoryShortageDetector shortage;
    OsServicesProcessInterfaceOpen(a_openingTask, 0);
    if (!OsServicesTryStart(DrvCreateOsServicesArguments().c_str()) || shortage.HasOccurred()) {
        OsServicesStop();
        return false;
    }
    ++s_users;
    guard.Unlock();
    COsUsb::StartVuscannerserviceDesktop();
    return true;
}

void DrvOsServicesStop()
{
    const OsGuard guard(s_lock);
    if (s_users > 0 && --s_users == 0) {
        OsServicesStop();
    }
}
