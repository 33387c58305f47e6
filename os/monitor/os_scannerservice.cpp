#include "os/monitor/os_scannerservice.h"

#include "os/base/os_costime.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosmonitoronline.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceinstaller.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_cosspawn.h"
#include "os/process/os_costhread.h"

static std::string GetServiceProgramPath()
{
    return COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY) +
           std::string("/vuscannerservice/vuscannerservice");
}

namespace {

// Determines whether this driver uses the scanner service. This depends on the model, the
// configuration, and the installed programs.
struct ServiceDecision {
    ServiceDecision();
    bool IsModelSupported();

    bool isUsed = false;
    bool isNotExcluded = true;
};

bool ServiceDecision::IsModelSupported()
{
    const std::string library =
        OsDeviceLibraryPath(std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                            COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL));
    return OsIsRunningInScannerService() || COsDeviceList::IsVuScannerServiceSupported(
                                                library.c_str(), nullptr, nullptr, &isNotExcluded);
}

ServiceDecision::ServiceDecision()
{
    const int forced = GetForceProbe(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL));
    if (forced == 0) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice ForceProbe=0, legacy path...");
        if (OsIsInstallerRunning(1, nullptr)) {
            OS_LOG_ERROR("usbpnp>>> running the connection tool with ForceProbe=0 isn't supported, "
                         "it will always fail...");
        }
    } else if (forced == 1) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice ForceProbe=1, force pnp.list path...");
        isUsed = true;
    } else {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice ForceProbe=%d, we'll figure it out...", forced);
        const std::string program = GetServiceProgramPath();
        isUsed = IsModelSupported() && OsPathExists(program);
        if (!isUsed) {
            OS_LOG_DEBUG("usbpnp>>> vuscannerservice not found...<%s>", program.c_str());
        }
    }
}

} // namespace

bool OsUsesScannerService(bool* a_canModelUseService)
{
    static const ServiceDecision s_decision;
    if (a_canModelUseService != nullptr) {
        *a_canModelUseService = s_decision.isNotExcluded;
    }
    return s_decision.isUsed;
}

EOSSCANNERSERVICE OsGetScannerServiceState()
{
    if (!OsUsesScannerService()) {
        return OS_SCANNERSERVICE_NONE;
    }
    const bool isOnline = COsMonitorOnline::IsServiceRunning();
    OS_LOG_DEBUG("usbpnp>>> vuscannerservice %s...", isOnline ? "is running" : "isn't running");
    return isOnline ? OS_SCANNERSERVICE_ONLINE : OS_SCANNERSERVICE_OFFLINE;
}

// Returns true if the scanner service must be started for this user. If each user needs a separate
// process of the service (see COsCfg::UseUsersFolder), the service can be online although this
// user's process isn't running.
static bool IsUserServiceMissing(EOSSCANNERSERVICE a_state)
{
    if (a_state == OS_SCANNERSERVICE_ONLINE) {
        return COsCfg::UseUsersFolder() != 0 &&
               COsThread::FindProcessByName("vuscannerservice", 0, nullptr, 0,
                                            COsCfg::GetText(OS_CFGTAG_USERNAME)) != OS_STS_SUCCESS;
    }
    return a_state == OS_SCANNERSERVICE_OFFLINE;
}

void OsStartDesktopScannerService()
{
    // With OS_SPAWNFLAGS_SERVICE, the program continues to run after this process has ended. Spawn
    // writes the other flags (0x1209) to the log, but otherwise ignores them.
    constexpr unsigned flags = 0x1209 | OS_SPAWNFLAGS_SERVICE;
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_START_DESKTOP_VUSCANNER_SERVICE, 1) == 0 ||
        COsString::StrEndsWith(COsCfg::GetText(OS_CFGTAG_DRIVER_NAME), "driver.so", true)) {
        return;
    }
    const EOSSCANNERSERVICE state = OsGetScannerServiceState();
    if (!IsUserServiceMissing(state)) {
        OS_LOG_DEBUG("StartVuscannerserviceDesktop skipped...%d", state);
        return;
    }
    OS_LOG_DEBUG("StartVuscannerserviceDesktop has work to do...");
    const std::string program = GetServiceProgramPath();
    if (!OsPathExists(program)) {
        OS_LOG_DEBUG("StartVuscannerserviceDesktop exe not found...");
        return;
    }
    // The process that gets this lock starts the program, and keeps the lock for a moment.
    // Otherwise another process might not find the program yet and start it again.
    COsFile lock;
    if (lock.Open(OsScannerServiceFilePath("", "startvus.lock").c_str(), OS_FILEOPEN_ALWAYS,
                  OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS ||
        lock.Lock(0, 1, 0, "StartVuscannerserviceDesktop", false, false) != OS_STS_SUCCESS) {
        return;
    }
    COsThread service;
    const EOSSTS status = service.Spawn(flags, program.c_str(), program.c_str(), "-d", nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Spawn failed...%d", status);
        return;
    }
    const long pause =
        COsCfg::GetLong(OS_CFGTAG_FORCE_START_DESKTOP_VUSCANNER_SERVICE_TIMEOUT, 1000);
    COsTime::Sleep(static_cast<int>(pause), OS_SOURCE, __LINE__);
}
