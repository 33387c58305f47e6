// The functions that the library exports to its front ends, and the objects behind them.

#include "drv/driverentry.h"

#include <cerrno>
#include <cstdlib>
#include <shared_mutex>

#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_entry.h"
#include "drv/drv_replies.h"
#include "drv/drv_services.h"
#include "os/base/text/os_strgive.h"

static constexpr auto s_success = COsXmlTask::ReportStatusSuccess;
static constexpr auto s_fail = COsXmlTask::ReportStatusFail;

// ---- The driver

// Tasks share it; whoever makes or ends the driver has it alone. So the driver outlives a query for
// events that another thread has begun.
static std::shared_mutex s_driverLock;
// A host may end in the middle of a task: so the end of the process isn't that of the driver.
static union DriverPlace {
    DriverPlace() : driver() {}
    ~DriverPlace() {}
    OsPtr<CDriver> driver;
} s_place;
static OsPtr<CDriver>& s_driver = s_place.driver;
static unsigned s_drivers = 0; // how many there have been

static Replies s_replies;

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

// A host may end with an open driver, even in the middle of a task.
static void EndAtExit()
{
    const std::unique_lock alone(s_driverLock, std::try_to_lock);
    if (!alone) {
        CDevDevice::ShutDoors(); // the device libraries end next
    } else if (s_driver != nullptr) {
        s_driver.reset();
        DrvOsServicesStop();
    }
}

const char* DriverEntry(const char* a_task)
{
    errno = 0;
    return DrvAnswer(a_task, s_fail(), [](const char* a_given) -> const char* {
        const std::string_view command = DrvCommandOf(a_given);
        const char* const otherwise = command == "interfaceclose" ? s_success() : s_fail();
        if (command == "interfaceopen") {
            MakeDriver(a_given);
        }
        std::shared_lock shared(s_driverLock);
        if (s_driver == nullptr) {
            return otherwise;
        }
        const char* reply = nullptr;
        const bool isLast = s_driver->DriverEntry(a_given, command, &reply);
        const char* const kept = s_replies.Keep(reply);
        if (!isLast) {
            // Behind the device library's own ends, and so called before them.
            static const int s_registered = std::atexit(EndAtExit);
            std::ignore = s_registered;
            return kept;
        }
        shared.unlock();
        EndDriver();
        return kept == reply ? otherwise : kept; // no copy: for want of memory
    });
}

// ---- The data of scanners

// The driver's, while it has a scanner open, else one of our own.
static OsMutex s_dataLock; // around each task
static OsPtr<CDevData> s_ownData OS_GUARDED_BY(s_dataLock);
static unsigned s_borrowedFrom OS_GUARDED_BY(s_dataLock) = 0; // the driver's number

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

static const char* CloseData(const char* a_reply) OS_REQUIRES(s_dataLock)
{
    static std::string s_reply;
    s_reply = a_reply;
    s_ownData.reset();
    s_borrowedFrom = 0;
    DrvOsServicesStop();
    return s_reply.c_str();
}

const char* DataEntry(const char* a_task)
{
    errno = 0;
    return DrvAnswer(a_task, s_fail(), [](const char* a_given) -> const char* {
        const OsGuard guard(s_dataLock);
        const std::shared_lock shared(s_driverLock); // keeps what is borrowed
        if (s_borrowedFrom != 0 && (s_driver == nullptr || s_borrowedFrom != s_drivers)) {
            OS_LOG_SEVERE("DriverEntry was closed before DataEntry");
            CloseData("");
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
        }
        CDev* const device = s_driver == nullptr ? nullptr : &s_driver->GetDevice();
        CDevData* const data = s_ownData == nullptr ? device->GetDevData() : s_ownData.get();
        const char* reply = nullptr;
        return data->DataEntry(a_given, &reply, device) ? CloseData(OsStrOr(reply, s_success()))
                                                        : reply;
    });
}
