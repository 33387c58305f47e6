// Processes the commands for data about scanners, and writes their replies.

#include "dev/data/dev_cdevdataxml.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdatacounts.h"
#include "dev/dev_cdev.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"

constexpr CDevDataXml::Command CDevDataXml::ms_commands[] = {
    {"interfaceopen", &CDevDataXml::InterfaceOpen},
    {"interfaceclose", &CDevDataXml::InterfaceClose},
    {"set", &CDevDataXml::Set, true},
    {"setaccumulators", &CDevDataXml::SetAccumulators},
    {"export", &CDevDataXml::Export},
    {"import", &CDevDataXml::Import},
    {"manageget", &CDevDataXml::ReportHistory},
    {"manageclear", &CDevDataXml::DeleteHistory},
    {"debuginquiry", &CDevDataXml::ReportPossibleDebugSettings},
    {"debugget", &CDevDataXml::ReportDebugSettings},
    {"debugset", &CDevDataXml::ChangeDebugSettings},
    {"forceset", &CDevDataXml::ChangeIniKeyOfProgram, true},
};

CDevDataXml::CDevDataXml() = default;
CDevDataXml::~CDevDataXml() = default;

bool CDevDataXml::ProcessTaskAndCheckIfClosing(const char* a_task, CDev* a_deviceSession)
{
    ++m_replyCount;
    m_taskId = COsXmlTask::GetTaskId(a_task);
    m_deviceSession = a_deviceSession;
    m_reply.Clear();
    OsXmlDocument document;
    const EOSSTS status = document.Load(a_task, std::strlen(a_task));
    OsXmlNode command = OsXmlNode(document).GetFirstChild();
    if (status != OS_STS_SUCCESS || !command) {
        OS_LOG_ERROR("DispatchLoadAndDispatch failed...");
        WriteReply("fail");
        return false;
    }
    // The command that was processed. A task may contain only one command, in addition to those
    // with `isAdditional`.
    std::string_view done;
    for (; command; command = command.Next()) {
        const std::string_view name = command.Name();
        const Command* const row = std::ranges::find(ms_commands, name, &Command::name);
        if (row == std::end(ms_commands)) {
            WriteReply("fail");
            break;
        }
        if (!row->isAdditional) {
            if (!done.empty()) {
                OS_LOG_SEVERE("Detected attempt to run multiple commands in the same task...");
                return done == "interfaceopen" || done == "interfaceclose";
            }
            done = name;
        }
        const CommandResult answer = (this->*row->run)(command);
        if (answer.status != nullptr) {
            WriteReply(answer);
        }
        if (!answer.IsSuccess()) {
            break;
        }
    }
    return done == "interfaceclose";
}

void CDevDataXml::WriteReply(const CommandResult& a_result)
{
    m_reply.StartTask(m_replyCount, m_taskId, a_result.status);
    m_reply.AddPassThrough(a_result.xml.data(), a_result.xml.size(), 0);
    m_reply.FinalizeTask();
}

// ---- Opening and closing

// If the data of each user is stored in the user's home folder, returns the name of the user who
// used a scanner last. Otherwise, returns an empty string.
static std::string GetLastUserName()
{
    std::string name;
    uid_t owner = 0;
    if ((COsCfg::UseUsersFolder(true) & 1) != 0) {
        const std::string file =
            std::string(COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_LEGACY)) + "/lastuser.txt";
        std::ignore = OsReadFileAndOwner(file, -1, &name, &owner); // the file may not exist
    }
    return name.substr(0, name.find_first_of("\r\n"));
}

CDevDataXml::CommandResult CDevDataXml::InterfaceOpen(const OsXmlNode& a_command)
{
    m_callerName = a_command["callername"].Content();
    m_userName = a_command["username"] ? a_command["username"].Text() : GetLastUserName();
    // If another process keeps the data locked, <interfaceopen> fails, because later tasks would
    // fail, too.
    DevDataFolderLock folder;
    if (folder.Open(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), "") != OS_STS_SUCCESS) {
        return "busy";
    }
    const bool isDone = !a_command["debug"] || StoreDebugSettings(a_command["debug"]);
    return {isDone ? "success" : "fail",
            "<reportversionuser>" + OsXmlCreateElement("versiondriver", g_poscfg->GetVersion()) +
                "<versiondriversimple>11.14</versiondriversimple></reportversionuser>"
                "<reportinquiry><supported><id>qnlogprogress</id><id>devicebusy</id></supported>"
                "</reportinquiry>"};
}

CDevDataXml::CommandResult CDevDataXml::InterfaceClose(const OsXmlNode&)
{
    m_ownSession.reset();
    m_ownDatabase.reset();
    return "success";
}

CDevDataXml::CommandResult CDevDataXml::Set(const OsXmlNode& a_command)
{
    m_userName = a_command["username"] ? a_command["username"].Text() : m_userName;
    return nullptr;
}

// Returns the device session of the open driver. If no driver is open, returns a session without a
// scanner. Returns null on failure.
CDev* CDevDataXml::GetDeviceSession()
{
    if (m_deviceSession != nullptr) {
        return m_deviceSession;
    }
    if (m_ownSession == nullptr) {
        // If an earlier call has failed, its database still exists. Delete it first, because a
        // process can only have one database.
        m_ownDatabase.reset();
        m_ownDatabase = OS_NEW(CDatabase);
        if (m_ownDatabase == nullptr) {
            return nullptr;
        }
        m_ownDatabase->Config().SetString("callername", m_callerName);
        if (m_ownDatabase->Load() != DB_STS_SUCCESS) {
            return nullptr;
        }
        m_ownSession = OS_NEW(CDev, m_ownDatabase.get());
    }
    return m_ownSession.get();
}

// ---- Accumulators

CDevDataXml::CommandResult CDevDataXml::SetAccumulators(const OsXmlNode& a_command)
{
    const auto count = [&](const char* a_name) {
        const OsXmlNode value = a_command["accumulators"][a_name];
        return value ? std::optional(
                           static_cast<int32_t>(std::strtol(value.Text().c_str(), nullptr, 10)))
                     : std::nullopt;
    };
    const DevFailureCounts accumulators{count("multifeedcount"), count("paperjamcount"),
                                        count("othererrorcount")};
    if (!accumulators.multifeeds && !accumulators.paperJams && !accumulators.otherErrors) {
        return "success";
    }
    const std::string number = a_command["serialnumber"].Text();
    DevDataFolderLock folder;
    if (folder.Open(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), number) != OS_STS_SUCCESS ||
        DevWriteFailureCounts(folder, accumulators, false) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to set the accumulators...<%s>", number.c_str());
        return "fail";
    }
    return "success";
}
