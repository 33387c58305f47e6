// What has changed, for whoever reports it.

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbtable.h"
#include "os/base/os_coslog.h"

void CDatabase::NotifySet(unsigned a_kinds, CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG("db>>> NotifySet <%s>", a_datum == nullptr ? "" : a_datum->GetName());
    g_dbTable.notify.Set(a_kinds, a_datum);
}

void CDatabase::NotifyReset(unsigned a_kinds, CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    g_dbTable.notify.Reset(a_kinds, a_datum);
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

CDbDatum* CDatabase::NotifyGet(unsigned a_kind, EDBID_WINDOW a_window, EDBBIN a_bin, EDBID a_id)
{
    const OsGuard guard(g_dbLock);
    return g_dbTable.notify.Get(a_kind, a_window, a_bin, a_id);
}

CDbDatum* CDatabase::NotifyGetFirst(unsigned a_kind)
{
    const OsGuard guard(g_dbLock);
    return g_dbTable.notify.GetFirst(a_kind);
}

CDbDatum* CDatabase::NotifyGetNext(unsigned a_kind, const CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    return g_dbTable.notify.GetNext(a_kind, a_datum);
}

int CDatabase::NotifyGetSidesCount()
{
    const OsGuard guard(g_dbLock);
    return g_dbTable.notify.GetSidesCount();
}

int CDatabase::NotifyGetImagesCount()
{
    const OsGuard guard(g_dbLock);
    return g_dbTable.notify.GetImagesCount();
}
