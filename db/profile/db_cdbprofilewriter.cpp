// Writes the files of profiles.

#include "db/profile/db_cdbprofilewriter.h"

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
        m_text.StartNonTask("profile", 0);
    }

    // Writes the <header>. a_profile is null for files that don't contain a profile's picture and
    // flags. a_isOwnFile is true for the file of a profile, which also contains the translations of
    // its name.
    void AddHeader(const std::string& a_name, const std::string& a_id,
                   const CDbProfileItem* a_profile = nullptr, bool a_isOwnFile = false)
    {
        m_text.StartCommand("header", 1);
        m_text.AddArgumentSafe("id", a_name.c_str());
        m_text.AddArgument("driverversion", "01000000");
        m_text.AddArgumentCheck("family", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY));
        m_text.AddArgument("group", std::string(m_group.name).c_str());
        if (a_profile != nullptr) {
            const std::string& picture = a_profile->graphic;
            m_text.AddArgument("readonly", a_profile->isReadonly ? "true" : "false");
            m_text.AddArgument("hidden", a_profile->isHidden ? "true" : "false");
            m_text.AddArgumentCheck("profileid", a_id.c_str());
            m_text.AddArgumentSafe("graphicfilename",
                                   picture.c_str() + (picture.rfind('/') + 1)); // npos + 1 is 0
            if (!a_profile->type.empty()) {
                m_text.AddArgumentCheck("type", a_profile->type.c_str());
            }
        } else {
            m_text.AddArgumentCheck("profileid", a_id.c_str());
        }
        if (a_isOwnFile) {
            for (const CDbProfileItem::Translation& each : a_profile->translations) {
                m_text.AddArgumentSafe(each.language.c_str(), each.name.c_str());
            }
        }
        m_text.FinalizeCommand("header");
        m_text.StartCommand("database", 1);
    }

    void Add(CDbDatum& a_datum)
    {
        const DbLookup2* const lookup = a_datum.GetLookup();
        if (!DbIsInGroup(a_datum, m_group.settings) || *lookup->driverLexicon == '\0' ||
            CDbProfileShare::IsMissingInFiles(a_datum.GetId())) {
            return;
        }
        auto* const list = a_datum.GetContainerType() == DB_CONTAINERTYPE_ENUM
                               ? &static_cast<CDbEnum&>(a_datum.Twin())
                               : nullptr;
        if (list != nullptr && list->GetProfileContainer() != nullptr) {
            if (a_datum.GetWindow() == 0) { // the other windows use the same list
                AddList(*list);
            }
        } else if (const std::optional<std::string> value = ValueOf(a_datum)) {
            AddValue(a_datum, *value);
        }
    }

    void AddValue(const CDbDatum& a_datum, const std::string& a_value)
    {
        const bool isText = a_datum.GetContainerType() == DB_CONTAINERTYPE_STRING ||
                            a_datum.GetId() == DB_ID_STAMPGRAPHICFILENAME;
        Open(a_datum);
        const std::string element = ElementOf(a_datum);
        isText ? m_text.AddArgumentSafe(element.c_str(), a_value.c_str())
               : m_text.AddArgumentCheck(element.c_str(), a_value.c_str());
    }

    std::string Finish()
    {
        Open(nullptr);
        m_text.FinalizeCommand("database");
        const std::string rules =
            m_group.sorting == 0 ? "" : Db().GetDbSorter()->GetAll(false, m_group.sorting);
        if (!rules.empty()) {
            m_text.StartCommand("sorter", 1);
            m_text.AddPassThrough(rules.data(), rules.size(), 0);
            m_text.FinalizeCommand("sorter");
        }
        m_text.FinalizeNonTask("profile");
        if (m_text.IsError(false)) {
            OS_LOG_ERROR("Generate failed...");
            return {};
        }
        OS_LOG_DEBUG("Generate Profile>>> %s", m_text.GetTaskBuffer());
        return {m_text.GetTaskBuffer(), m_text.Size()};
    }

private:
    static std::string ElementOf(const CDbDatum& a_datum)
    {
        static constexpr const char* s_cameras[] = {"", "m", "fb", "rb", "fc", "rc"};
        const std::string camera = s_cameras[a_datum.GetBin()];
        const int window = a_datum.GetWindow();
        return a_datum.GetBin() == DB_BIN_MACHINE
                   ? camera
                   : camera + (window < 10 ? "0" : "") + std::to_string(window);
    }

    // Returns the value as a string. Returns no value if the value can't be written or couldn't be
    // read again.
    static std::optional<std::string> ValueOf(CDbDatum& a_datum)
    {
        if (a_datum.GetContainerType() == DB_CONTAINERTYPE_STRING) {
            const std::string text = a_datum.GetCurrentString();
            if (text.find(g_osCdataClose) != text.npos) {
                OS_LOG_ERROR("this text can't be saved...%d <%s>", a_datum.GetId(), text.c_str());
                return {};
            }
            // Sounds are always in the user's folder, so the name is enough.
            return a_datum.GetId() == DB_ID_MULTIFEEDSOUND ? text.substr(text.rfind('/') + 1)
                                                           : text;
        }
        const int value = a_datum.GetCurrentLong();
        if (a_datum.GetContainerType() == DB_CONTAINERTYPE_RANGE) {
            return std::to_string(value);
        }
        const DbLookupEnum* const word = CDbLookup::FindDbEnum(a_datum.GetLookup(), value);
        if (word == nullptr) {
            OS_LOG_ERROR("pdblookupenum is NULL id=%d value=%d", a_datum.GetId(), value);
            return {};
        }
        return word->lexicon;
    }

    void AddList(CDbEnum& a_list)
    {
        const bool isMachine = a_list.GetBin() == DB_BIN_MACHINE;
        const std::string element = ElementOf(a_list);
        Open(a_list);
        if (!isMachine) {
            m_text.StartCommand(element.c_str(), 3);
        }
        m_text.StartCommand("enum", isMachine ? 3 : 4);
        for (const int value : a_list.CurrentList()) {
            if (const DbLookupEnum* const word = CDbLookup::FindDbEnum(a_list.GetLookup(), value)) {
                m_text.AddArgumentCheck("v", word->lexicon);
            }
        }
        m_text.FinalizeCommand("enum");
        if (!isMachine) {
            m_text.FinalizeCommand(element.c_str());
        }
    }

    // Starts the element of a setting, unless it is open already. The values of a setting for all
    // cameras are in one element. If a_lookup is null, only ends the last element.
    void Open(const CDbDatum& a_datum) { Open(a_datum.GetLookup()); }
    void Open(const DbLookup2* a_lookup)
    {
        if (a_lookup == m_open) {
            return;
        }
        if (m_open != nullptr) {
            m_text.FinalizeCommand("d");
        }
        m_open = a_lookup;
        if (m_open != nullptr) {
            m_text.StartCommand(("d i='" + std::string(m_open->driverLexicon) + "'").c_str(), 2);
        }
    }

    const DbProfileGroup& m_group;
    const DbLookup2* m_open = nullptr;
    // The size is enough for the longest sorting rules and the settings.
    COsXmlTask m_text{nullptr, g_dbSorterLongest + 0x20000};
};

std::string DbWriteProfile(const DbProfileGroup& a_group, const CDbProfileItem& a_profile)
{
    ProfileWriter writer(a_group);
    if (&a_group == &g_dbProfileSave) {
        writer.AddHeader(a_profile.name, a_profile.id, &a_profile, true);
    } else {
        const std::string now = OsTimeDigits(OsSystemTime()).text;
        writer.AddHeader(std::string(a_group.name) + "-" + now, now,
                         a_group.isPart ? nullptr : &a_profile);
    }
    const bool isSplitFirst =
        DbIsMergedAndSplit() && DbAt(DB_ID_IMAGEMERGE).Access() != DB_ACCESS_READWRITE;
    if (isSplitFirst) {
        writer.Add(*DbAt(DB_ID_SPLITDOCUMENTCOUNT));
    }
    DbVisitSettings([&](CDbDatum& a_datum) {
        if (!isSplitFirst || a_datum.GetId() != DB_ID_SPLITDOCUMENTCOUNT) {
            writer.Add(a_datum);
        }
    });
    return writer.Finish();
}

std::string DbWriteProfileShare(const std::string& a_profileId,
                                const std::map<EDBID, int>& a_values)
{
    ProfileWriter writer(g_dbProfileShare);
    writer.AddHeader("-*- profile share -*-", a_profileId);
    for (const DbSharedSetting& shared : CDbProfileShare::Settings()) {
        const DbSetting setting = DbAt(shared.id);
        const auto value = a_values.find(shared.id);
        if (!setting || value == a_values.end()) {
            continue;
        }
        const DbLookupEnum* const word = setting->GetContainerType() == DB_CONTAINERTYPE_ENUM
                                             ? setting.Word(value->second)
                                             : nullptr;
        writer.AddValue(*setting, word == nullptr ? std::to_string(value->second) : word->lexicon);
    }
    return writer.Finish();
}
