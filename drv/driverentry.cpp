// The functions that the library exports to its front ends, and the objects behind them.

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

// ---- The driver

// Tasks share it; whoever makes or ends the driver has it alone. So the driver outlives a query for
// events that another thread has begun.
static std::shared_timed_mutex s_driverLock;
// A host may end in the middle of a task: so the end of the process isn't that of the driver.
static OsLasting<OsPtr<CDriver>> s_place;
static OsPtr<CDriver>& s_driver = *s_place;
static unsigned s_drivers = 0;             // how many there have been
static std::atomic<bool> s_isOver = false; // the process has ended it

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
        s_driver.reset(); // some part of it is missing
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

static void EndAll(); // when the process ends

// Whether it has been done without a driver. A host's own objects may end later than the driver.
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

// ---- The data of scanners

// The driver's, while it has a scanner open, else one of our own.
static OsMutex s_dataLock; // around each task
static OsLasting<OsPtr<CDevData>> s_ownPlace;
static OsPtr<CDevData>& s_ownData OS_GUARDED_BY(s_dataLock) = *s_ownPlace;
static unsigned s_borrowedFrom OS_GUARDED_BY(s_dataLock) = 0; // the driver's number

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
        const std::shared_lock shared(s_driverLock); // keeps what is borrowed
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

// It may come in the middle of a task, which gets the time to end.
static void EndAll()
{
    constexpr std::chrono::seconds patience(3);
    // The thread sanitizer knows no wait by the steady clock.
    const std::unique_lock alone(s_driverLock, std::chrono::system_clock::now() + patience);
    if (!alone) {
        return CDevDevice::ShutDoors(); // the device libraries end next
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
