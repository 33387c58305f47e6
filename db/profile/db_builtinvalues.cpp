// Reads the built-in profile, and resets the settings to its values.

#include "db/profile/db_builtinvalues.h"

#include <algorithm>
#include <string>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofileitem.h"
#include "db/profile/db_profilesettings.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmldocument.h"
#include "os/file/resource/os_cosresource.h"

// ---- Reading the built-in profile

// Returns the child elements of an element one after the other, because their position determines
// their meaning. After the last one, Next returns null, NextText an empty string, and NextNumber 0.
class DbChildElements {
public:
    DbChildElements(const OsXmlDocument& a_document, const OsXmlAtom& a_element)
        : m_document(a_document), m_next(a_element.FirstChild())
    {
    }
    const OsXmlAtom* Next()
    {
        const OsXmlAtom* const atom = m_next;
        m_next = atom == nullptr ? nullptr : atom->NextSibling();
        return atom;
    }
    std::string_view NextText()
    {
        const OsXmlAtom* const atom = Next();
        return atom == nullptr ? std::string_view() : m_document.Data(*atom);
    }
    int NextNumber()
    {
        const std::string_view text = NextText();
        return text.empty() ? 0 : static_cast<int>(COsString::StrToFastHex(text.data()));
    }
    bool IsNext(std::string_view a_name) const
    {
        return m_next != nullptr && m_document.Name(*m_next) == a_name;
    }

private:
    const OsXmlDocument& m_document;
    const OsXmlAtom* m_next;
};

// The blocks in the record of a setting, and the cameras whose values they contain. A block for a
// front camera also applies to the rear camera, unless a block for the rear camera follows.
static constexpr struct {
    std::string_view name;
    EDBBIN bins[2];
} s_blocks[] = {
    {"M", {DB_BIN_MACHINE, DB_BIN_MACHINE}},
    {"BF", {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}},
    {"BR", {DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_REAR}},
    {"CF", {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}},
    {"CR", {DB_BIN_COLOR_REAR, DB_BIN_COLOR_REAR}},
};

static void ReadRange(CDbRange& a_range, EDBDEVICEDATA a_devices, DbChildElements a_fields)
{
    const auto access = static_cast<EDBACCESS>(a_fields.NextNumber());
    const int value = a_fields.NextNumber();
    const int min = a_fields.NextNumber();
    const int max = a_fields.NextNumber();
    a_range.InitRangeLong(access, a_devices, value, {min, max, a_fields.NextNumber()});
}

// The elements "f" contain all values of the enumeration. If there are elements "g", only their
// values can be chosen now.
static void ReadEnum(CDbEnum& a_enum, EDBDEVICEDATA a_devices, DbChildElements a_fields)
{
    const auto access = static_cast<EDBACCESS>(a_fields.NextNumber());
    a_enum.InitEnumLong(access, a_devices, a_fields.NextNumber());
    while (a_fields.IsNext("f")) {
        const int value = a_fields.NextNumber();
        a_enum.AddDefaultItem(value);
        a_enum.AddCurrentItem(value);
    }
    if (a_fields.IsNext("g")) {
        a_enum.DeleteAllCurrentItems();
    }
    while (a_fields.IsNext("g")) {
        a_enum.AddCurrentItem(a_fields.NextNumber());
    }
}

static void ReadString(CDbString& a_string, EDBDEVICEDATA a_devices, DbChildElements a_fields)
{
    constexpr std::string_view folder = "@MULTIMEDIA@";
    const auto access = static_cast<EDBACCESS>(a_fields.NextNumber());
    const int length = a_fields.NextNumber();
    std::string text(a_fields.NextText());
    if (const size_t found = text.find(folder); found != std::string::npos) {
        text.replace(found, folder.size(), COsCfg::GetText(OS_CFGTAG_MULTIMEDIA_DIRECTORY));
    }
    a_string.InitString(access, a_devices, static_cast<size_t>(length), text.c_str());
}

static bool ReadSetting(char a_typeLetter, CDbDatum& a_setting, EDBDEVICEDATA a_devices,
                        DbChildElements a_fields)
{
    const EDBCONTAINERTYPE type = a_setting.GetContainerType();
    if (a_typeLetter == 'R' && type == DB_CONTAINERTYPE_RANGE) {
        ReadRange(static_cast<CDbRange&>(a_setting), a_devices, a_fields);
    } else if (a_typeLetter == 'E' && type == DB_CONTAINERTYPE_ENUM) {
        ReadEnum(static_cast<CDbEnum&>(a_setting), a_devices, a_fields);
    } else if (a_typeLetter == 'S' && type == DB_CONTAINERTYPE_STRING) {
        ReadString(static_cast<CDbString&>(a_setting), a_devices, a_fields);
    } else {
        OS_LOG_SEVERE("Unrecognized container...<%c>", a_typeLetter);
        return false;
    }
    return true;
}

// Reads a record of the built-in profile. It contains either the profile's header or the values of
// one setting.
static bool ReadSettingRecord(const OsXmlDocument& a_document, const OsXmlAtom& a_record,
                              CDbProfileItem* a_profile)
{
    const char letter = a_document.Name(a_record)[0];
    if (letter == 'H') {
        if (a_profile != nullptr) {
            a_profile->LoadHeader(a_document, a_record, {});
        }
        return true;
    }
    DbChildElements fields(a_document, a_record);
    const int id = fields.NextNumber();
    fields.Next(); // skip the data type
    const auto device = static_cast<EDBDEVICEDATA>(fields.NextNumber());
    while (const OsXmlAtom* const element = fields.Next()) {
        const std::string_view name = a_document.Name(*element);
        const auto block =
            std::ranges::find(s_blocks, name, [](const auto& a_row) { return a_row.name; });
        if (block == std::end(s_blocks)) {
            OS_LOG_ERROR("Unrecognized container...<%.*s>", static_cast<int>(name.size()),
                         name.data());
            return false;
        }
        for (const EDBBIN bin : block->bins) {
            CDbDatum* const datum = g_dbSettingTable.Get(0, id, bin);
            if (datum == nullptr) {
                OS_LOG_ERROR("NULL...%d %d", id, bin);
                return false;
            }
            if (!ReadSetting(letter, *datum, device, DbChildElements(a_document, *element))) {
                return false;
            }
        }
    }
    return true;
}

EDBSTS DbLoadBuiltInValues(std::string_view a_xml, CDbProfileItem* a_profile)
{
    COsResource resource;
    if (a_xml.empty()) {
        if (resource.Open(g_osResourceLocal, "DATABASE") != OS_STS_SUCCESS) {
            OS_LOG_SEVERE("DATABASE resource not found...");
            return DB_STS_FAILED;
        }
        a_xml = resource.GetText();
    }
    OsXmlDocument document;
    if (document.Load(a_xml.data(), a_xml.size()) != OS_STS_SUCCESS || document.Root() == nullptr) {
        return DB_STS_FAILED;
    }
    const DbProfileStateScope state;
    for (const OsXmlAtom* record = document.Root()->FirstChild(); record != nullptr;
         record = record->NextSibling()) {
        if (!ReadSettingRecord(document, *record, a_profile)) {
            return DB_STS_FAILED;
        }
    }
    return DB_STS_SUCCESS;
}

// ---- Resetting

// Returns true for the settings in profiles, and for those of the session: the preview, units,
// windows and counters.
static bool IsProfileOrSessionSetting(const CDbDatum& a_setting)
{
    return DbIsInAnyGroup(a_setting, g_dbProfileGroups | DB_GROUP_SESSION);
}

// Returns true for settings that keep their values when another profile is selected.
static bool KeepsValueOnReset(const CDbDatum& a_setting)
{
    constexpr EDBID carried[] = {DB_ID_PRINTERINDEX,     DB_ID_STAMPCOUNT,
                                 DB_ID_INDICATORS,       DB_ID_INDICATORSMODE,
                                 DB_ID_INDICATORSWARMUP, DB_ID_STAMPGRAPHICFILENAME};
    return std::ranges::find(carried, a_setting.GetId()) != std::end(carried) &&
           COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_PROFILE_RESET_ALL, 0) == 0;
}

void DbResetToBuiltInValues(bool a_resetsAll)
{
    const OsGuard guard(g_dbLock);
    const DbProfileStateScope state;
    DbGetDatabase().GetDbSorter()->Clear(g_dbSorterAll);
    DbForEachSetting([=](CDbDatum& a_setting) {
        if (IsProfileOrSessionSetting(a_setting) &&
            (a_resetsAll || !KeepsValueOnReset(a_setting))) {
            a_setting.Reset();
        }
    });
}
