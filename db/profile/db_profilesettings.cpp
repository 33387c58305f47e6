// What all settings do when a profile was applied or saved.

#include "db/profile/db_profilesettings.h"

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_values.h"

void DbFixCurrentAccessAll()
{
    const OsGuard guard(g_dbLock);
    DbVisitSettings([](CDbDatum& a_datum) {
        // What a window has for a camera that is off there matters to nobody.
        if (a_datum.GetWindow() == 0 || DbIsCameraOn(a_datum.GetWindow(), a_datum.GetBin())) {
            g_dbTable.FixCurrentAll(&a_datum);
        }
    });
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
