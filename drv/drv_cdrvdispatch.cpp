// The walk of a task through its commands.

#include "drv/drv_cdrvdispatch.h"

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdrvcommandfsm.h"
#include "os/document/os_xmlwalk.h"

static constexpr DrvCommandGroup (*s_groups[])(const DrvParts&) = {
    DrvOpenCommandGroup, DrvSessionCommandGroup, DrvScanCommandGroup,
    DrvGetCommandGroup,  DrvSetCommandGroup,
};

CDrvDispatch::CDrvDispatch(const DrvParts& a_parts)
    : m_database(a_parts.database), m_fsm(a_parts.fsm)
{
    std::string elements = "<task enter='this.EnterTask' unknown='this.UnknownElement'>";
    std::ignore = m_xml.DispatchAddObject("this", "CDrvDispatch", this);
    for (const auto make : s_groups) {
        const DrvCommandGroup& group = m_groups.emplace_back(make(a_parts));
        std::ignore = m_xml.DispatchAddObject(group.name, group.className.c_str(), group.handlers);
        elements += group.elements;
    }
    if (m_xml.DispatchLoad((elements + "</task>").c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("DispatchLoad failed...");
    }
}

EOSSTS CDrvDispatch::Process(const char* a_task)
{
    const EOSSTS status = m_xml.DocumentLoadAndDispatch(a_task, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("DocumentLoadAndDispatch failed...<%d> %s", status, a_task);
        for (const DrvCommandGroup& group : m_groups) {
            group.object->Undo();
        }
    }
    return status;
}

EOSSTS CDrvDispatch::EnterTask(OsXmlCallback* a_callback)
{
    if (!OsXmlAttribute(*a_callback->xml, "id")) {
        OS_LOG_ERROR("Failure:  Unable to get Task Id from XML task.");
        return OS_STS_FAILED;
    }
    if (!m_fsm.CheckValidState(a_callback->content)) {
        OS_LOG_ERROR("Failure:  Command not allowed in current state.");
        m_database.CreateTaskReportStatus("invalidstate", nullptr, true);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

// Commands that aren't there yet end here, too; the reply says "fail" already. Within a command,
// elements that nobody knows are left out.
EOSSTS CDrvDispatch::UnknownElement(OsXmlCallback* a_callback)
{
    if (a_callback->depth > 1) {
        return OS_STS_SUCCESS;
    }
    OS_LOG_ERROR("the driver has no command <%s>...", a_callback->name);
    return OS_STS_FAILED;
}
