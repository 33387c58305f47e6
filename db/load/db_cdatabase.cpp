// The database's own life, its replies, and what it keeps for others.

#include "db/core/db_cdatabase.h"

#include "db/capability/db_registry.h"
#include "db/indexing/db_cdbia.h"
#include "db/model/db_cdblabel.h"
#include "db/model/db_cdbversion.h"
#include "db/model/db_cfgtags.h"
#include "db/print/db_cdbstamps.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"

CDatabase::CDatabase(WithParts)
    : m_reply(OS_NEED(COsXmlTask, "DbReply", 0, true)),
      // Has room for the longest sorting rules and the task around them.
      m_setup(OS_NEED(COsXmlTask, "DbMakeXml", SorterGetMaxBufferSize() + 4096)),
      m_version(OS_NEED(CDbVersion)), m_lookup(OS_NEED(CDbLookup)), m_labels(OS_NEED(CDbLabel)),
      m_stamps(OS_NEED(CDbStamps)), m_profiles(OS_NEED(CDbProfileList)),
      m_config(OS_NEED(CDbConfig)), m_sorter(OS_NEED(CDbSorter, *this))
{
}

// With its parts it is complete: whatever is missing from here on, the destructor cleans up.
CDatabase::CDatabase() : CDatabase(WithParts())
{
    const OsGuard guard(g_dbLock);
    if (g_dbTable.database != nullptr) {
        OS_LOG_SEVERE("there is a database already: this one has no capabilities...");
        return;
    }
    g_dbTable.database = this;
    g_dbTable.windowCount = g_dbWindows;
    g_dbTable.bins.set();
    g_dbTable.isAlwaysSetting =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_SET_ALWAYS_SETS, 0) != 0;
    DbMakeCapabilities(&m_datums);
    ListReacting();
    g_dbTable.reactions = &m_reacting;
    g_dbTable.config = m_config.get();
    g_dbTable.document = m_setup.get();
}

CDatabase::~CDatabase()
{
    const OsGuard guard(g_dbLock);
    if (g_dbTable.database != this) {
        return;
    }
    for (OsPtr<CDbDatum>& datum : m_datums) {
        if (datum != nullptr) { // but for one that there was no memory for
            g_dbTable.Remove(*datum);
            datum.reset();
        }
    }
    g_dbTable.notify.ResetAll(DB_NOTIFY_ALL);
    g_dbTable.reactions = nullptr;
    g_dbTable.config = nullptr;
    g_dbTable.document = nullptr;
    g_dbTable.database = nullptr;
}

bool CDatabase::Exists()
{
    const OsGuard guard(g_dbLock);
    return g_dbTable.database != nullptr;
}

EDBSTS CDatabase::Load(EDBAPI a_api, EDBLOADMETHOD a_method, const char* a_file, bool)
{
    OS_LOG_DEBUG(">>> CDatabase::Load(%d,%s)", a_method, a_file);
    if (a_api != DB_API_1) {
        OS_LOG_ERROR("Unrecognized api...%d", a_api);
        return DB_STS_BADARGUMENT;
    }
    const OsGuard guard(g_dbLock);
    if (g_dbTable.database != this) {
        return DB_STS_FAILED; // the capabilities are another one's
    }
    std::ignore = LoadLookup(a_api, a_method, a_file); // it has said what is missing
    std::ignore = m_profiles->Load();
    UpdateLabels();
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::LoadLookup(EDBAPI a_api, EDBLOADMETHOD a_method, const char* a_file)
{
    if (a_api != DB_API_1) {
        OS_LOG_ERROR("Unrecognized API...%d %d", a_api, a_method);
        return DB_STS_BADARGUMENT;
    }
    const OsGuard guard(g_dbLock);
    const EDBSTS status = m_lookup->Open2(a_api, a_file);
    for (const OsPtr<CDbDatum>& datum : m_datums) {
        datum->SetLookup(m_lookup->FindEdbid(datum->GetId()));
    }
    return status;
}

void CDatabase::SetTaskId(int a_id)
{
    const OsGuard guard(g_dbLock);
    m_taskId = a_id;
}

int CDatabase::GetTaskId() const
{
    const OsGuard guard(g_dbLock);
    return m_taskId;
}

void CDatabase::SetReplyId(int64_t a_id)
{
    const OsGuard guard(g_dbLock);
    m_replyId = a_id;
}

int64_t CDatabase::GetReplyId() const
{
    const OsGuard guard(g_dbLock);
    return m_replyId;
}

void CDatabase::CreateTaskReportStatus(const char* a_status, COsXmlTask* a_task, bool a_isWhole)
{
    COsXmlTask* const task = a_task == nullptr ? GetXmlTask() : a_task;
    task->Clear();
    task->StartTask(GetTaskId(), GetReplyId(), a_status);
    if (a_isWhole) {
        task->FinalizeTask();
    }
}

void CDatabase::SetData(const char* a_text, bool a_isFromImaging)
{
    const OsGuard guard(g_dbLock);
    m_data[a_isFromImaging] = OsStrOr(a_text);
}

std::string CDatabase::GetData(bool a_isFromImaging) const
{
    const OsGuard guard(g_dbLock);
    return m_data[a_isFromImaging];
}

void CDatabase::SetScanSource(EDBSCANSOURCE a_source)
{
    const OsGuard guard(g_dbLock);
    m_scanSource = a_source;
}

EDBSCANSOURCE CDatabase::GetScanSource() const
{
    const OsGuard guard(g_dbLock);
    return m_scanSource;
}

void CDatabase::SetCopyImages(bool a_isWanted)
{
    const OsGuard guard(g_dbLock);
    m_isCopyingImages = a_isWanted;
}
