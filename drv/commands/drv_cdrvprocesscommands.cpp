// CDrvProcessCommands: functions that write replies.

#include "drv/commands/drv_cdrvprocesscommands.h"

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdrvreports.h"
#include "os/document/os_cosxmltask.h"

static EOSSTS Result(std::string_view a_status)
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

EOSSTS CDrvProcessCommands::Answer(const char* a_status)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, true);
    return Result(a_status);
}

EOSSTS CDrvProcessCommands::Answer(EDEVSTS a_status)
{
    return Answer(CDev::GetLexiconStatus(a_status));
}

EOSSTS CDrvProcessCommands::Answer(const char* a_report,
                                   const std::function<void(COsXmlTask&)>& a_fill)
{
    m_database.CreateTaskReportStatus("success", nullptr, false);
    COsXmlTask& reply = *m_database.GetXmlTask();
    reply.StartCommand(a_report, 1);
    a_fill(reply);
    reply.FinalizeCommand(a_report);
    reply.FinalizeTask();
    return OS_STS_SUCCESS;
}

EOSSTS CDrvProcessCommands::AnswerXml(const char* a_status, std::string_view a_xml)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, false);
    m_database.GetXmlTask()->AddPassThrough(a_xml.data(), a_xml.size(), 0);
    m_database.GetXmlTask()->FinalizeTask();
    return Result(a_status);
}

EOSSTS CDrvProcessCommands::AnswerSorting(const char* a_status, std::string_view a_type,
                                          std::string_view a_rules)
{
    return AnswerXml(a_status, DrvSortingReport(a_type == "empty" ? "" : a_type, a_rules));
}

EOSSTS CDrvProcessCommands::AnswerReports(const char* a_status,
                                          const std::function<bool(CDrvReports&)>& a_fill,
                                          const char* a_otherwise)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, false);
    COsXmlTask& reply = *m_database.GetXmlTask();
    CDrvReports reports(m_database, reply);
    if (!a_fill(reports)) {
        return Answer(a_otherwise);
    }
    reply.FinalizeTask();
    return Result(a_status);
}
