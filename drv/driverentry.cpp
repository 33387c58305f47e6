// The functions that the library exports to its front ends, and the objects behind them.

#include "drv/driverentry.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <link.h>
#include <pthread.h>
#include <shared_mutex>
#include <thread>

#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_entry.h"
#include "drv/drv_replies.h"
#include "drv/drv_services.h"
#include "os/base/os_threadid.h"
#include "os/base/text/os_strgive.h"

static constexpr auto s_success = COsXmlTask::ReportStatusSuccess;
static constexpr auto s_fail = COsXmlTask::ReportStatusFail;

// ---- The driver

// Tasks share it; whoever makes or ends the driver has it alone. So the driver outlives a query for
// events that another thread has begun.
static struct : std::shared_timed_mutex {
    bool try_lock_for(std::chrono::seconds a_patience) // so that the thread sanitizer sees it
    {
        return try_lock_until(std::chrono::system_clock::now() + a_patience);
    }
} s_driverLock;
// A host may end in the middle of a task: so the end of the process isn't that of the driver.
static OsLasting<OsPtr<CDriver>> s_place;
static OsPtr<CDriver>& s_driver = *s_place;
static unsigned s_drivers = 0;             // how many there have been
static std::atomic<bool> s_isUsed = false; // by this process, not only before it was forked
static std::atomic<bool> s_isOver = false; // it ends, and has ended the driver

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

static void EndAtExit();

// What is registered last is called first: before the own ends of the libraries that are loaded by
// now, such as the scanner's, and of the objects that they have made on their way. They make these
// when they do something new: so each command counts, with what came of it.
static void RegisterEnd(std::string_view a_command, std::string_view a_reply)
{
    static std::array<std::atomic<unsigned long long>, 0x4000> s_registered; // by both, nearly
    unsigned long long loads = 0; // in the life of this process
    const auto look = [](dl_phdr_info* a_library, size_t, void* a_loads) {
        *static_cast<unsigned long long*>(a_loads) = a_library->dlpi_adds;
        return 1;
    };
    dl_iterate_phdr(look, &loads);
    constexpr size_t longest = 20;
    const std::string_view status =
        a_reply.substr(std::min(a_reply.find("<status>"), a_reply.size()), longest);
    const std::hash<std::string_view> hash;
    const size_t place = hash(a_command) + hash(status);
    if (s_registered[place % s_registered.size()].exchange(loads) != loads) {
        std::atexit(EndAtExit);
    }
    s_isUsed = true; // also by a daemon
}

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
            RegisterEnd(command, OsStrOr(kept)); // memory may be short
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
            RegisterEnd(command, {});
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

// A forked child has a copy of everything, but scanner, programs and files are its parent's. The
// system isn't asked for it with each task: that takes as long as a short one.
[[gnu::constructor]] static void NoteForks()
{
    pthread_atfork(nullptr, nullptr, [] { s_isUsed = false; });
}

static std::atomic<bool> s_isUnloading = false;

// What libraries keep for the thread that calls exit(), such as their last reply to it, has already
// ended; another one has that anew. But none could unload a library while this one is unloaded, nor
// end the thread that waits here, should a host's signal have come to one of ours.
static void EndDriverElsewhere()
{
    const auto end = [] {
        s_driver.reset();
        DrvOsServicesStop();
    };
    try {
        s_isUnloading || g_isOwnThread ? end() : std::thread(end).join();
    } catch (const std::exception&) { // there is no thread to be had
        end();
    }
}

// A host may end with an open driver, even in the middle of a task, which gets the time to end:
// once, however often this was registered.
static void EndAtExit()
{
    constexpr std::chrono::seconds patience(3);
    static bool s_isGivenUp = false;
    if (s_isGivenUp || !s_isUsed) {
        return;
    }
    // The thread sanitizer knows no wait by the steady clock.
    const std::unique_lock alone(s_driverLock, std::chrono::system_clock::now() + patience);
    if (!alone) {
        s_isGivenUp = true;
        return CDevDevice::ShutDoors(); // the device libraries end next
    }
    const OsGuard guard(s_dataLock);
    if (s_ownData != nullptr || s_borrowedFrom != 0) {
        CloseData();
    }
    if (s_driver != nullptr) {
        EndDriverElsewhere();
        s_isOver = true;
    }
}

// Comes before all that was registered when this library is unloaded, and last when the process
// ends.
[[gnu::destructor]] static void Unload()
{
    s_isUnloading = true;
    EndAtExit();
}
