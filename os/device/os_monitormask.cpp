#include "os/device/os_monitormask.h"

#include <strings.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceconfig.h"
#include "os/file/os_cosfile.h"

static bool IsNetworkNeeded()
{
    bool isNeeded = false;
    OsForEachEntry(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY), [&](const OsFolderEntry& a_entry) {
        const std::string library = OsDeviceLibraryPath(a_entry.path);
        if (strcasecmp(a_entry.name.c_str(), "vuscannerservice") != 0 && OsPathExists(library)) {
            COsDeviceList::IsVuScannerServiceSupported(library.c_str(), nullptr, &isNeeded);
        }
        return !isNeeded;
    });
    return isNeeded;
}

unsigned OsGetScannerKindsToMonitor()
{
    constexpr long asUsual = -1;
    long mask = COsCfg::GetEnvLong("TAV_MONITORMASK", 0);
    if (mask == 0) {
        mask = COsCfg::GetLong(OS_CFGTAG_FORCE_MONITOR_MASK, 0);
    }
    if (mask == asUsual || (mask & OS_MONITORMASK_FORCED) == 0) {
        OS_LOG_DEBUG("usbpnp>>> USB only (Linux/Mac restriction)...");
        return OS_MONITORMASK_USB;
    }
    const unsigned forced = static_cast<unsigned>(mask) & ~unsigned{OS_MONITORMASK_FORCED};
    OS_LOG_DEBUG("usbpnp>>> ForceMonitorMask forced to 0x%x...", forced);
    if (forced > OS_MONITORMASK_USB && !IsNetworkNeeded()) {
        OS_LOG_DEBUG("usbpnp>>> USB only (we didn't detect any network capable scanners)...");
        return OS_MONITORMASK_USB;
    }
    return forced;
}
