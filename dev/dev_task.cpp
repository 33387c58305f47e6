#include "dev/dev_task.h"

#include "db/core/db_cdatabase.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"

void DevWriteTask(COsXmlTask* a_task, const char* a_command, const DevElements& a_elements)
{
    a_task->StartTask(0, 0, nullptr);
    a_task->StartCommand(a_command, 1);
    if (a_elements) {
        a_elements(*a_task);
    }
    a_task->FinalizeCommand(a_command);
    a_task->FinalizeTask();
}

void DevAddKnown(COsXmlTask* a_task, const char* a_element, const std::string& a_value)
{
    if (!a_value.empty()) {
        a_task->AddArgumentCheck(a_element, a_value.c_str());
    }
}

std::string DevTextOf(CDatabase& a_database, const char* a_key, EDBCONFIGTARGET a_target)
{
    return a_database.Config().Exists(a_key, a_target)
               ? OsStrOr(a_database.Config().GetString(a_key, a_target))
               : "";
}
