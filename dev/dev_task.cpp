#include "dev/dev_task.h"

#include "db/core/db_cdatabase.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"

void DevWriteTask(COsXmlTask* a_task, const char* a_command,
                  const DevElementWriter& a_writeElements)
{
    a_task->StartTask(0, 0, nullptr);
    a_task->StartCommand(a_command, 1);
    if (a_writeElements) {
        a_writeElements(*a_task);
    }
    a_task->FinalizeCommand(a_command);
    a_task->FinalizeTask();
}

void DevAddElementIfNotEmpty(COsXmlTask* a_task, const char* a_element, const std::string& a_value)
{
    if (!a_value.empty()) {
        a_task->AddArgumentCheck(a_element, a_value.c_str());
    }
}

std::string DevGetModelConfigString(CDatabase& a_database, const char* a_key,
                                    EDBCONFIGTARGET a_device)
{
    return a_database.Config().Exists(a_key, a_device)
               ? OsStrOrDefault(a_database.Config().GetString(a_key, a_device))
               : "";
}
