// Updates the settings and the sorting rules when a profile is applied or saved.

#include "db/profile/db_profilesettings.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"

bool DbAreImageMergeAndSplitSelected()
{
    const DbSetting merge = DbGetSetting(DB_ID_IMAGEMERGE);
    const DbSetting split = DbGetSetting(DB_ID_SPLITDOCUMENTCOUNT);
    return merge && split && merge.GetNumber() != DB_ID_IMAGEMERGE_ENUM_NONE &&
           split.GetNumber() != DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE;
}

void DbRunRules(const std::vector<CDbDatum*>* a_changedSettings)
{
    const OsGuard guard(g_dbLock);
    const auto reach = [](CDbDatum& a_setting) {
        // In windows 1 to 10, settings needn't react to the values of a camera that is off.
        if (a_setting.GetWindow() == 0 || DbIsCameraOn(a_setting.GetWindow(), a_setting.GetBin())) {
            g_dbSettingTable.FixCurrentAll(&a_setting);
        }
    };
    if (a_changedSettings == nullptr) {
        DbForEachSetting(reach);
    } else {
        std::ranges::for_each(*a_changedSettings, [&](CDbDatum* a_setting) { reach(*a_setting); });
    }
    DbGetDatabase().FixAccessAll();
}

void DbMarkSettingsAsMatchingProfile()
{
    const OsGuard guard(g_dbLock);
    DbForEachSetting([](CDbDatum& a_setting) {
        if (DbIsInAnyGroup(a_setting, g_dbProfileGroups)) {
            a_setting.RememberAsProfileValue();
        }
    });
    DbMarkValueListsAsMatchingProfile();
    DbGetDatabase()
        .NotifyResetProfiles(); // also resets changes of settings that have become read-only
}

void DbMarkValueListsAsMatchingProfile()
{
    const OsGuard guard(g_dbLock);
    DbForEachSetting([](CDbDatum& a_setting) {
        if (a_setting.GetContainerType() != DB_CONTAINERTYPE_ENUM || a_setting.GetWindow() != 0) {
            return;
        }
        auto& list = static_cast<CDbEnum&>(a_setting);
        if (std::vector<int>* const saved = list.GetProfileContainer()) {
            *saved = list.CurrentList();
        }
    });
}

bool DbSetSortingRules(int a_features, const std::string& a_currentRulesXml,
                       const std::string& a_profileRulesXml)
{
    const OsGuard guard(g_dbLock);
    CDbSorter& sorter = *DbGetDatabase().GetDbSorter();
    EOSSTS status = OS_STS_SUCCESS;
    if (a_currentRulesXml.empty()) {
        sorter.Clear(a_features);
    } else {
        status = sorter.Set(a_features, DB_SORTER_DATATYPE_CURRENT, a_currentRulesXml.c_str());
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error setting Sorter data from Profile...%d", status);
    }
    // Remember the profile's rules for sorting sheets even if the scanner doesn't support them.
    std::ignore = sorter.Set(a_features, DB_SORTER_DATATYPE_PROFILE, a_profileRulesXml.c_str());
    return status == OS_STS_SUCCESS;
}
