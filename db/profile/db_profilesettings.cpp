// What all settings do when a profile was applied or saved.

#include "db/profile/db_profilesettings.h"

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"

void DbFixCurrentAccessAll()
{
    const OsGuard guard(g_dbLock);
    DbVisitSettings([](CDbDatum& a_datum) { g_dbTable.FixCurrentAll(&a_datum); });
    Db().FixAccessAll();
}

void DbResetAllProfileNotifications()
{
    const OsGuard guard(g_dbLock);
    DbVisitSettings([](CDbDatum& a_datum) {
        if (DbIsInGroup(a_datum, g_dbProfileGroups)) {
            a_datum.UpdateProfile();
        }
    });
    DbSetProfileContainer();
    Db().NotifyResetProfiles(); // also of what can't be changed any more
}

void DbSetProfileContainer()
{
    const OsGuard guard(g_dbLock);
    DbVisitSettings([](CDbDatum& a_datum) {
        if (a_datum.GetContainerType() != DB_CONTAINERTYPE_ENUM || a_datum.GetWindow() != 0) {
            return;
        }
        auto& list = static_cast<CDbEnum&>(a_datum);
        if (std::vector<int>* const saved = list.GetProfileContainer()) {
            *saved = list.CurrentList();
        }
    });
}
