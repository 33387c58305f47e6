// CDatabase: reports which settings have changed.

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"

// Returns a_setting if it is supported. Otherwise, returns the next changed setting that is
// supported.
static DbSetting SkipUnsupported(EDBNOTIFY a_change, CDbDatum* a_setting)
{
    while (a_setting != nullptr && !a_setting->IsSupported()) {
        a_setting = g_dbSettingTable.notify.GetNext(a_change, a_setting);
    }
    return a_setting;
}

DbSetting CDatabase::NotifyGetFirst(EDBNOTIFY a_change)
{
    const OsGuard guard(g_dbLock);
    return SkipUnsupported(a_change, g_dbSettingTable.notify.GetFirst(a_change));
}

DbSetting CDatabase::NotifyGetNext(EDBNOTIFY a_change, const DbSetting& a_setting)
{
    const OsGuard guard(g_dbLock);
    return SkipUnsupported(a_change,
                           g_dbSettingTable.notify.GetNext(a_change, a_setting.GetSettingObject()));
}

void CDatabase::NotifySet(unsigned a_changes, CDbDatum* a_setting)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG("db>>> NotifySet <%s>", a_setting == nullptr ? "" : a_setting->GetName());
    g_dbSettingTable.notify.Set(a_changes, a_setting);
}

void CDatabase::NotifyResetAll()
{
    const OsGuard guard(g_dbLock);
    g_dbSettingTable.notify.ResetAll(DB_NOTIFY_VALUE | DB_NOTIFY_ACCESS | DB_NOTIFY_CONSTRAINT);
}

void CDatabase::NotifyResetProfiles()
{
    const OsGuard guard(g_dbLock);
    g_dbSettingTable.notify.ResetAll(DB_NOTIFY_PROFILES);
}
