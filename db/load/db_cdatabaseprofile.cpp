// The ways to the saved settings and to the sorting rules.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

void CDatabase::FilterProfilesByType(const char* a_type)
{
    const OsGuard guard(g_dbLock);
    m_profiles->FilterProfilesByType(a_type);
}

EDBSTS CDatabase::ProfileSetCurrent(const char* a_group, const char* a_file, int a_size)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->SetCurrent(a_group, a_file, a_size);
}

EDBSTS CDatabase::ProfileSetCurrent(const char* a_name)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->SetCurrent(a_name);
}

EDBSTS CDatabase::ProfileRestoreInstalledProfiles(bool a_isWithShared)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->RestoreInstalledProfiles(a_isWithShared);
}

void CDatabase::ProfileUpdateShare(int a_id)
{
    const OsGuard guard(g_dbLock);
    m_profiles->UpdateShare(a_id);
}

EDBSTS CDatabase::ProfileReset(bool a_isAll)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->Reset(a_isAll);
}

std::string CDatabase::ProfileReportProfileList()
{
    const OsGuard guard(g_dbLock);
    return m_profiles->ReportProfileList();
}

std::string CDatabase::ProfileItem(int a_depth)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->ProfileItem(a_depth);
}

std::string CDatabase::ProfileReportProfileItem(int a_depth)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->ReportProfileItem(a_depth);
}

std::string CDatabase::ProfileReportDataFile(const char* a_group)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->ReportDataFile(a_group);
}

EDBSTS CDatabase::ProfileRename(const char* a_name, const char* a_graphic)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->Rename(a_name, a_graphic);
}

EDBSTS CDatabase::ProfileImport(const char* a_package, bool a_isKeepingList, const char* a_user)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->Import(a_package, a_isKeepingList, a_user);
}

EDBSTS CDatabase::ProfileExport(const char* a_package, const char* a_user)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->Export(a_package, a_user);
}

EDBSTS CDatabase::ProfileDelete(const char* a_next)
{
    const OsGuard guard(g_dbLock);
    return m_profiles->Delete(a_next);
}

EDBSTS CDatabase::ProfileCreate(const char* a_name, const char* a_graphic)
{
    const OsGuard guard(g_dbLock);
    return *OsStrOr(a_name) == '\0' ? m_profiles->Save() : m_profiles->Create(a_name, a_graphic);
}

std::string CDatabase::ProfileGetUserProfileDirectory()
{
    const OsGuard guard(g_dbLock);
    return m_profiles->GetUserProfileDirectory();
}

std::string CDatabase::ProfileGetUserProfileGraphicsDirectory()
{
    const OsGuard guard(g_dbLock);
    return m_profiles->GetUserProfileGraphicsDirectory();
}

std::string CDatabase::ProfileGetInstalledProfileGraphicsDirectory()
{
    const OsGuard guard(g_dbLock);
    return m_profiles->GetInstalledProfileGraphicsDirectory();
}

std::string CDatabase::ProfileGetCurrentProfileDirectory()
{
    const OsGuard guard(g_dbLock);
    return m_profiles->GetCurrentProfileDirectory();
}

// ---- Sorting

static bool IsDone(EOSSTS a_status, const char* a_otherwise)
{
    if (a_status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("%s...%d", a_otherwise, a_status);
    }
    return a_status == OS_STS_SUCCESS;
}

bool CDatabase::SorterResetXml(int a_scope)
{
    const OsGuard guard(g_dbLock);
    return IsDone(m_sorter->Clear(a_scope), "Error Resetting Current Sorter data from Defaults");
}

bool CDatabase::SorterSetXml(int a_scope, const char* a_text, bool a_isAlsoProfile)
{
    const OsGuard guard(g_dbLock);
    if (a_text == nullptr) {
        return IsDone(m_sorter->Clear(a_scope), "Error clearing Sorter data");
    }
    const EOSSTS status = m_sorter->Set(a_scope, DB_SORTER_DATATYPE_CURRENT, a_text);
    if (a_isAlsoProfile) { // whatever became of it: the profile has it
        std::ignore = m_sorter->Set(a_scope, DB_SORTER_DATATYPE_PROFILE, a_text);
    }
    return IsDone(status, "Error setting Sorter data from Profile");
}

void CDatabase::SorterSaveProfile()
{
    const OsGuard guard(g_dbLock);
    m_sorter->SaveProfile();
}

bool CDatabase::SorterIsProfileModified()
{
    const OsGuard guard(g_dbLock);
    return m_sorter->IsProfileModified();
}

std::string CDatabase::SorterGetXml(int a_scope, bool a_isForUi)
{
    const OsGuard guard(g_dbLock);
    return a_scope == g_dbSorterBarcode
               ? m_sorter->ReconstructXML(DB_SORTER_FEATURE_BARCODE, a_isForUi)
               : m_sorter->GetAll(a_isForUi);
}

// The sorter builds its limits once, so all else has to have succeeded.
static bool TellSorter(CDbSorter& a_sorter, const char* a_report)
{
    const EOSSTS status = a_sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_INQUIRY, a_report);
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
        return TellSorter(*m_sorter, a_report);
    });
}
