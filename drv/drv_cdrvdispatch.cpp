// The walk of a task through its commands.

#include "drv/drv_cdrvdispatch.h"

#include <algorithm>
#include <utility>

#include "drv/drv_cdriver.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_xmlwalk.h"

void DrvScannerUnlock::operator()(CDev* a_device) const { a_device->ResourceUnlock(); }

std::span<const DrvCommandGroup* const> CDrvDispatch::Groups()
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

// Each command runs between two functions of ours, whatever handlers it has.
static std::string Element(const DrvCommand& a_command)
{
    const std::string name(a_command.name);
    std::string text = "<" + name + " enter='this.EnterCommand' exit='this.ExitCommand'>";
    for (const char* const part : a_command.elements) {
        text += OsStrOr(part);
    }
    return text + "</" + name + ">";
}

CDrvDispatch::CDrvDispatch(const DrvParts& a_parts, CDrvCommandFsm& a_fsm)
    : m_driver(a_parts.driver), m_database(a_parts.database), m_fsm(a_fsm)
{
    std::string elements = "<task enter='this.EnterTask' unknown='this.UnknownElement'>";
    std::ignore = m_xml.DispatchAddObject("this", "CDrvDispatch", this);
    for (const DrvCommandGroup* const group : Groups()) {
        CDrvProcessCommands* const object = m_groups.emplace_back(group->make(a_parts)).get();
        std::ignore = m_xml.DispatchAddObject(group->name, std::string(group->className).c_str(),
                                              dynamic_cast<void*>(object));
        for (const DrvCommand& command : group->commands) {
            elements += Element(command);
            m_commands.push_back({&command, object});
        }
    }
    if (m_xml.DispatchLoad((elements + "</task>").c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("DispatchLoad failed...");
    }
}

bool CDrvDispatch::Process(const char* a_task, std::string_view a_first)
{
    m_hasBegun = false;
    m_isLast = false;
    const EOSSTS status = m_xml.DocumentLoadAndDispatch(a_task, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("DocumentLoadAndDispatch failed...<%d> %s", status, a_task);
    }
    if (m_running) { // it didn't come to its end
        std::ignore = Finish(status);
    }
    if (!m_hasBegun) {
        Skip(a_first);
    }
    return m_isLast;
}

// Nobody can read the task, or knows its command. The caller still learns that the scanner has
// gone, and can close the driver.
void CDrvDispatch::Skip(std::string_view a_command)
{
    const DrvCommand& command = *Find(a_command).command;
    DrvScannerHold scanner;
    if (const char* const refusal = m_driver.TakeScanner(command, &scanner)) {
        m_database.CreateTaskReportStatus(refusal, nullptr, true);
    }
    m_isLast = m_isLast || command.driverEnd != DrvEnd::NEVER;
}

CDrvDispatch::Place CDrvDispatch::Find(std::string_view a_name) const
{
    static constexpr DrvCommand s_unknown;
    const auto place = std::ranges::find(
        m_commands, a_name, [](const Place& a_place) { return a_place.command->name; });
    return place == m_commands.end() ? Place{&s_unknown, nullptr} : *place;
}

EOSSTS CDrvDispatch::EnterTask(OsXmlCallback* a_callback)
{
    if (!OsXmlAttribute(*a_callback->xml, "id")) {
        OS_LOG_ERROR("Failure:  Unable to get Task Id from XML task.");
        return OS_STS_FAILED;
    }
    // Whoever closes the driver behind other commands does so whatever becomes of them.
    COsXml& xml = *a_callback->xml;
    for (EOSSTS status = xml.NodeChild(); status == OS_STS_SUCCESS; status = xml.NodeSibling()) {
        m_isLast = m_isLast || Find(OsXmlName(xml)).command->driverEnd == DrvEnd::ALWAYS;
    }
    return OS_STS_SUCCESS;
}

// What goes on in a state doesn't outlive it. Its own group ends it by itself.
void CDrvDispatch::LeaveState(const Place& a_for)
{
    for (const Place& place : m_commands) {
        const DrvCommand& command = *place.command;
        if (command.leave != nullptr && place.group != a_for.group &&
            m_fsm.IsLeaving(command.leadsTo, *a_for.command)) {
            OsCatch([&] { command.leave(*place.group, {command.name, ""}); }, 0);
        }
    }
}

EOSSTS CDrvDispatch::EnterCommand(OsXmlCallback* a_callback)
{
    m_hasBegun = true;
    const auto [command, group] = Find(a_callback->name);
    DrvScannerHold scanner;
    const char* refusal = m_driver.TakeScanner(*command, &scanner);
    if (refusal == nullptr && !m_fsm.IsAllowed(*command)) {
        OS_LOG_ERROR("Failure:  Command not allowed in current state.");
        refusal = "invalidstate";
    }
    if (refusal != nullptr) {
        m_isLast = m_isLast || command->driverEnd == DrvEnd::AFTER_FAILURE;
        m_database.CreateTaskReportStatus(refusal, nullptr, true);
        return OS_STS_FAILED;
    }
    LeaveState({command, group});
    const DrvCall call = {a_callback->name, a_callback->content};
    m_running.emplace(Running{*command, *group, call, std::move(scanner)});
    if (command->enter == nullptr && command->exit == nullptr) {
        OS_LOG_ERROR("the driver has no command <%s>...", a_callback->name);
        return OS_STS_FAILED; // the reply says "fail" already
    }
    return command->enter == nullptr ? OS_STS_SUCCESS : command->enter(*group, call);
}

EOSSTS CDrvDispatch::ExitCommand(OsXmlCallback*)
{
    const DrvHandler<EOSSTS> handler = m_running->command.exit;
    return Finish(handler == nullptr ? OS_STS_SUCCESS : handler(m_running->group, m_running->call));
}

EOSSTS CDrvDispatch::UnknownElement(OsXmlCallback* a_callback)
{
    if (m_running) {
        m_running->call.texts.emplace(a_callback->name, a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_LOG_ERROR("drvstate>>> CDrvCommandFsm::CheckValidState: The Xml command argument passed "
                 "does not contain a recognized Driver DLL command: %s",
                 a_callback->name);
    return OS_STS_FAILED;
}

EOSSTS CDrvDispatch::Finish(EOSSTS a_result)
{
    const Running running = std::move(*m_running); // lets go of the scanner at the end
    m_running.reset();
    const DrvCommand& command = running.command;
    // Somebody may have gone on without what he couldn't get.
    const bool isShort = running.shortage.HasBeen() && !command.isOnce;
    if (command.undo != nullptr && (isShort || a_result != OS_STS_SUCCESS)) {
        command.undo(running.group, {command.name, ""});
    }
    if (isShort) {
        OS_LOG_ERROR("the task fell short of memory...");
        m_database.CreateTaskReportStatus("fail", nullptr, true);
        a_result = OS_STS_FAILED;
    }
    m_fsm.ChangeState(command, a_result);
    m_isLast =
        m_isLast || (command.driverEnd == DrvEnd::AFTER_FAILURE && a_result != OS_STS_SUCCESS);
    return a_result;
}
