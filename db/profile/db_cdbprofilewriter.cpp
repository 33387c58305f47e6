// Writes the files of profiles.

#include "db/profile/db_cdbprofilewriter.h"

#include <algorithm>
#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofileshare.h"
#include "db/profile/db_profilesettings.h"
#include "db/values/db_cdbenum.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"

class ProfileWriter {
public:
    explicit ProfileWriter(const DbProfileGroup& a_group) : m_group(a_group)
    {
        m_xml.StartNonTask("profile", 0);
    }

    // Writes the <header> and starts the <database>. If a_profile isn't null, the header also
    // contains the picture and the flags of this profile. If a_hasTranslations is true, it also
    // contains the translations of the profile's name.
    void AddHeader(const std::string& a_name, const std::string& a_id,
                   const CDbProfileItem* a_profile = nullptr, bool a_hasTranslations = false)
    {
        m_xml.StartCommand("header", 1);
        m_xml.AddArgumentSafe("id", a_name.c_str());
        m_xml.AddArgument("driverversion", "01000000");
        m_xml.AddArgumentCheck("family", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY));
        m_xml.AddArgument("group", std::string(m_group.name).c_str());
        if (a_profile != nullptr) {
            const std::string& picture = a_profile->graphic;
            m_xml.AddArgument("readonly", a_profile->isReadonly ? "true" : "false");
            m_xml.AddArgument("hidden", a_profile->isHidden ? "true" : "false");
            m_xml.AddArgumentCheck("profileid", a_id.c_str());
            m_xml.AddArgumentSafe("graphicfilename",
                                  picture.c_str() + (picture.rfind('/') + 1)); // npos + 1 is 0
            if (!a_profile->type.empty()) {
                m_xml.AddArgumentCheck("type", a_profile->type.c_str());
            }
        } else {
            m_xml.AddArgumentCheck("profileid", a_id.c_str());
        }
        if (a_hasTranslations) {
            for (const CDbProfileItem::Translation& each : a_profile->translations) {
                m_xml.AddArgumentSafe(each.language.c_str(), each.name.c_str());
            }
        }
        m_xml.FinalizeCommand("header");
        m_xml.StartCommand("database", 1);
    }

    void Add(CDbDatum& a_setting)
    {
        const DbLookup2* const lookup = a_setting.GetLookupRecord();
        if (!DbIsInAnyGroup(a_setting, m_group.settings) || *lookup->driverLexicon == '\0' ||
            CDbProfileShare::IsOmittedFromProfiles(a_setting.GetId())) {
            return;
        }
        auto* const list = a_setting.GetContainerType() == DB_CONTAINERTYPE_ENUM
                               ? &static_cast<CDbEnum&>(a_setting.GetBaseWindowObject())
                               : nullptr;
        if (list != nullptr && list->GetProfileContainer() != nullptr) {
            if (a_setting.GetWindow() == 0) { // the other windows use the same list
                AddList(*list);
            }
        } else if (const std::optional<std::string> value = FormatValue(a_setting)) {
            AddValue(a_setting, *value);
            AddNameIfCustomColor(a_setting);
        }
    }

    void AddValue(const CDbDatum& a_setting, const std::string& a_value)
    {
        const bool isText = a_setting.GetContainerType() == DB_CONTAINERTYPE_STRING ||
                            a_setting.GetId() == DB_ID_STAMPGRAPHICFILENAME;
        Open(a_setting);
        const std::string element = GetCameraElementName(a_setting);
        isText ? m_xml.AddArgumentSafe(element.c_str(), a_value.c_str())
               : m_xml.AddArgumentCheck(element.c_str(), a_value.c_str());
    }

    std::string Finish()
    {
        Open(nullptr);
        m_xml.FinalizeCommand("database");
        const std::string rules =
            m_group.sortingScope == 0
                ? ""
                : DbGetDatabase().GetDbSorter()->GetAll(false, m_group.sortingScope);
        if (!rules.empty()) {
            m_xml.StartCommand("sorter", 1);
            m_xml.AddPassThrough(rules.data(), rules.size(), 0);
            m_xml.FinalizeCommand("sorter");
        }
        m_xml.FinalizeNonTask("profile");
        if (m_xml.IsError(false)) {
            OS_LOG_ERROR("Generate failed...");
            return {};
        }
        OS_LOG_DEBUG("Generate Profile>>> %s", m_xml.GetTaskBuffer());
        return {m_xml.GetTaskBuffer(), m_xml.Size()};
    }

private:
    static std::string GetCameraElementName(const CDbDatum& a_setting)
    {
        static constexpr const char* s_cameras[] = {"", "m", "fb", "rb", "fc", "rc"};
        const std::string camera = s_cameras[a_setting.GetBin()];
        const int window = a_setting.GetWindow();
        return a_setting.GetBin() == DB_BIN_MACHINE
                   ? camera
                   : camera + (window < 10 ? "0" : "") + std::to_string(window);
    }

    // Returns the setting's value as text for the profile. Returns nothing if the value can't be
    // saved.
    static std::optional<std::string> FormatValue(CDbDatum& a_setting)
    {
        if (a_setting.GetContainerType() == DB_CONTAINERTYPE_STRING) {
            const std::string text = a_setting.GetCurrentString();
            if (text.find(g_osCdataClose) != text.npos) {
                OS_LOG_ERROR("this text can't be saved...%d <%s>", a_setting.GetId(), text.c_str());
                return {};
            }
            // Sounds are always in the user's folder, so the name is enough.
            return a_setting.GetId() == DB_ID_MULTIFEEDSOUND ? text.substr(text.rfind('/') + 1)
                                                             : text;
        }
        const int value = a_setting.GetCurrentLong();
        if (a_setting.GetContainerType() == DB_CONTAINERTYPE_RANGE) {
            return std::to_string(value);
        }
        const DbValueNames* const word = CDbLookup::FindDbEnum(a_setting.GetLookupRecord(), value);
        if (word == nullptr) {
            OS_LOG_ERROR("pdblookupenum is NULL id=%d value=%d", a_setting.GetId(), value);
            return {};
        }
        return word->lexicon;
    }

    // Adds the name of a custom color as a second value. The first value is a keyword such as
    // "file01", which changes when the scanner learns or deletes other colors. Earlier drivers
    // ignore the second value.
    void AddNameIfCustomColor(CDbDatum& a_setting)
    {
        const std::vector<DbEcdo>& colors = DbGetDatabase().DeviceGetEcdoCustomHeader();
        const int value = a_setting.GetCurrentLongNoCallback();
        const auto color = std::ranges::find(colors, value, &DbEcdo::value);
        if (a_setting.GetId() == DB_ID_ECDOCUSTOM && value > DB_ID_ECDOCUSTOM_ENUM_NONE &&
            color != colors.end()) {
            AddValue(a_setting, color->name);
        }
    }

    void AddList(CDbEnum& a_list)
    {
        const bool isMachine = a_list.GetBin() == DB_BIN_MACHINE;
        const std::string element = GetCameraElementName(a_list);
        Open(a_list);
        if (!isMachine) {
            m_xml.StartCommand(element.c_str(), 3);
        }
        m_xml.StartCommand("enum", isMachine ? 3 : 4);
        for (const int value : a_list.CurrentList()) {
            if (const DbValueNames* const word =
                    CDbLookup::FindDbEnum(a_list.GetLookupRecord(), value)) {
                m_xml.AddArgumentCheck("v", word->lexicon);
            }
        }
        m_xml.FinalizeCommand("enum");
        if (!isMachine) {
            m_xml.FinalizeCommand(element.c_str());
        }
    }

    // Starts the <d> element of a setting, unless it is already open. Open(nullptr) ends the last
    // element.
    void Open(const CDbDatum& a_setting) { Open(a_setting.GetLookupRecord()); }
    void Open(const DbLookup2* a_lookup)
    {
        if (a_lookup == m_openSetting) {
            return;
        }
        if (m_openSetting != nullptr) {
            m_xml.FinalizeCommand("d");
        }
        m_openSetting = a_lookup;
        if (m_openSetting != nullptr) {
            m_xml.StartCommand(("d i='" + std::string(m_openSetting->driverLexicon) + "'").c_str(),
                               2);
        }
    }

    const DbProfileGroup& m_group;
    const DbLookup2* m_openSetting = nullptr;
    // The size is enough for the longest sorting rules and the settings.
    COsXmlTask m_xml{nullptr, g_dbSorterMaxBytes + 0x20000};
};

std::string DbCreateProfileXml(const DbProfileGroup& a_group, const CDbProfileItem& a_profile)
{
    ProfileWriter writer(a_group);
    if (&a_group == &g_dbProfileSave) {
        writer.AddHeader(a_profile.name, a_profile.id, &a_profile, true);
    } else {
        const std::string now = OsTimeDigits(OsSystemTime()).text;
        writer.AddHeader(std::string(a_group.name) + "-" + now, now,
                         a_group.isAppliedOnTop ? nullptr : &a_profile);
    }
    const bool isSplitFirst = DbAreImageMergeAndSplitSelected() &&
                              DbGetSetting(DB_ID_IMAGEMERGE).GetAccess() != DB_ACCESS_READWRITE;
    if (isSplitFirst) {
        writer.Add(*DbGetSetting(DB_ID_SPLITDOCUMENTCOUNT));
    }
    DbForEachSetting([&](CDbDatum& a_setting) {
        if (!isSplitFirst || a_setting.GetId() != DB_ID_SPLITDOCUMENTCOUNT) {
            writer.Add(a_setting);
        }
    });
    return writer.Finish();
}

std::string DbCreateSharedSettingsXml(const std::string& a_profileId,
                                      const std::map<EDBID, int>& a_values)
{
    ProfileWriter writer(g_dbProfileShare);
    writer.AddHeader("-*- profile share -*-", a_profileId);
    for (const DbSharedSetting& shared : CDbProfileShare::GetShareableSettings()) {
        const DbSetting setting = DbGetSetting(shared.id);
        const auto value = a_values.find(shared.id);
        if (!setting || value == a_values.end()) {
            continue;
        }
        const DbValueNames* const word = setting->GetContainerType() == DB_CONTAINERTYPE_ENUM
                                             ? setting.FindValueNames(value->second)
                                             : nullptr;
        writer.AddValue(*setting, word == nullptr ? std::to_string(value->second) : word->lexicon);
    }
    return writer.Finish();
}
