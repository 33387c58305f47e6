// DeviceEvent: what happens at scanners, from a library of its own beside this one.

#include <array>
#include <cerrno>
#include <filesystem>

#include "drv/driverentry.h"
#include "drv/drv_entry.h"
#include "drv/drv_replies.h"
#include "drv/drv_services.h"
#include "os/base/os_mutex.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfile.h"

namespace fs = std::filesystem;

namespace {

// Hands tasks on to the library.
class CDrvDeviceEvent {
public:
    EOSSTS Init();
    // True when the library has to go. The reply is the library's, and may be null.
    bool DeviceEvent(const char* a_task, const char** a_reply);

private:
    COsFile m_library;
    const char* (*m_entry)(const char*) = nullptr;
};

} // namespace

EOSSTS CDrvDeviceEvent::Init()
{
    static constexpr const char* s_name = "lunefold";
    const fs::path driver = COsCfg::GetText(OS_CFGTAG_DRIVER_PATH);
    const std::string path = driver.parent_path() / (std::string(s_name) + ".dll.so");
    const fs::path logs = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    std::ignore =
        COsFile::Create((logs.parent_path() / s_name).c_str()); // it logs without one, too
    if (const EOSSTS status = m_library.SharedLibraryLoad(path.c_str()); status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SharedLibraryLoad failed...<%s>", path.c_str());
        return status;
    }
    m_entry = reinterpret_cast<decltype(m_entry)>(m_library.SharedLibraryGetProc("DeviceEvent"));
    if (m_entry == nullptr) {
        OS_LOG_SEVERE("SharedLibraryGetProc failed...<%s>", path.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

bool CDrvDeviceEvent::DeviceEvent(const char* a_task, const char** a_reply)
{
    static constexpr std::string_view s_open = "<interfaceopen>";
    std::string task = a_task;
    if (const size_t open = task.find(s_open); open != task.npos) {
        task.insert(open + s_open.size(), "<inherit>true</inherit>");
    }
    OS_LOG(OS_LOGFLAG_DATA, "<DRV2DEV>%s</DRV2DEV>", task.c_str());
    *a_reply = m_entry(task.c_str());
    OS_LOG(OS_LOGFLAG_DATA, "<DEV2DRV>%s</DEV2DRV>", OsStrOr(*a_reply));

    const std::string_view command = DrvCommandOf(a_task);
    if (command == "interfaceclose") {
        return true;
    }
    const bool isFailed =
        *a_reply == nullptr ||
        (command == "interfaceopen" &&
         std::string_view(*a_reply).find("<status>fail</status>") != std::string_view::npos);
    if (isFailed) {
        OS_LOG_ERROR("interfaceopen failed...");
    }
    return isFailed;
}

static OsMutex s_lock; // the library does one task at a time
static OsLasting<OsPtr<CDrvDeviceEvent>> s_place;
static OsPtr<CDrvDeviceEvent>& s_events OS_GUARDED_BY(s_lock) = *s_place;
static Replies<DeviceEvent> s_replies;

static bool Open(const char* a_task) OS_REQUIRES(s_lock)
{
    if (!DrvOsServicesStart(a_task)) {
        return false;
    }
    s_events = OS_NEW(CDrvDeviceEvent);
    if (s_events == nullptr || s_events->Init() != OS_STS_SUCCESS) {
        s_events.reset();
        DrvOsServicesStop();
    }
    return s_events != nullptr;
}

static void Close() OS_REQUIRES(s_lock)
{
    s_events.reset();
    DrvOsServicesStop();
}

const char* DeviceEvent(const char* a_task)
{
    errno = 0;
    return DrvAnswer(
        a_task, COsXmlTask::ReportStatusFail(), [](const char* a_given) -> const char* {
            const std::string_view command = DrvCommandOf(a_given);
            const char* const otherwise = command == "interfaceclose"
                                              ? COsXmlTask::ReportStatusSuccess()
                                              : COsXmlTask::ReportStatusFail();
            const OsGuard guard(s_lock);
            if (s_events == nullptr && (command != "interfaceopen" || !Open(a_given))) {
                return otherwise;
            }
            const char* reply = nullptr;
            const bool isLast = s_events->DeviceEvent(a_given, &reply);
            const char* const kept = s_replies.Keep(reply);
            if (!isLast) {
                return kept;
            }
            Close();
            return kept == reply ? otherwise : kept; // no copy: for want of memory
        });
}
