// DriverEntry and DataEntry, the functions with which front ends control scanners and read data
// about them.

#include "drv/driverentry.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <shared_mutex>

#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_entry.h"
#include "drv/drv_replies.h"
#include "drv/drv_services.h"
#include "os/process/os_processend.h"

static constexpr auto s_success = COsXmlTask::ReportStatusSuccess;
static constexpr auto s_fail = COsXmlTask::ReportStatusFail;

// ---- DriverEntry

// Threads hold this lock in shared mode while they use the driver, and exclusively to create or
// destroy the driver.
static std::shared_timed_mutex s_driverLock;
// The driver. Its destructor isn't called automatically when the process ends, because a host
// thread may still be using the driver. CloseDriverAndDataAtExit destroys the driver if possible.
static OsNeverDestroyed<OsPtr<CDriver>> s_driverStorage;
static OsPtr<CDriver>& s_driver = *s_driverStorage;
static unsigned s_driverCount = 0; // number of drivers created so far
// True if the driver was destroyed because the process ends.
static std::atomic<bool> s_wasClosedAtExit = false;

static ReplyStorage<DriverEntry> s_replies;

static void CreateDriverObject(const char* a_openingTask)
{
    const std::unique_lock alone(s_driverLock);
    if (s_driver != nullptr || !DrvOsServicesStart(a_openingTask)) {
        return;
    }
    if (CDatabase::Exists()) {
        OS_LOG_SEVERE("Cannot use DriverEntry after DataEntry has been used...");
        DrvOsServicesStop();
        return;
    }
    const OsMemoryShortageDetector shortage;
    s_driver = OS_NEW(CDriver);
    if (shortage.HasOccurred()) {
        s_driver.reset(); // there wasn't enough memory for all parts of the driver
    }
    if (s_driver == nullptr) {
        DrvOsServicesStop();
    } else {
        ++s_driverCount;
    }
}

static void DestroyDriverObject()
{
    const std::unique_lock alone(s_driverLock);
    s_driver.reset();
    DrvOsServicesStop();
}

static void CloseDriverAndDataAtExit();

// Returns true if a_command succeeds even though no driver exists. After the driver was destroyed
// at exit, objects of the host process may still send commands such as <scanend>.
static bool SucceedsWithoutDriver(std::string_view a_command)
{
    constexpr std::string_view ends[] = {"imageend", "scanend", "uiend", "sessionend"};
    return a_command == "interfaceclose" ||
           (s_wasClosedAtExit && std::ranges::count(ends, a_command) != 0);
}

const char* DriverEntry(const char* a_task)
{
    errno = 0;
    return DrvProcessTask(a_task, s_fail(), [](const char* a_given) -> const char* {
        const std::string_view command = DrvGetFirstCommandName(a_given);
        const char* const otherwise = SucceedsWithoutDriver(command) ? s_success() : s_fail();
        if (command == "interfaceopen") {
            CreateDriverObject(a_given);
        }
        std::shared_lock shared(s_driverLock);
        if (s_driver == nullptr) {
            return otherwise;
        }
        const char* reply = nullptr;
        const bool isLast = s_driver->DriverEntry(a_given, command, &reply);
        const char* const kept = s_replies.StoreReplyCopy(reply, isLast ? otherwise : reply);
        if (isLast) {
            shared.unlock();
            DestroyDriverObject();
        } else {
            OsRegisterExitHandler(CloseDriverAndDataAtExit);
        }
        return kept;
    });
}

// ---- DataEntry

static OsMutex s_dataLock; // held while a task is processed
// Contains s_ownData, the object that processes the tasks of DataEntry. If a driver exists when
// DataEntry receives <interfaceopen>, s_ownData remains null, and DataEntry uses the driver's
// object (CDev::GetScannerDataStore).
static OsNeverDestroyed<OsPtr<CDevData>> s_ownDataStorage;
static OsPtr<CDevData>& s_ownData OS_GUARDED_BY(s_dataLock) = *s_ownDataStorage;
// If DataEntry uses the CDevData object of a driver, this is the number of that driver (see
// s_driverCount), otherwise 0.
static unsigned s_dataDriverNumber OS_GUARDED_BY(s_dataLock) = 0;

static ReplyStorage<DataEntry> s_dataReplies;

static bool OpenScannerData(const char* a_openingTask) OS_REQUIRES(s_dataLock)
{
    if (!DrvOsServicesStart(a_openingTask)) {
        return false;
    }
    if (s_driver != nullptr) {
        s_dataDriverNumber = s_driverCount;
        return true;
    }
    s_ownData = OS_NEW(CDevData);
    if (s_ownData == nullptr) {
        DrvOsServicesStop();
    }
    return s_ownData != nullptr;
}

static void CloseScannerData() OS_REQUIRES(s_dataLock)
{
    s_ownData.reset();
    s_dataDriverNumber = 0;
    DrvOsServicesStop();
}

const char* DataEntry(const char* a_task)
{
    errno = 0;
    return DrvProcessTask(a_task, s_fail(), [](const char* a_given) -> const char* {
        const std::shared_lock shared(s_driverLock); // the driver must not be destroyed now
        const OsGuard guard(s_dataLock);
        if (s_dataDriverNumber != 0 &&
            (s_driver == nullptr || s_dataDriverNumber != s_driverCount)) {
            OS_LOG_SEVERE("DriverEntry was closed before DataEntry");
            CloseScannerData();
            return nullptr;
        }
        if (s_ownData == nullptr && s_dataDriverNumber == 0) {
            const std::string_view command = DrvGetFirstCommandName(a_given);
            if (command != "interfaceopen") {
                return command == "interfaceclose" ? s_success() : nullptr;
            }
            if (!OpenScannerData(a_given)) {
                return nullptr;
            }
            OsRegisterExitHandler(CloseDriverAndDataAtExit);
        }
        CDev* const device = s_driver == nullptr ? nullptr : &s_driver->GetDevice();
        CDevData* const data =
            s_ownData == nullptr ? device->GetScannerDataStore() : s_ownData.get();
        const char* reply = nullptr;
        const bool isLast = data->DataEntry(a_given, &reply, device);
        const char* const kept = s_dataReplies.StoreReplyCopy(reply, isLast ? s_success() : reply);
        if (isLast) {
            CloseScannerData();
        }
        return kept;
    });
}

// ---- The end of the process

// Called when the process exits. Destroys the objects that DriverEntry and DataEntry use, unless a
// task is still running after 3 seconds.
static void CloseDriverAndDataAtExit()
{
    constexpr std::chrono::seconds timeout(3);
    // This must be system_clock: the thread sanitizer doesn't support timed waits with
    // steady_clock.
    const std::unique_lock alone(s_driverLock, std::chrono::system_clock::now() + timeout);
    if (!alone) {
        // The process is ending, but a task is still running. Block calls to device libraries,
        // because their data is destroyed next.
        return CDevDevice::BlockLibraryCallsForever();
    }
    const OsGuard guard(s_dataLock);
    if (s_ownData != nullptr || s_dataDriverNumber != 0) {
        CloseScannerData();
    }
    if (s_driver != nullptr) {
        OsRunExitWorkInNewThread([] {
            s_driver.reset();
            DrvOsServicesStop();
        });
        s_wasClosedAtExit = true;
    }
}
