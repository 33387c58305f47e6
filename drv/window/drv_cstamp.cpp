#include "drv/window/drv_cstamp.h"

#include <algorithm>
#include <cstdlib>

#include "db/values/db_cdbtable.h"
#include "db/values/db_setting.h"
#include "os/base/os_coslog.h"

// The settings for the text of digital stamps, in the order in which they must be restored: formats
// come after the values to which they apply, and the template comes after the formats.
static constexpr EDBID s_ids[] = {
    DB_ID_STAMPTEXTDATE,        DB_ID_STAMPTEXTDATEDELIMITER, DB_ID_STAMPTEXTDATEFORMAT,
    DB_ID_STAMPTEXTTIME,        DB_ID_STAMPTEXTTIMEFORMAT,    DB_ID_STAMPTEXTINDEXDIGITS,
    DB_ID_STAMPTEXTINDEXFORMAT, DB_ID_STAMPTEXTTEMPLATE,      DB_ID_STAMPTEXTMESSAGE1,
    DB_ID_STAMPTEXTMESSAGE2,    DB_ID_STAMPTEXTMESSAGE3,      DB_ID_STAMPTEXTMESSAGE4,
    DB_ID_STAMPTEXTMESSAGE5,    DB_ID_STAMPTEXTMESSAGE6,
};

static bool IsStringSetting(const DbSetting& a_setting)
{
    return a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING;
}

static std::string Read(const DbSetting& a_setting)
{
    return IsStringSetting(a_setting) ? a_setting.GetString()
                                      : std::to_string(a_setting.GetNumber());
}

void CStamp::RememberText()
{
    m_values.clear();
    for (const EDBID id : s_ids) {
        if (const DbSetting setting = DbGetSetting(id)) {
            m_values[id] = Read(setting);
        }
    }
}

bool CStamp::CheckIfValuesChanged() const
{
    return std::ranges::any_of(m_values, [](const auto& a_value) {
        const DbSetting setting = DbGetSetting(a_value.first);
        return setting && Read(setting) != a_value.second;
    });
}

void CStamp::RestoreText()
{
    for (const EDBID id : s_ids) {
        const DbSetting setting = DbGetSetting(id);
        const auto value = m_values.find(id);
        if (!setting || value == m_values.end() || Read(setting) == value->second) {
            continue;
        }
        // Don't check the values. Stamp texts may have been turned off in the meantime, which
        // disables these settings, or a text that is restored later may still be too long.
        if (!IsStringSetting(setting)) {
            const OsGuard guard(g_dbLock);
            setting->StoreValue(atoi(value->second.c_str()));
            g_dbSettingTable.FixCurrentAll(&*setting);
        } else if (const EDBSTS status = setting.SetFromScanner(value->second);
                   status != DB_STS_SUCCESS) {
            OS_LOG_ERROR("can't restore %s...%d", setting->GetName(), status);
        }
    }
}
