// Writes the settings of a scan in the format of the history.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/data/dev_cdevdatahistory.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/os_bytes.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_xmlelement.h"

// Settings that aren't recorded in the history, because they don't belong to a scan, or change by
// themselves.
static constexpr EDBID s_unrecorded[] = {
    DB_ID_ACDLEARNMODE,
    DB_ID_CALIBRATEKEEPIMAGE,
    DB_ID_CALIBRATIONDIRECTORY,
    DB_ID_DEVICEDLL,
    DB_ID_DEVICEONLINE,
    DB_ID_DIAGCLEANMODE,
    DB_ID_DIAGFEEDERCLUTCH,
    DB_ID_DIAGFRONTLAMPS,
    DB_ID_DIAGIMAGETEST,
    DB_ID_DIAGLOCKCAMERA,
    DB_ID_DIAGREAREXIT,
    DB_ID_DIAGREARLAMPS,
    DB_ID_DIAGTRAY,
    DB_ID_FIRMWARE,
    DB_ID_MIREL,
    DB_ID_LOG,
    DB_ID_LOWPOWERMODEUNIQUE,
    DB_ID_METERFIRSTSCAN,
    DB_ID_METERLAMP,
    DB_ID_METERLAMPFRONT,
    DB_ID_METERLAMPREAR,
    DB_ID_METERPAGECOUNT,
    DB_ID_METERPAGECOUNTPLATEN,
    DB_ID_METERPOWER,
    DB_ID_METERREAREXIT,
    DB_ID_METERTRANSPORT,
    DB_ID_METERTRAY,
    DB_ID_MINIMUMHEIGHT,
    DB_ID_MINIMUMWIDTH,
    DB_ID_MULTIFEEDSOUND,
    DB_ID_SERIALNUMBER,
    DB_ID_TIMEDATE,
    DB_ID_TIMEDATEUTC,
    DB_ID_XNATIVERESOLUTION,
};

// Settings whose texts are printed on sheets. These texts may be confidential, so the history only
// contains their length.
static constexpr EDBID s_confidential[] = {
    DB_ID_PRINTERWRITESEQUENCEMESSAGE1, DB_ID_PRINTERWRITESEQUENCEMESSAGE2,
    DB_ID_PRINTERWRITESEQUENCEMESSAGE3, DB_ID_PRINTERWRITESEQUENCEMESSAGE4,
    DB_ID_PRINTERWRITESEQUENCEMESSAGE5, DB_ID_PRINTERWRITESEQUENCEMESSAGE6,
};

static DbSetting FindSetting(int a_id, int a_bin)
{
    return &CDbDatum::DbDatumFindQuick(0, a_id, a_bin);
}

static uint8_t GetSettingAttributes(int a_id)
{
    if (std::ranges::find(s_unrecorded, a_id) != std::end(s_unrecorded)) {
        return 0;
    }
    uint8_t attributes = 0;
    DbLimits limits;
    const auto add = [&](int a_bin, uint8_t a_flag) {
        const DbSetting setting = FindSetting(a_id, a_bin);
        if (setting) {
            attributes |= a_flag | static_cast<uint8_t>(setting->GetContainerType());
            limits.min = std::min(limits.min, setting.GetLimits(DbValueKind::DEFAULT).min);
            limits.max = std::max(limits.max, setting.GetLimits(DbValueKind::DEFAULT).max);
        }
        return static_cast<bool>(setting);
    };
    if (!add(DB_BIN_MACHINE, 0)) {
        for (const int bin : g_devHistoryBins) {
            add(bin, DevGetHistoryBitOfCamera(bin));
        }
    }
    const bool isByte = attributes != 0 && limits.min >= 0 && limits.max <= UINT8_MAX &&
                        (attributes & g_devAttributeContainer) == DB_CONTAINERTYPE_RANGE;
    return attributes | (isByte ? g_devAttributeByte : 0);
}

static void AppendValue(std::string* a_block, const DbSetting& a_setting, uint8_t a_attributes)
{
    const int value = a_setting.GetNumber(DbValueKind::STORED);
    switch (a_attributes & g_devAttributeContainer) {
    case DB_CONTAINERTYPE_STRING: {
        const std::string text = a_setting.GetString(DbValueKind::STORED);
        const bool isPrivate =
            std::ranges::find(s_confidential, a_setting->GetId()) != std::end(s_confidential);
        *a_block += isPrivate ? std::string(text.size(), 'X') : text;
        *a_block += '\0';
        break;
    }
    case DB_CONTAINERTYPE_RANGE:
        if ((a_attributes & g_devAttributeByte) == 0) {
            OsAppendLittleEndian<uint32_t>(a_block, static_cast<uint32_t>(value));
            break;
        }
        [[fallthrough]];
    default:
        *a_block += static_cast<char>(value);
    }
}

// Returns the value (1 to 127) that all four cameras have. Returns 0 if the cameras' values must be
// written separately.
static uint8_t FindCommonValue(const std::array<DbSetting, 4>& a_cameraSettings,
                               uint8_t a_attributes)
{
    const int value = a_cameraSettings.front().GetNumber(DbValueKind::STORED);
    const bool isCommon = (a_attributes & g_devAttributeCameras) == g_devAttributeCameras &&
                          (a_attributes & g_devAttributeContainer) == DB_CONTAINERTYPE_ENUM &&
                          value > 0 && value < g_devSettingsAllBins &&
                          std::ranges::all_of(a_cameraSettings, [value](const DbSetting& a_camera) {
                              return a_camera.GetAccess() == DB_ACCESS_READWRITE &&
                                     a_camera.GetNumber(DbValueKind::STORED) == value;
                          });
    return isCommon ? static_cast<uint8_t>(value) : 0;
}

static void AppendSettingId(std::string* a_block, int a_id)
{
    if (a_id >= g_devSettingsLongId) {
        *a_block += static_cast<char>(g_devSettingsLongId);
        a_id -= g_devSettingsLongId;
    }
    *a_block += static_cast<char>(a_id);
}

static void AppendSetting(std::string* a_block, int a_id, uint8_t a_attributes,
                          bool a_areSidesEqual)
{
    const auto isSettable = [](const DbSetting& a_setting) {
        return a_setting.GetAccess() == DB_ACCESS_READWRITE;
    };
    if ((a_attributes & g_devAttributeCameras) == 0) {
        const DbSetting machine = FindSetting(a_id, DB_BIN_MACHINE);
        if (isSettable(machine)) {
            AppendSettingId(a_block, a_id);
            AppendValue(a_block, machine, a_attributes);
        }
        return;
    }
    std::array<DbSetting, 4> cameras;
    std::ranges::transform(g_devHistoryBins, cameras.begin(),
                           [a_id](int a_bin) { return FindSetting(a_id, a_bin); });
    if (std::ranges::none_of(cameras, isSettable)) {
        return;
    }
    AppendSettingId(a_block, a_id);
    if (const uint8_t value = FindCommonValue(cameras, a_attributes)) {
        *a_block += static_cast<char>(value | g_devSettingsAllBins);
        return;
    }
    for (const DbSetting& camera : cameras) {
        if (camera && !(a_areSidesEqual && DbIsRearBin(camera->GetBin()))) {
            AppendValue(a_block, camera, a_attributes);
        }
    }
}

// Returns the length of the packed sorting rules, followed by the rules themselves. Returns an
// empty string if there are no rules.
static std::string PackSortingRules(const CDbSorter* a_sorter)
{
    const std::string rules = a_sorter == nullptr ? "" : a_sorter->GetAll(false);
    unsigned char* packed = nullptr;
    unsigned length = 0;
    std::string result;
    if (!rules.empty() &&
        COsXml::Pack(&packed, &length, ("<sortmgr>" + rules + "</sortmgr>").c_str(),
                     CDbSorter::GetStringList()) &&
        length > 0 && length <= UINT16_MAX) {
        OsAppendLittleEndian<uint16_t>(&result, static_cast<uint16_t>(length));
        result.append(reinterpret_cast<const char*>(packed), length);
    }
    OsMemFree(packed);
    return result;
}

// Returns true if all settings of the rear are equal to those of the front. Returns false if only
// one side is scanned, because the cameras of the other side are off then.
static bool AreSidesEqual()
{
    const auto get = [](int a_id, int a_bin) {
        return FindSetting(a_id, a_bin).GetNumber(DbValueKind::STORED);
    };
    return get(DB_ID_SIDESDIFFERENT, DB_BIN_MACHINE) == DB_ID_SIDESDIFFERENT_ENUM_FALSE &&
           get(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_FRONT) ==
               get(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_REAR) &&
           get(DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT) ==
               get(DB_ID_CAMERAENABLE, DB_BIN_COLOR_REAR);
}

DevScanSettings::DevScanSettings(CDatabase& a_database)
{
    const OsGuard guard(g_dbLock); // no setting may change while the others are read
    const std::string rules = PackSortingRules(a_database.GetDbSorter());
    const bool areSidesEqual = AreSidesEqual();
    block += static_cast<char>((areSidesEqual ? g_devSettingsSidesEqual : 0) |
                               (rules.empty() ? 0 : g_devSettingsRules));
    block += rules;
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        attributes[id] = GetSettingAttributes(id);
        if (attributes[id] != 0) {
            AppendSetting(&block, id, attributes[id], areSidesEqual);
        }
    }
}
