// DriverEntry and DataEntry, the functions that the library exports to front ends. EndAll destroys
// the objects that they use when the process ends.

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

// Threads hold this lock in shared mode while they use the driver. To create or destroy the driver,
// a thread must hold the lock exclusively, because another thread may still be querying events.
static std::shared_timed_mutex s_driverLock;
// The driver. Its destructor isn't called automatically when the process ends, because a host
// thread may still be using the driver. EndAll destroys the driver if possible.
static OsLasting<OsPtr<CDriver>> s_place;
static OsPtr<CDriver>& s_driver = *s_place;
static unsigned s_drivers = 0;             // number of drivers created so far
static std::atomic<bool> s_isOver = false; // the driver was destroyed because the process ends

static Replies<DriverEntry> s_replies;

static void MakeDriver(const char* a_task)
{
    const std::unique_lock alone(s_driverLock);
    if (s_driver != nullptr || !DrvOsServicesStart(a_task)) {
        return;
    }
    if (CDatabase::Exists()) {
        OS_LOG_SEVERE("Cannot use DriverEntry after DataEntry has been used...");
        DrvOsServicesStop();
        return;
    }
    const OsShortage shortage;
    s_driver = OS_NEW(CDriver);
    if (shortage.HasBeen()) {
        s_driver.reset(); // there wasn't enough memory for all parts of the driver
    }
    if (s_driver == nullptr) {
        DrvOsServicesStop();
    } else {
        ++s_drivers;
    }
}

static void EndDriver()
{
    const std::unique_lock alone(s_driverLock);
    s_driver.reset();
    DrvOsServicesStop();
}

static void EndAll(); // called when the process ends

// Returns true if a_command succeeds even though no driver exists. This always applies to
// <interfaceclose>. When the process ends, objects of the host process may also send other commands
// that end an operation, although the driver has already been destroyed.
static bool IsDone(std::string_view a_command)
{
    constexpr std::string_view ends[] = {"imageend", "scanend", "uiend", "sessionend"};
    return a_command == "interfaceclose" || (s_isOver && std::ranges::count(ends, a_command) != 0);
}

const char* DriverEntry(const char* a_task)
{
    errno = 0;
    return DrvAnswer(a_task, s_fail(), [](const char* a_given) -> const char* {
        const std::string_view command = DrvCommandOf(a_given);
        const char* const otherwise = IsDone(command) ? s_success() : s_fail();
        if (command == "interfaceopen") {
            MakeDriver(a_given);
        }
        std::shared_lock shared(s_driverLock);
        if (s_driver == nullptr) {
            return otherwise;
        }
        const char* reply = nullptr;
        const bool isLast = s_driver->DriverEntry(a_given, command, &reply);
        const char* const kept = s_replies.Keep(reply, isLast ? otherwise : reply);
        if (isLast) {
            shared.unlock();
            EndDriver();
        } else {
            OsExpectEnd(EndAll);
        }
        return kept;
    });
}

// ---- DataEntry

// If a driver exists when DataEntry receives <interfaceopen>, DataEntry uses the data object of the
// driver. Otherwise it creates its own object, s_ownData.
static OsMutex s_dataLock; // held while a task is processed
static OsLasting<OsPtr<CDevData>> s_ownPlace;
static OsPtr<CDevData>& s_ownData OS_GUARDED_BY(s_dataLock) = *s_ownPlace;
// The number of the driver whose data object DataEntry uses (see s_drivers), or 0.
static unsigned s_borrowedFrom OS_GUARDED_BY(s_dataLock) = 0;

static Replies<DataEntry> s_dataReplies;

static bool OpenData(const char* a_task) OS_REQUIRES(s_dataLock)
{
    if (!DrvOsServicesStart(a_task)) {
        return false;
    }
    if (s_driver != nullptr) {
        s_borrowedFrom = s_drivers;
        return true;
    }
    s_ownData = OS_NEW(CDevData);
    if (s_ownData == nullptr) {
        DrvOsServicesStop();
    }
    return s_ownData != nullptr;
}

static void CloseData() OS_REQUIRES(s_dataLock)
{
    s_ownData.reset();
    s_borrowedFrom = 0;
    DrvOsServicesStop();
}

const char* DataEntry(const char* a_task)
{
    errno = 0;
    return DrvAnswer(a_task, s_fail(), [](const char* a_given) -> const char* {
        const std::shared_lock shared(s_driverLock); // the driver must not be destroyed now
        const OsGuard guard(s_dataLock);
        if (s_borrowedFrom != 0 && (s_driver == nullptr || s_borrowedFrom != s_drivers)) {
            OS_LOG_SEVERE("DriverEntry was closed before DataEntry");
            CloseData();
            return nullptr;
        }
        if (s_ownData == nullptr && s_borrowedFrom == 0) {
            const std::string_view command = DrvCommandOf(a_given);
            if (command != "interfaceopen") {
                return command == "interfaceclose" ? s_success() : nullptr;
            }
            if (!OpenData(a_given)) {
                return nullptr;
            }
            OsExpectEnd(EndAll);
        }
        CDev* const device = s_driver == nullptr ? nullptr : &s_driver->GetDevice();
        CDevData* const data = s_ownData == nullptr ? device->GetDevData() : s_ownData.get();
        const char* reply = nullptr;
        const bool isLast = data->DataEntry(a_given, &reply, device);
        const char* const kept = s_dataReplies.Keep(reply, isLast ? s_success() : reply);
        if (isLast) {
            CloseData();
        }
        return kept;
    });
}

// ---- The end of the process

// Closes everything when the process exits. If another thread is processing a task, waits up to 3
// seconds for it.
static void EndAll()
{
    constexpr std::chrono::seconds patience(3);
    // This must be system_clock: the thread sanitizer doesn't support timed waits with
    // steady_clock.
    const std::unique_lock alone(s_driverLock, std::chrono::system_clock::now() + patience);
    if (!alone) {
        // The task is still running. Block calls to device libraries, because the process destroys
        // their data next.
        return CDevDevice::ShutDoors();
    }
    const OsGuard guard(s_dataLock);
    if (s_ownData != nullptr || s_borrowedFrom != 0) {
        CloseData();
    }
    if (s_driver != nullptr) {
        OsEndElsewhere([] {
            s_driver.reset();
            DrvOsServicesStop();
        });
        s_isOver = true;
    }
}
