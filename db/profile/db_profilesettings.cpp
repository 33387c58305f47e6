// Updates all settings after a profile was applied or saved.

#include "db/profile/db_profilesettings.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"

bool DbIsMergedAndSplit()
{
    const DbSetting merge = DbAt(DB_ID_IMAGEMERGE);
    const DbSetting split = DbAt(DB_ID_SPLITDOCUMENTCOUNT);
    return merge && split && merge.Number() != DB_ID_IMAGEMERGE_ENUM_NONE &&
           split.Number() != DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE;
}

void DbFixCurrentAccessAll(const std::vector<CDbDatum*>* a_changed)
{
    const OsGuard guard(g_dbLock);
    const auto reach = [](CDbDatum& a_datum) {
        // Settings needn't react to the values of a camera that is off in the window.
        if (a_datum.GetWindow() == 0 || DbIsCameraOn(a_datum.GetWindow(), a_datum.GetBin())) {
            g_dbTable.FixCurrentAll(&a_datum);
        }
    };
    if (a_changed == nullptr) {
        DbVisitSettings(reach);
    } else {
        std::ranges::for_each(*a_changed, [&](CDbDatum* a_datum) { reach(*a_datum); });
    }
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
    Db().NotifyResetProfiles(); // also resets changes of settings that have become read-only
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

bool DbSetSortingRules(int a_scope, const std::string& a_rules, const std::string& a_saved)
{
    const OsGuard guard(g_dbLock);
    CDbSorter& sorter = *Db().GetDbSorter();
    EOSSTS status = OS_STS_SUCCESS;
    if (a_rules.empty()) {
        sorter.Clear(a_scope);
    } else {
        status = sorter.Set(a_scope, DB_SORTER_DATATYPE_CURRENT, a_rules.c_str());
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error setting Sorter data from Profile...%d", status);
    }
    // Remember the profile's rules even if the scanner doesn't support them.
    std::ignore = sorter.Set(a_scope, DB_SORTER_DATATYPE_PROFILE, a_saved.c_str());
    return status == OS_STS_SUCCESS;
}
