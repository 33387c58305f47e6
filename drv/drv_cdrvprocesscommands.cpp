// How commands answer.

#include "drv/drv_cdrvprocesscommands.h"

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdrvreports.h"
#include "os/document/os_cosxmltask.h"

const char* CDrvProcessCommands::GetLexiconStatusFromEdbsts(EDBSTS a_status)
{
    return a_status == DB_STS_SUCCESS         ? "success"
           : a_status == DB_STS_BADVALUE      ? "badvalue"
           : a_status == DB_STS_NOTMODIFIABLE ? "notavailable"
                                              : "fail";
}

void CDrvProcessCommands::Answer(const char* a_status)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, true);
}

void CDrvProcessCommands::Answer(const char* a_report,
                                 const std::function<void(COsXmlTask&)>& a_fill)
{
    m_database.CreateTaskReportStatus("success", nullptr, false);
    COsXmlTask& reply = *m_database.GetXmlTask();
    reply.StartCommand(a_report, 1);
    a_fill(reply);
    reply.FinalizeCommand(a_report);
    reply.FinalizeTask();
}

void CDrvProcessCommands::AnswerReports(const char* a_status,
                                        const std::function<bool(CDrvReports&)>& a_fill)
{
    m_database.CreateTaskReportStatus(a_status, nullptr, false);
    COsXmlTask& reply = *m_database.GetXmlTask();
    CDrvReports reports(m_database, reply);
    if (!a_fill(reports)) {
        Answer("badvalue");
        return;
    }
    reply.FinalizeTask();
}
