// Reads, writes and applies the settings that all profiles share.

#include "db/profile/db_cdbprofileshare.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofiledocument.h"
#include "db/profile/db_cdbprofilevalues.h"
#include "db/profile/db_cdbprofilewriter.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/file/os_cosfile.h"

std::span<const DbSharedSetting> CDbProfileShare::GetShareableSettings()
{
    static constexpr DbSharedSetting s_settings[] = {
        {DB_ID_ADFTIMEOUTENABLED, DB_ID_ADFUNIQUE},
        {DB_ID_TRANSPORTAUTOSTART, DB_ID_ADFUNIQUE},
        {DB_ID_TRANSPORTTIMEOUT, DB_ID_ADFUNIQUE, true},
        {DB_ID_TRANSPORTTIMEOUTRESPONSE, DB_ID_ADFUNIQUE},
        {DB_ID_ENERGYSTAR, DB_ID_LOWPOWERMODEUNIQUE},
        {DB_ID_POWEROFFTIMEOUTENABLED, DB_ID_LOWPOWERMODEUNIQUE},
        {DB_ID_POWEROFFTIMEOUT, DB_ID_LOWPOWERMODEUNIQUE},
    };
    return s_settings;
}

static const DbSharedSetting* Find(EDBID a_id)
{
    const auto found =
        std::ranges::find(CDbProfileShare::GetShareableSettings(), a_id, &DbSharedSetting::id);
    return found == CDbProfileShare::GetShareableSettings().end() ? nullptr : &*found;
}

static bool IsSharedNow(const DbSharedSetting& a_setting)
{
    // This is ADFUNIQUE or LOWPOWERMODEUNIQUE. For both settings, 1 stands for "false".
    const DbSetting unique = DbGetSetting(a_setting.unique);
    return unique && unique.GetNumber() == 1;
}

bool CDbProfileShare::IsSharedByProfiles(EDBID a_id)
{
    const DbSharedSetting* const setting = Find(a_id);
    return setting != nullptr && IsSharedNow(*setting);
}

bool CDbProfileShare::IsOmittedFromProfiles(EDBID a_id)
{
    const DbSharedSetting* const setting = Find(a_id);
    return setting != nullptr && !setting->isAlsoInFile && IsSharedNow(*setting);
}

// ---- The file

void CDbProfileShare::Load(const std::string& a_folder)
{
    m_file = a_folder + "/profile.share";
    m_values = Read().value_or(Values());
}

std::optional<CDbProfileShare::Values> CDbProfileShare::Read() const
{
    Values values;
    CDbProfileDocument document;
    if (!HasSharedValuesFile()) {
        return values;
    }
    if (!document.Read(m_file)) {
        return {};
    }
    for (const OsXmlAtom* element = document.FindValues()->FirstChild(); element != nullptr;
         element = element->NextSibling()) {
        const DbLookup2* const lookup = document.FindSetting(*element);
        const OsXmlAtom* const value = element->FirstChild();
        if (lookup == nullptr || value == nullptr) {
            continue;
        }
        if (Find(lookup->id) == nullptr) {
            OS_LOG_SEVERE("unrecognized id...%d", lookup->id);
            continue;
        }
        if (const DbSetting setting = DbGetSetting(lookup->id)) {
            if (const std::optional<int> number =
                    DbParseProfileValue(*setting, document.Text(*value))) {
                values[lookup->id] = *number;
            }
        }
    }
    return values;
}

bool CDbProfileShare::HasSharedValuesFile() const { return OsPathExists(m_file); }

void CDbProfileShare::Remove()
{
    m_values.clear();
    if (HasSharedValuesFile() &&
        COsFile::Delete(m_file.c_str(), OS_FILETYPE_FILE) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsFileDelete failed...<%s>", m_file.c_str());
    }
}

EDBSTS CDbProfileShare::Save(const std::string& a_profileId)
{
    // Another process may have saved other values. Keep them for all settings that this process
    // hasn't changed.
    const Values there = Read().value_or(m_values);
    Values values = there;
    for (const DbSharedSetting& shared : GetShareableSettings()) {
        const DbSetting setting = DbGetSetting(shared.id);
        if (!setting || !IsSharedNow(shared)) {
            continue;
        }
        const int value = setting.GetNumber();
        const int standard = setting.GetNumber(DbValueKind::DEFAULT);
        const auto before = m_values.find(shared.id);
        if (value == (before == m_values.end() ? standard : before->second)) {
            continue;
        }
        values.erase(shared.id);
        if (value != standard) {
            values[shared.id] = value;
        }
    }
    if (values != there && !Write(values, a_profileId)) {
        OS_LOG_ERROR("Write failed...<%s>", m_file.c_str());
        return DB_STS_FAILED;
    }
    m_values = values;
    return DB_STS_SUCCESS;
}

bool CDbProfileShare::Write(const Values& a_values, const std::string& a_profileId) const
{
    if (a_values.empty()) {
        return !HasSharedValuesFile() ||
               COsFile::Delete(m_file.c_str(), OS_FILETYPE_FILE) == OS_STS_SUCCESS;
    }
    const std::string text = DbCreateSharedSettingsXml(a_profileId, a_values);
    return !text.empty() &&
           COsFile::ReplaceFile(m_file.c_str(), text.data(), text.size()) == OS_STS_SUCCESS;
}

// ---- The settings

CDbProfileShare::Values CDbProfileShare::GetValuesOfSharedSettings()
{
    Values values;
    for (const DbSharedSetting& shared : GetShareableSettings()) {
        const DbSetting setting = DbGetSetting(shared.id);
        if (setting && IsSharedNow(shared)) {
            values[shared.id] = setting.GetNumber();
        }
    }
    return values;
}

void CDbProfileShare::Apply(const Values& a_keptValues) const
{
    for (const DbSharedSetting& shared : GetShareableSettings()) {
        const DbSetting setting = DbGetSetting(shared.id);
        if (!setting || !IsSharedNow(shared)) {
            continue;
        }
        if (const auto kept = a_keptValues.find(shared.id); kept != a_keptValues.end()) {
            setting->CopyCurrentLong(kept->second);
            continue;
        }
        const auto value = m_values.find(shared.id);
        if (value != m_values.end() && DbApplyProfileValueIfSupported(*setting, value->second)) {
            continue;
        }
        if (value != m_values.end()) {
            OS_LOG_DEBUG("Discarding unsupported value from profile.share (using default)...%d %d",
                         shared.id, value->second);
        }
        DbApplyProfileValue(*setting, setting->GetDefaultLong());
    }
}

void CDbProfileShare::ApplySharedValue(EDBID a_id) const
{
    const DbSetting setting = DbGetSetting(a_id);
    const auto value = m_values.find(a_id);
    if (setting && IsSharedByProfiles(a_id) && value != m_values.end()) {
        // If the setting doesn't offer the value that all profiles share, the current value
        // remains.
        std::ignore = DbApplyProfileValueIfSupported(*setting, value->second);
    }
}
