// CDatabase: creates and loads the settings, starts replies, and stores data for other parts of the
// driver.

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
#include "os/file/resource/os_cosresource.h"

CDatabase::CDatabase(CreatePartsTag)
    : m_reply(OS_NEED(COsXmlTask, "DbReply", 0, true)),
      // Large enough for the longest sorting rules and the task that contains them.
      m_setup(OS_NEED(COsXmlTask, "DbMakeXml", g_dbSorterMaxBytes + 4096)),
      m_version(OS_NEED(CDbVersion)), m_lookup(OS_NEED(CDbLookup)), m_labels(OS_NEED(CDbLabel)),
      m_stamps(OS_NEED(CDbStamps)), m_profiles(OS_NEED(CDbProfileList)),
      m_config(OS_NEED(CDbConfig)), m_sorter(OS_NEED(CDbSorter, *this))
{
}

// The other constructor creates all parts. If this one then fails, the destructor is called and
// cleans up.
CDatabase::CDatabase() : CDatabase(CreatePartsTag())
{
    const OsGuard guard(g_dbLock);
    if (g_dbSettingTable.database != nullptr) {
        OS_LOG_SEVERE("there is a database already: this one has no capabilities...");
        return;
    }
    g_dbSettingTable.database = this;
    g_dbSettingTable.windowCount = g_dbWindows;
    g_dbSettingTable.availableCameras.set();
    g_dbSettingTable.storesUnchangedValues =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_SET_ALWAYS_SETS, 0) != 0;
    DbCreateSettings(&m_settings);
    BuildReactionTable();
    g_dbSettingTable.reactions = &m_reactionTable;
    g_dbSettingTable.config = m_config.get();
    g_dbSettingTable.document = m_setup.get();
}

CDatabase::~CDatabase()
{
    const OsGuard guard(g_dbLock);
    if (g_dbSettingTable.database != this) {
        return;
    }
    for (OsPtr<CDbDatum>& datum : m_settings) {
        if (datum != nullptr) { // null if there wasn't enough memory
            g_dbSettingTable.Remove(*datum);
            datum.reset();
        }
    }
    g_dbSettingTable.notify.ResetAll(DB_NOTIFY_ALL);
    g_dbSettingTable.reactions = nullptr;
    g_dbSettingTable.config = nullptr;
    g_dbSettingTable.document = nullptr;
    g_dbSettingTable.database = nullptr;
}

bool CDatabase::Exists()
{
    const OsGuard guard(g_dbLock);
    return g_dbSettingTable.database != nullptr;
}

EDBSTS CDatabase::Load()
{
    OS_LOG_DEBUG(">>> CDatabase::Load(1,%s)", g_osResourceLocal);
    const OsGuard guard(g_dbLock);
    if (g_dbSettingTable.database != this) {
        return DB_STS_FAILED; // the settings belong to another database
    }
    std::ignore = m_lookup->Open(); // errors have been logged
    for (const OsPtr<CDbDatum>& datum : m_settings) {
        datum->SetLookupRecord(m_lookup->FindEdbid(datum->GetId()));
    }
    std::ignore = m_profiles->Load();
    UpdateLabels();
    return DB_STS_SUCCESS;
}

// Tells a_sorter how the scanner can sort sheets. This can't be undone, so call this function only
// after everything else has succeeded.
static bool PassInquiryToSorter(CDbSorter& a_sorter, const char* a_inquiryXml)
{
    const EOSSTS status = a_sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_INQUIRY, a_inquiryXml);
    if (status != OS_STS_SUCCESS && status != OS_STS_NOTAVAILABLE) {
        OS_LOG_ERROR("cfg>>> Sorter -> SetAll(Inquiry) failed...%d", status);
        return false;
    }
    if (a_sorter.LoadSorterDbConfig() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("cfg>>> Sorter -> LoadSorterDbConfig: error updating Sorter's DbConfig "
                     "database...");
        return false;
    }
    return true;
}

bool CDatabase::ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline)
{
    const OsGuard guard(g_dbLock);
    return m_config->ProcessReportInquiry(a_model, a_isDeviceOnline, [this](const char* a_report) {
        return PassInquiryToSorter(*m_sorter, a_report);
    });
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

void CDatabase::CreateTaskReportStatus(const char* a_status, COsXmlTask* a_task, bool a_isComplete)
{
    COsXmlTask* const task = a_task == nullptr ? GetXmlTask() : a_task;
    task->Clear();
    task->StartTask(GetTaskId(), GetReplyId(), a_status);
    if (a_isComplete) {
        task->FinalizeTask();
    }
}

void CDatabase::SetData(const char* a_message, bool a_isFromImaging)
{
    const OsGuard guard(g_dbLock);
    m_messages[a_isFromImaging] = OsStrOrDefault(a_message);
}

std::string CDatabase::GetData(bool a_isFromImaging) const
{
    const OsGuard guard(g_dbLock);
    return m_messages[a_isFromImaging];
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
