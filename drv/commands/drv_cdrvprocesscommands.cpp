// CDrvProcessCommands: functions that write replies.

#include "drv/commands/drv_cdrvprocesscommands.h"

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdrvreports.h"
#include "os/document/os_cosxmltask.h"

static EOSSTS GetResultForStatus(std::string_view a_status)
{
    return a_status == "success" ? OS_STS_SUCCESS : OS_STS_FAILED;
}

const char* CDrvProcessCommands::GetLexiconStatusFromEdbsts(EDBSTS a_status)
{
    return a_status == DB_STS_SUCCESS         ? "success"
           : a_status == DB_STS_BADVALUE      ? "badvalue"
           : a_status == DB_STS_NOTMODIFIABLE ? "notavailable"
                                              : "fail";
}

EOSSTS CDrvProcessCommands::WriteReply(const char* a_status)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, true);
    return GetResultForStatus(a_status);
}

EOSSTS CDrvProcessCommands::WriteReply(EDEVSTS a_status)
{
    return WriteReply(CDev::GetLexiconStatus(a_status));
}

EOSSTS CDrvProcessCommands::WriteReply(const char* a_reportName,
                                       const std::function<void(COsXmlTask&)>& a_addContent)
{
    m_database.CreateTaskReportStatus("success", nullptr, false);
    COsXmlTask& reply = *m_database.GetXmlTask();
    reply.StartCommand(a_reportName, 1);
    a_addContent(reply);
    reply.FinalizeCommand(a_reportName);
    reply.FinalizeTask();
    return OS_STS_SUCCESS;
}

EOSSTS CDrvProcessCommands::WriteXmlReply(const char* a_status, std::string_view a_reportsXml)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, false);
    m_database.GetXmlTask()->AddPassThrough(a_reportsXml.data(), a_reportsXml.size(), 0);
    m_database.GetXmlTask()->FinalizeTask();
    return GetResultForStatus(a_status);
}

EOSSTS CDrvProcessCommands::WriteSheetSortingReply(const char* a_status,
                                                   std::string_view a_reportType,
                                                   std::string_view a_rulesXml)
{
    return WriteXmlReply(a_status, DrvCreateSheetSortingReport(
                                       a_reportType == "empty" ? "" : a_reportType, a_rulesXml));
}

EOSSTS CDrvProcessCommands::WriteReportsReply(const char* a_status,
                                              const std::function<bool(CDrvReports&)>& a_addReports,
                                              const char* a_failStatus)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, false);
    COsXmlTask& reply = *m_database.GetXmlTask();
    CDrvReports reports(m_database, reply);
    if (!a_addReports(reports)) {
        return WriteReply(a_failStatus);
    }
    reply.FinalizeTask();
    return GetResultForStatus(a_status);
}
