// CDrvSetter: changes settings, and copies them to cameras that must have the same values.

#include "drv/drv_cdrvsetter.h"

#include <algorithm>
#include <set>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/values/db_cdbtable.h"
#include "drv/drv_cdrvreports.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strnumber.h"
#include "os/config/os_coscfg.h"

// ---- Selection of cameras

static std::vector<EDBBIN> GetDriverSetBin(const DrvSetRecord& a_record)
{
    const bool isBoth = a_record.cameraType == "frontrear";
    const bool isAll = a_record.windowType == "all";
    std::vector<EDBBIN> bins;
    const auto add = [&](const char* a_window, EDBBIN a_front, EDBBIN a_rear) {
        if (!isAll && a_record.windowType != a_window) {
            return;
        }
        if (isBoth || a_record.cameraType == "front") {
            bins.push_back(a_front);
        }
        if (isBoth || a_record.cameraType == "rear") {
            bins.push_back(a_rear);
        }
    };
    add("color", DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR);
    add("bitonal", DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR);
    // If only one side of the sheet is scanned, "windowenabled" only changes the selected side.
    const bool isOfOneSide =
        a_record.id == "windowenabled" &&
        DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() > DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    if (!isBoth && !isOfOneSide &&
        DbGetSetting(DB_ID_SIDESDIFFERENT).GetNumber() != DB_ID_SIDESDIFFERENT_ENUM_TRUE) {
        for (const EDBBIN bin : std::vector(bins)) {
            bins.push_back(DbGetCameraOnOtherSide(bin)); // both sides have the same settings
        }
    }
    return bins;
}

CDrvSetter::CDrvSetter(CDatabase& a_database, const DrvSetRecord& a_record)
    : m_database(a_database), m_record(a_record), m_selectedBins(GetDriverSetBin(a_record))
{
}

DbSetting CDrvSetter::SelectFirstSideAndGetOther(CDatabase& a_database,
                                                 DbSetting* a_settingToChange)
{
    DbSetting otherSide = a_database.GetLinkedSide(*a_settingToChange);
    // Change the front side before the rear side, except when a camera is turned on or off.
    if (otherSide && DbIsRearBin((*a_settingToChange)->GetBin()) &&
        (*a_settingToChange)->GetId() != DB_ID_CAMERAENABLE) {
        std::swap(*a_settingToChange, otherSide);
    }
    return otherSide;
}

// Finds the setting that the <set> command changes. Searches the cameras in m_selectedBins first,
// then the current camera. *a_linkedSide receives the same setting of the other side if both sides
// must have the same value.
DbSetting CDrvSetter::FindSettingToChange(EDBID a_id, DbSetting* a_linkedSide)
{
    DbSetting setting;
    for (const EDBBIN bin : m_selectedBins) {
        setting = setting ? setting : DbGetSetting(a_id, bin);
    }
    m_isSettingOfSelectedBins = bool(setting);
    setting = m_isSettingOfSelectedBins ? setting : DbGetSetting(a_id);
    *a_linkedSide = SelectFirstSideAndGetOther(m_database, &setting);
    return setting;
}

// ---- Values

const char* CDrvSetter::SetCurrentLexicon()
{
    DbLookup2* const lookup = m_database.LookupDriverLexicon(m_record.id.c_str());
    DbSetting linkedSide;
    const DbSetting setting = lookup == nullptr || m_record.id == "outputimagecount"
                                  ? DbSetting()
                                  : FindSettingToChange(lookup->id, &linkedSide);
    if (!setting) {
        return FailWithMissingSetting();
    }
    const char* const status = SetValue(setting);
    if (std::string_view(status) != "success") {
        return status;
    }
    if (lookup->id == DB_ID_SIDESDIFFERENT &&
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_ENABLE_COPY_SIDES_DIFFERENT, 0) !=
            0) {
        m_database.CopySidesDifferent();
    } else if (m_isSettingOfSelectedBins) {
        for (const EDBBIN bin : m_selectedBins) {
            CopyDataContainer(DbGetSetting(setting->GetId(), bin), setting);
        }
    } else {
        CopyToLinkedCameras(m_database, setting, linkedSide);
    }
    return "success";
}

const char* CDrvSetter::FailWithMissingSetting() const
{
    OS_LOG_ERROR("<set> has nothing to change for <%s>...", m_record.id.c_str());
    return "fail";
}

const char* CDrvSetter::GetRefusalStatus(const DbSetting& a_setting)
{
    switch (a_setting.GetAccess()) {
    case DB_ACCESS_DISABLED:
        return "notavailable";
    case DB_ACCESS_HIDDEN:
    case DB_ACCESS_READONLY:
    case DB_ACCESS_READONLYHIDDEN:
        return "readonly";
    default:
        return nullptr;
    }
}

const char* CDrvSetter::SetValue(const DbSetting& a_setting)
{
    if (const char* const refusal = GetRefusalStatus(a_setting)) {
        return refusal;
    }
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    const bool isWithLimits = (m_record.type & DRV_SET_RANGE) != 0;
    if (container == DB_CONTAINERTYPE_ENUM && isWithLimits) {
        OS_LOG_ERROR("Wrong container...%d <%s>", m_record.type, m_record.id.c_str());
        return "fail";
    }
    EDBSTS status = DB_STS_BADVALUE;
    if (container == DB_CONTAINERTYPE_ENUM) {
        status = SetCurrentLexiconEnum(a_setting);
    } else if (container == DB_CONTAINERTYPE_STRING) {
        status = a_setting.Set(m_record.value);
    } else if (const std::optional<int> number = OsStrToNumber<int>(m_record.value)) {
        status =
            !isWithLimits
                ? a_setting.Set(*number)
                : a_setting.SetValueAndLimits(*number, {m_record.GetNumberOrZero("rangemin"),
                                                        m_record.GetNumberOrZero("rangemax"),
                                                        m_record.GetNumberOrZero("rangestep")});
    }
    return status == DB_STS_SUCCESS                                    ? "success"
           : status == DB_STS_BADVALUE || status == DB_STS_BADARGUMENT ? "badvalue"
           : status == DB_STS_NOTMODIFIABLE                            ? "notavailable"
                                                                       : "fail";
}

static EDBSTS SetIfOffered(const DbSetting& a_setting, int a_value)
{
    return a_setting.ListContains(a_value) ? a_setting.Set(a_value) : DB_STS_BADVALUE;
}

EDBSTS CDrvSetter::SetList(const DbSetting& a_setting, const std::vector<int>& a_list, int a_value)
{
    for (const int item : a_list) {
        if (!a_setting.ListContains(item, DbValueKind::DEFAULT)) {
            OS_LOG_ERROR("App asked to add unsupported enum...%d", item);
            return DB_STS_BADVALUE;
        }
    }
    std::vector<int> before;
    {
        const OsGuard guard(g_dbLock);
        const std::span<const int> list = a_setting.GetValueList();
        before.assign(list.begin(), list.end());
    }
    const bool isSame = a_setting.GetNumber() == a_value;
    EDBSTS status = a_setting.SetList(a_list);
    if (status == DB_STS_SUCCESS) {
        status = SetIfOffered(a_setting, a_value);
    }
    if (status != DB_STS_SUCCESS) {
        std::ignore = a_setting.SetList(before); // restores the previous list
    } else if (isSame && before != a_list && a_setting->GetId() == DB_ID_INDICATORSMODE) {
        // Update the setting INDICATORSWARMUP, which depends on a_list.
        g_dbSettingTable.FixCurrentAll(a_setting.GetSettingObject());
    }
    return status;
}

EDBSTS CDrvSetter::SetCurrentLexiconEnum(const DbSetting& a_setting)
{
    const DbValueNames* const word = a_setting.FindValueNames(m_record.value);
    if (word == nullptr) {
        return DB_STS_BADVALUE;
    }
    return (m_record.type & DRV_SET_ENUM) == 0 ? SetIfOffered(a_setting, word->value)
                                               : SetList(a_setting, m_record.values, word->value);
}

// ---- Cameras with the same values

// Copies a setting with the function a_copy. If the target doesn't support the value, the target
// doesn't change.
static void Copy(CDatabase& a_database,
                 EDBSTS (CDatabase::*a_copy)(const DbSetting&, const DbSetting&),
                 const DbSetting& a_target, const DbSetting& a_source)
{
    if (a_target && a_source) {
        std::ignore = (a_database.*a_copy)(a_target, a_source);
    }
}

void CDrvSetter::CopyDataContainer(const DbSetting& a_target, const DbSetting& a_source)
{
    if (!a_target || !a_source || a_target->GetBin() == a_source->GetBin()) {
        return;
    }
    const EDBBIN target = a_target->GetBin();
    const EDBBIN source = a_source->GetBin();
    if (source == DbGetCameraOnOtherSide(target)) {
        Copy(m_database, &CDatabase::CopySideToSide, a_target, a_source);
    } else if (source == DbGetCameraForOtherImageType(target)) {
        Copy(m_database, &CDatabase::CopyImageToImage, a_target, a_source);
    } else {
        Copy(m_database, &CDatabase::CopyImageToImage, a_target,
             DbGetSetting(a_source->GetId(), DbGetCameraOnOtherSide(source)));
    }
}

void CDrvSetter::CopyToLinkedCameras(CDatabase& a_database, const DbSetting& a_setting,
                                     const DbSetting& a_linkedSide)
{
    Copy(a_database, &CDatabase::CopySideToSide, a_linkedSide, a_setting);
    for (const DbSetting& side : {a_setting, a_linkedSide}) {
        if (side) {
            Copy(a_database, &CDatabase::CopyImageToImage, a_database.GetLinkedImage(side), side);
        }
    }
}

// ---- Regions

void CDrvSetter::SetRegionOfCamera(EDBBIN a_bin)
{
    const int x = m_record.GetNumberOrZero("imageoffsetx");
    const int y = m_record.GetNumberOrZero("imageoffsety");
    const int width = m_record.GetNumberOrZero("imagewidth");
    const int height = m_record.GetNumberOrZero("imageheight");
    const EDBID_WINDOW window = m_database.GetWindow();
    if (DrvGetImageOrBarcodeRegion(m_record.id).ids.back() == DB_ID_UNDEFINED) {
        m_database.SetBarcodeSearchRegion(window, a_bin, x, y, width, height);
    } else {
        m_database.SetFrameAngle(window, a_bin, x, y, width, height,
                                 m_record.GetNumberOrZero("imageskewangle"));
    }
}

// Sets the position, size and angle of the image area, and the limits of these settings. Stops at
// the first error.
EDBSTS CDrvSetter::SetRegionValuesAndLimits(EDBBIN a_bin)
{
    const std::array<EDBID, 5>& ids = DrvGetImageOrBarcodeRegion(m_record.id).ids;
    for (size_t index = 0; index < ids.size(); ++index) {
        const std::string name = g_drvRegionElements[index];
        const DbSetting setting = DbGetSetting(ids[index], a_bin);
        const EDBSTS status = setting.SetValueAndLimits(
            m_record.GetNumberOrZero(name), {m_record.GetNumberOrZero(name + ".rangemin"),
                                             m_record.GetNumberOrZero(name + ".rangemax"),
                                             m_record.GetNumberOrZero(name + ".rangestep")});
        if (status != DB_STS_SUCCESS) {
            OS_LOG_DEBUG("Failed to set range %d...", ids[index]);
            return DB_STS_BADVALUE;
        }
        Copy(m_database, &CDatabase::CopySideToSide, m_database.GetLinkedSide(setting), setting);
    }
    return DB_STS_SUCCESS;
}

const char* CDrvSetter::SetRegion()
{
    const DrvRegion& region = DrvGetImageOrBarcodeRegion(m_record.id);
    const bool isFrame = region.ids.back() != DB_ID_UNDEFINED;
    const bool hasRanges = isFrame && (m_record.type & DRV_SET_REGIONRANGES) != 0;
    DbSetting linkedSide;
    const DbSetting width = FindSettingToChange(region.ids[2], &linkedSide);
    if (!width) {
        return FailWithMissingSetting();
    }
    const EDBBIN bin = width->GetBin();
    const DbSetting height = DbGetSetting(region.ids[3], bin);
    const auto limits = [&](const std::string& a_given, const DbSetting& a_current) {
        return hasRanges ? DbLimits{m_record.GetNumberOrZero(a_given + ".rangemin"),
                                    m_record.GetNumberOrZero(a_given + ".rangemax")}
                         : a_current.GetLimits();
    };
    const DbLimits widths = limits("imagewidth", width);
    const DbLimits heights = limits("imageheight", height);
    if (isFrame && !m_database.IsValidFrame(m_record.GetNumberOrZero("imageoffsetx"),
                                            m_record.GetNumberOrZero("imageoffsety"),
                                            m_record.GetNumberOrZero("imagewidth"),
                                            m_record.GetNumberOrZero("imageheight"),
                                            m_record.GetNumberOrZero("imageskewangle"), widths.min,
                                            heights.min, widths.max, heights.max)) {
        OS_LOG_DEBUG("Invalid frame...");
        return "badvalue";
    }
    // The region of the barcode search can't begin at a negative position. It may extend beyond the
    // right and bottom edges of the sheet, because it is then reduced automatically.
    const bool isBefore = m_record.GetNumberOrZero("imageoffsetx") < 0 ||
                          m_record.GetNumberOrZero("imageoffsety") < 0;
    if ((!isFrame && isBefore) || (hasRanges && SetRegionValuesAndLimits(bin) != DB_STS_SUCCESS)) {
        return "badvalue";
    }

    // Set all values of the region together. If they were set like single settings, each would be
    // limited by the previous values of the others.
    for (const DbSetting& side : {width, linkedSide}) {
        if (side) {
            SetRegionOfCamera(side->GetBin());
            if (const DbSetting image = m_database.GetLinkedImage(side);
                image && !m_isSettingOfSelectedBins) {
                SetRegionOfCamera(image->GetBin());
            }
        }
    }
    for (const EDBBIN other : m_isSettingOfSelectedBins ? m_selectedBins : std::vector<EDBBIN>()) {
        if (!DbGetSetting(region.ids.front(), other)) {
            continue;
        }
        SetRegionOfCamera(other);
        for (const EDBID id : region.ids) {
            CopyDataContainer(DbGetSetting(id, other), DbGetSetting(id, bin));
        }
    }
    return "success";
}

// ---- Windows

const char* CDrvSetter::SetWindowEnabledList()
{
    const DbSetting windows = DbGetSetting(DB_ID_WINDOWBIN);
    const auto camera = [](int a_window) {
        return DbGetSetting(DB_ID_CAMERAENABLE, DbGetBin(a_window), DbGetWindow(a_window));
    };
    std::set<int> wanted;
    for (const std::string& tag : m_record.list) {
        const DbValueNames* const window = windows.FindValueNames(tag);
        if (window == nullptr || !camera(window->value)) {
            OS_LOG_SEVERE("unrecognized windowtag...%zu %s", wanted.size(), tag.c_str());
            return "fail";
        }
        wanted.insert(window->value);
    }
    if (m_database.SetEnabledCameras(wanted) != DB_STS_SUCCESS) {
        OS_LOG_ERROR("no camera of the list can be the current one...");
        return "fail";
    }
    const auto differ = [this](EDBBIN a_front, EDBBIN a_rear) {
        return m_database.GetCameraEnable(a_front) != m_database.GetCameraEnable(a_rear);
    };
    if (DbGetSetting(DB_ID_SIDESDIFFERENT).GetNumber() == DB_ID_SIDESDIFFERENT_ENUM_FALSE &&
        (differ(DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR) ||
         differ(DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR))) {
        // Different cameras are now turned on for the two sides. DB_ID_SIDESDIFFERENT must allow
        // this.
        DbGetSetting(DB_ID_SIDESDIFFERENT).SetIfSupported(DB_ID_SIDESDIFFERENT_ENUM_TRUE);
    }
    return "success";
}
