// LogCollector: collects the logs of other processes. Also reports to installers which processes
// use the files that are installed with the driver.

#include <cstdlib>

#include "drv/driverentry.h"
#include "drv/drv_entry.h"
#include "drv/drv_replies.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/os_mutex.h"
#include "os/channel/os_coslogcollector.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_environment.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfileinuse.h"
#include "os/start/os_services.h"

static OsMutex s_lock; // held while a task is processed
static OsPtr<COsLogCollector> s_collector OS_GUARDED_BY(s_lock);
static bool s_isOpen OS_GUARDED_BY(s_lock) = false;
static ReplyStorage<LogCollector> s_replies;

static const char* CreateFilesInUseReply() OS_REQUIRES(s_lock)
{
    static constexpr const char* s_ours[] = {
        "/opt/morva",
        "/usr/local/lib/twain/morva",
        "/usr/local/lib/libopenusb.so",
        "/usr/local/lib/libtwaindsm.so",
        "/usr/local/lib64/twain/morva",
        "/usr/local/lib64/libopenusb.so",
        "/usr/local/lib64/libtwaindsm.so",
        nullptr,
    };
    OsFileAndProcess* users = nullptr;
    if (COsFile::FilesInUse(s_ours, &users, true) != OS_STS_SUCCESS) {
        return nullptr;
    }
    COsXmlTask reply(nullptr, 0);
    reply.StartTask(0, 0, "success");
    for (const OsFileAndProcess* user = users; user->processId != 0; ++user) {
        reply.StartCommand("inuse", 1);
        reply.AddArgumentSafe("program", user->program);
        reply.AddArgument("pid", user->processId);
        reply.AddArgument("service", user->isService != 0 ? "true" : "false");
        reply.AddArgumentSafe("displayname", user->displayName);
        reply.FinalizeCommand("inuse");
    }
    reply.FinalizeTask();
    OsMemGiveHeap(OS_SOURCE, __LINE__, users); // this function also works without the OS services
    return s_replies.StoreReplyCopy(reply.GetTaskBuffer(), nullptr);
}

static bool Open() OS_REQUIRES(s_lock)
{
    if (!s_isOpen) {
        const OsEnvironmentScope noLogging("TAV_NOLOGGING", "1"); // read when the services start
        s_isOpen = OsServicesTryStart(nullptr);
        if (!s_isOpen) {
            OsServicesStop();
        }
    }
    return s_isOpen;
}

static void Close() OS_REQUIRES(s_lock)
{
    s_collector.reset();
    if (s_isOpen) {
        OsServicesStop();
        s_isOpen = false;
    }
}

// Starts to collect logs. Also returns true if another process or the OS services already collect
// them.
static bool StartCollectingLogs() OS_REQUIRES(s_lock)
{
    if (s_collector != nullptr) {
        return true;
    }
    // If the OS services run without logging, they haven't created the log folder. If the folder
    // can't be created here either, COsLogCollector::Start fails.
    std::ignore = COsFile::Create(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY));
    s_collector = OS_NEW(COsLogCollector, nullptr);
    const EOSSTS status = s_collector == nullptr ? OS_STS_NOROOM : s_collector->Start();
    if (status != OS_STS_SUCCESS) {
        s_collector.reset();
    }
    return status == OS_STS_SUCCESS || status == OS_STS_BUSY;
}

// Returns true if a_xml contains an element a_elementName. Checks all elements and not only the
// first command, because a task can contain several commands.
static bool DrvHasElement(std::string_view a_xml, std::string_view a_elementName)
{
    for (size_t at = a_xml.find('<'); at != a_xml.npos; at = a_xml.find('<', at + 1)) {
        const std::string_view tag = a_xml.substr(at + 1);
        if (tag.substr(0, tag.find_first_of("> /\t\r\n")) == a_elementName) {
            return true;
        }
    }
    return false;
}

const char* LogCollector(const char* a_task)
{
    return DrvProcessTask(a_task, COsXmlTask::ReportStatusFail(),
                          [](const char* a_given) -> const char* {
                              const auto has = [&](const char* a_command) {
                                  return DrvHasElement(a_given, a_command);
                              };
                              const char* const success = COsXmlTask::ReportStatusSuccess();
                              const OsGuard guard(s_lock);
                              if (has("interfaceopen")) {
                                  return Open() ? success : nullptr;
                              }
                              if (has("checkfiles")) {
                                  return CreateFilesInUseReply();
                              }
                              if (has("logbegin")) {
                                  return StartCollectingLogs() ? success : nullptr;
                              }
                              if (has("logend")) {
                                  s_collector.reset();
                              }
                              if (!has("interfaceclose")) {
                                  return nullptr;
                              }
                              Close();
                              return success;
                          });
}
