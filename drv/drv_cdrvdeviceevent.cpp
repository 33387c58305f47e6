// DeviceEvent: passes tasks about events of scanners to the library lunefold.dll.so, which is in
// the same folder as the driver.

#include <array>
#include <cerrno>
#include <filesystem>

#include "drv/driverentry.h"
#include "drv/drv_entry.h"
#include "drv/drv_replies.h"
#include "drv/drv_services.h"
#include "os/base/os_mutex.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_tasklibrary.h"

namespace fs = std::filesystem;

namespace {

// Loads the library lunefold.dll.so, and sends tasks about events of scanners to it.
class CDrvDeviceEvent {
public:
    EOSSTS Init();
    // Sends a task to lunefold.dll.so. Returns true if this library must be unloaded afterwards.
    // *a_reply is empty if the library hasn't returned a reply.
    bool DeviceEvent(const char* a_task, std::string* a_reply);

private:
    OsTaskLibrary m_library;
};

} // namespace

EOSSTS CDrvDeviceEvent::Init()
{
    static constexpr const char* s_name = "lunefold";
    const fs::path driver = COsCfg::GetText(OS_CFGTAG_DRIVER_PATH);
    const std::string path = driver.parent_path() / (std::string(s_name) + ".dll.so");
    const fs::path logs = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    std::ignore =
        // Create the log folder of the library lunefold.dll.so. Ignore errors, because the library
        // also works without this folder.
        COsFile::Create((logs.parent_path() / s_name).c_str());
    if (const EOSSTS status = m_library.Load(path); status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SharedLibraryLoad failed...<%s>", path.c_str());
        return status;
    }
    if (!m_library.FindTaskFunction("DeviceEvent")) {
        OS_LOG_SEVERE("SharedLibraryGetProc failed...<%s>", path.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

bool CDrvDeviceEvent::DeviceEvent(const char* a_task, std::string* a_reply)
{
    static constexpr std::string_view s_open = "<interfaceopen>";
    std::string task = a_task;
    if (const size_t open = task.find(s_open); open != task.npos) {
        task.insert(open + s_open.size(), "<inherit>true</inherit>");
    }
    OS_LOG(OS_LOGFLAG_DATA, "<DRV2DEV>%s</DRV2DEV>", task.c_str());
    std::ignore = m_library.SendTask(task.c_str(), a_reply); // on errors, the reply is empty
    OS_LOG(OS_LOGFLAG_DATA, "<DEV2DRV>%s</DEV2DRV>", a_reply->c_str());

    const std::string_view command = DrvGetFirstCommandName(a_task);
    if (command == "interfaceclose") {
        return true;
    }
    const bool isFailed =
        a_reply->empty() ||
        (command == "interfaceopen" && a_reply->find("<status>fail</status>") != std::string::npos);
    if (isFailed) {
        OS_LOG_ERROR("interfaceopen failed...");
    }
    return isFailed;
}

static OsMutex s_lock; // the library can process only one task at a time
static OsNeverDestroyed<OsPtr<CDrvDeviceEvent>> s_eventLibraryStorage;
static OsPtr<CDrvDeviceEvent>& s_eventLibrary OS_GUARDED_BY(s_lock) = *s_eventLibraryStorage;
static ReplyStorage<DeviceEvent> s_replies;

static bool Open(const char* a_task) OS_REQUIRES(s_lock)
{
    if (!DrvOsServicesStart(a_task)) {
        return false;
    }
    s_eventLibrary = OS_NEW(CDrvDeviceEvent);
    if (s_eventLibrary == nullptr || s_eventLibrary->Init() != OS_STS_SUCCESS) {
        s_eventLibrary.reset();
        DrvOsServicesStop();
    }
    return s_eventLibrary != nullptr;
}

static void Close() OS_REQUIRES(s_lock)
{
    s_eventLibrary.reset();
    DrvOsServicesStop();
}

const char* DeviceEvent(const char* a_task)
{
    errno = 0;
    return DrvProcessTask(
        a_task, COsXmlTask::ReportStatusFail(), [](const char* a_given) -> const char* {
            const std::string_view command = DrvGetFirstCommandName(a_given);
            const char* const otherwise = command == "interfaceclose"
                                              ? COsXmlTask::ReportStatusSuccess()
                                              : COsXmlTask::ReportStatusFail();
            const OsGuard guard(s_lock);
            if (s_eventLibrary == nullptr && (command != "interfaceopen" || !Open(a_given))) {
                return otherwise;
            }
            std::string reply;
            if (s_eventLibrary->DeviceEvent(a_given, &reply)) {
                Close();
            }
            return s_replies.StoreReplyCopy(reply.empty() ? nullptr : reply.c_str(), otherwise);
        });
}
