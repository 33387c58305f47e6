#include "drv/twaindirect/drv_cprocessswordtask.h"

#include <algorithm>

#include "drv/twaindirect/drv_swordcheck.h"
#include "drv/twaindirect/drv_swordreply.h"
#include "drv/twaindirect/drv_swordrun.h"
#include "os/base/os_coslog.h"
#include "os/document/os_jsontree.h"

bool CProcessSwordTask::Deserialize(const char* a_json)
{
    OsJsonTree json;
    uint64_t position = 0;
    if (!json.Load(a_json, &position)) {
        OS_LOG_ERROR("%s: Load failed...", "Deserialize");
        m_task.error = {"invalidJson", {}, position};
        return false;
    }
    return m_task.Read(*json.Root());
}

bool CProcessSwordTask::ProcessAndRun(std::string* a_encryptionProfile)
{
    return std::ranges::all_of(m_task.actions,
                               [](CSwordAction& a_action) {
                                   return SwordValidateAction(a_action) != SWORDSTATUS_FAIL;
                               }) &&
           std::ranges::all_of(m_task.actions, [&](CSwordAction& a_action) {
               return SwordExecuteAction(m_database, a_action, a_encryptionProfile) !=
                      SWORDSTATUS_FAIL;
           });
}

std::string CProcessSwordTask::GetTaskReply() const { return SwordCreateReply(m_task); }
