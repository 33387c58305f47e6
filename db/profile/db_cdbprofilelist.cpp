// The profiles, of which only the built-in one exists so far.

#include "db/profile/db_cdbprofilelist.h"

#include <string_view>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_builtinvalues.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

EDBSTS CDbProfileList::Load() { return DbLoadBuiltInValues(); }

EDBSTS CDbProfileList::Reset(bool a_isAll)
{
    DbResetToBuiltInValues(a_isAll);
    Db().NotifyResetProfiles();
    return DB_STS_SUCCESS;
}

// ---- Unfinished: these fail until there are profiles beside the built-in one.

static EDBSTS IsMissing()
{
    OS_LOG_SEVERE("only the built-in profile can be used so far...");
    return DB_STS_FAILED;
}

EDBSTS CDbProfileList::SetCurrent(const char* a_name)
{
    const std::string_view name = OsStrOr(a_name);
    return name.empty() || name == "Default" ? Reset(false) : IsMissing();
}

void CDbProfileList::Remember() {}
void CDbProfileList::Restore() {}
EDBSTS CDbProfileList::SetCurrent(const char*, const char*, int) { return IsMissing(); }
EDBSTS CDbProfileList::Create(const char*, const char*) { return IsMissing(); }
EDBSTS CDbProfileList::Save() { return IsMissing(); }
EDBSTS CDbProfileList::Delete(const char*) { return IsMissing(); }
EDBSTS CDbProfileList::Rename(const char*, const char*) { return IsMissing(); }
EDBSTS CDbProfileList::Export(const char*, const char*) { return IsMissing(); }
EDBSTS CDbProfileList::Import(const char*, bool, const char*) { return IsMissing(); }
EDBSTS CDbProfileList::RestoreInstalledProfiles(bool) { return IsMissing(); }
EDBSTS CDbProfileList::FilterProfilesByType(const char*) { return IsMissing(); }
EDBSTS CDbProfileList::UpdateShare(int) { return IsMissing(); }
std::string CDbProfileList::ReportProfileList() { return {}; }
std::string CDbProfileList::ProfileItem(int) { return {}; }
std::string CDbProfileList::ReportProfileItem(int) { return {}; }
std::string CDbProfileList::ReportDataFile(const char*) { return {}; }
std::string CDbProfileList::GetUserProfileDirectory() { return {}; }
std::string CDbProfileList::GetUserProfileGraphicsDirectory() { return {}; }
std::string CDbProfileList::GetInstalledProfileGraphicsDirectory() { return {}; }
std::string CDbProfileList::GetCurrentProfileDirectory() { return {}; }

int CDbProfileList::CheckConfig(int a_bits)
{
    return a_bits & static_cast<int>(COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY,
                                                     DB_CFGTAG_FORCE_PROFILE_CONFIG, 0));
}
