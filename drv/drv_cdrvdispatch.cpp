// CDrvDispatch: finds the commands of a task and executes them.

#include "drv/drv_cdrvdispatch.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "drv/drv_cdriver.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_xmlnode.h"
#include "os/document/os_xmlwalk.h"

void DrvScannerUnlock::operator()(CDev* a_device) const { a_device->ResourceUnlock(); }

std::span<const DrvCommandGroup* const> CDrvDispatch::GetCommandGroups()
{
    static constexpr const DrvCommandGroup* s_groups[] = {
        &g_drvOpenCommands,       &g_drvSessionCommands,     &g_drvScanCommands,
        &g_drvGetCommands,        &g_drvSetCommands,         &g_drvObjectCommands,
        &g_drvSortingCommands,    &g_drvExportCommands,      &g_drvMaintenanceCommands,
        &g_drvEcdoCustomCommands, &g_drvTwaindirectCommands, &g_drvDeviceCommands,
        &g_drvServiceCommands,    &g_drvColorCommands,       &g_drvUiCommands,
    };
    return s_groups;
}

CDrvDispatch::CDrvDispatch(const DrvParts& a_parts, CDrvCommandFsm& a_fsm)
    : m_driver(a_parts.driver), m_database(a_parts.database), m_fsm(a_fsm)
{
    for (const DrvCommandGroup* const group : GetCommandGroups()) {
        CDrvProcessCommands* const object =
            m_groups.emplace_back(group->createObject(a_parts)).get();
        for (const DrvCommand& command : group->commands) {
            m_commands.push_back({&command, object});
        }
    }
    std::ignore = m_xml.DispatchAddObject("this", "CDrvDispatch", this);
    if (m_xml.DispatchLoad("<task enter='this.EnterTask' unknown='this.DoCommand'/>") !=
        OS_STS_SUCCESS) {
        OS_LOG_ERROR("DispatchLoad failed...");
    }
}

bool CDrvDispatch::Process(const char* a_task, std::string_view a_firstCommand)
{
    m_hasKnownCommand = false;
    m_isDriverClosing = false;
    const EOSSTS status = m_xml.DocumentLoadAndDispatch(a_task, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("DocumentLoadAndDispatch failed...<%d> %s", status, a_task);
    }
    if (!m_hasKnownCommand) {
        HandleUnknownCommand(a_firstCommand);
    }
    return m_isDriverClosing;
}

// Replies with an error to a task that can't be executed, for example because it has no ID.
// a_command is the name of the task's first command.
void CDrvDispatch::HandleUnknownCommand(std::string_view a_command)
{
    const DrvCommand& command = *Find(a_command).command;
    DrvScannerLock scanner;
    if (const char* const refusal = m_driver.LockScannerOrGetRefusal(command, &scanner)) {
        m_database.CreateTaskReportStatus(refusal, nullptr, true);
    }
    m_isDriverClosing = m_isDriverClosing || command.closesDriver != DrvCloseDriver::NEVER;
}

bool CDrvDispatch::DoesTaskInterruptSettingsWindow(const char* a_task,
                                                   std::string_view a_firstCommand) const
{
    bool isAny = Find(a_firstCommand).command->interruptsSettingsWindow;
    OsXmlDocument document;
    if (!isAny && document.Load(a_task, std::strlen(a_task)) == OS_STS_SUCCESS) {
        for (OsXmlNode one = OsXmlNode(document).GetFirstChild(); one && !isAny; one = one.Next()) {
            isAny = Find(one.Name()).command->interruptsSettingsWindow;
        }
    }
    return isAny;
}

CDrvDispatch::CommandEntry CDrvDispatch::Find(std::string_view a_name) const
{
    static constexpr DrvCommand s_unknown;
    const auto place = std::ranges::find(
        m_commands, a_name, [](const CommandEntry& a_entry) { return a_entry.command->name; });
    return place == m_commands.end() ? CommandEntry{&s_unknown, nullptr} : *place;
}

EOSSTS CDrvDispatch::EnterTask(OsXmlCallback* a_callback)
{
    if (!OsXmlCurrentAttribute(*a_callback->xml, "id")) {
        OS_LOG_ERROR("Failure:  Unable to get Task Id from XML task.");
        return OS_STS_FAILED;
    }
    // <interfaceclose> closes the driver, even if an earlier command of the same task fails.
    COsXml& xml = *a_callback->xml;
    for (EOSSTS status = xml.NodeChild(); status == OS_STS_SUCCESS; status = xml.NodeSibling()) {
        m_isDriverClosing =
            m_isDriverClosing ||
            Find(OsXmlCurrentName(xml)).command->closesDriver == DrvCloseDriver::ALWAYS;
    }
    return OS_STS_SUCCESS;
}

// Ends the operations that can't continue after the command a_entry, such as a running scan. Skips
// operations of a_entry's own group, because a_entry ends them itself.
void CDrvDispatch::EndConflictingOperations(const CommandEntry& a_entry)
{
    for (const CommandEntry& place : m_commands) {
        const DrvCommand& command = *place.command;
        if (command.endOperation != nullptr && place.group != a_entry.group &&
            m_fsm.DoesCommandEndState(command.stateAfterSuccess, *a_entry.command)) {
            OsCatchExceptions([&] { command.endOperation(*place.group, {command.name, ""}); }, 0);
        }
    }
}

EOSSTS CDrvDispatch::DoCommand(OsXmlCallback* a_callback)
{
    const CommandEntry place = Find(a_callback->name);
    const DrvCommand& command = *place.command;
    if (place.group == nullptr) {
        OS_LOG_ERROR("drvstate>>> CDrvCommandFsm::CheckValidState: The Xml command argument passed "
                     "does not contain a recognized Driver DLL command: %s",
                     a_callback->name);
        return OS_STS_FAILED;
    }
    m_hasKnownCommand = true;
    DrvScannerLock scanner;
    const char* refusal = m_driver.LockScannerOrGetRefusal(command, &scanner);
    if (refusal == nullptr && !m_fsm.IsAllowed(command)) {
        OS_LOG_ERROR("Failure:  Command not allowed in current state.");
        refusal = "invalidstate";
    }
    if (refusal != nullptr) {
        m_isDriverClosing =
            m_isDriverClosing || command.closesDriver == DrvCloseDriver::AFTER_FAILURE;
        m_database.CreateTaskReportStatus(refusal, nullptr, true);
        return OS_STS_FAILED;
    }
    EndConflictingOperations(place);
    const DrvRequest call = {a_callback->name, a_callback->content, a_callback->xml->NodeGet()};
    const OsMemoryShortageDetector shortage;
    const EOSSTS result = OsCatchExceptions([&] { return Run(place, call); }, OS_STS_FAILED);
    // If memory was short, the command may not have done everything. Let it fail, so that the front
    // end can repeat it.
    return FinishReplyAndChangeState(place, result,
                                     shortage.HasOccurred() && !command.isUnrepeatable);
}

EOSSTS CDrvDispatch::Run(const CommandEntry& a_entry, const DrvRequest& a_command)
{
    const DrvCommand& command = *a_entry.command;
    if (command.enter == nullptr && command.exit == nullptr) {
        OS_LOG_ERROR("the driver has no command <%s>...", command.name.data());
        return OS_STS_FAILED; // the reply already has the status "fail"
    }
    const EOSSTS status =
        command.enter == nullptr ? OS_STS_SUCCESS : command.enter(*a_entry.group, a_command);
    return status == OS_STS_SUCCESS && command.exit != nullptr
               ? command.exit(*a_entry.group, a_command)
               : status;
}

EOSSTS CDrvDispatch::FinishReplyAndChangeState(const CommandEntry& a_entry, EOSSTS a_result,
                                               bool a_hasRunOutOfMemory)
{
    const DrvCommand& command = *a_entry.command;
    if (command.undo != nullptr && (a_hasRunOutOfMemory || a_result != OS_STS_SUCCESS)) {
        command.undo(*a_entry.group, {command.name, ""});
    }
    if (a_hasRunOutOfMemory) {
        OS_LOG_ERROR("the task fell short of memory...");
        m_database.CreateTaskReportStatus("fail", nullptr, true);
        a_result = OS_STS_FAILED;
    }
    m_fsm.ChangeState(command, a_result);
    m_isDriverClosing =
        m_isDriverClosing ||
        (command.closesDriver == DrvCloseDriver::AFTER_FAILURE && a_result != OS_STS_SUCCESS);
    return a_result;
}
