// CDatabase: reports which settings have changed.

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"

// Returns a_datum if the model supports the setting. Otherwise, returns the next setting object
// that has this kind of change and is supported. Windows 1 to 10 can have marks for settings that
// the model no longer supports.
static DbSetting Supported(EDBNOTIFY a_kind, CDbDatum* a_datum)
{
    while (a_datum != nullptr && !a_datum->IsSupported()) {
        a_datum = g_dbTable.notify.GetNext(a_kind, a_datum);
    }
    return a_datum;
}

DbSetting CDatabase::NotifyGetFirst(EDBNOTIFY a_kind)
{
    const OsGuard guard(g_dbLock);
    return Supported(a_kind, g_dbTable.notify.GetFirst(a_kind));
}

DbSetting CDatabase::NotifyGetNext(EDBNOTIFY a_kind, const DbSetting& a_setting)
{
    const OsGuard guard(g_dbLock);
    return Supported(a_kind, g_dbTable.notify.GetNext(a_kind, a_setting.Datum()));
}

void CDatabase::NotifySet(unsigned a_kinds, CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG("db>>> NotifySet <%s>", a_datum == nullptr ? "" : a_datum->GetName());
    g_dbTable.notify.Set(a_kinds, a_datum);
}

void CDatabase::NotifyResetAll()
{
    const OsGuard guard(g_dbLock);
    g_dbTable.notify.ResetAll(DB_NOTIFY_VALUE | DB_NOTIFY_ACCESS | DB_NOTIFY_CONSTRAINT);
}

void CDatabase::NotifyResetProfiles()
{
    const OsGuard guard(g_dbLock);
    g_dbTable.notify.ResetAll(DB_NOTIFY_PROFILES);
}
