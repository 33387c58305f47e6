// CDatabase: copies settings between the sides, and between the image types.

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"

// ---- Copy one setting

static bool IsCameraPair(const CDbDatum& a_target, const CDbDatum& a_source,
                         EDBBIN (*a_getPartner)(EDBBIN), unsigned a_logFlag)
{
    static constexpr const char* names[] = {"DB_BIN_BITONAL_FRONT", "DB_BIN_BITONAL_REAR",
                                            "DB_BIN_COLOR_FRONT", "DB_BIN_COLOR_REAR"};
    if (a_target.GetId() != a_source.GetId()) {
        OS_LOG(a_logFlag, "DB_ID's don't match...%d %d", a_target.GetId(), a_source.GetId());
        return false;
    }
    if (a_target.GetBin() == DB_BIN_MACHINE) {
        return true;
    }
    if (!DbIsCameraBin(a_target.GetBin())) {
        OS_LOG(a_logFlag, "Unrecognized edbbin...");
        return false;
    }
    const EDBBIN partner = a_getPartner(a_target.GetBin());
    if (a_source.GetBin() != partner) {
        OS_LOG(a_logFlag, "a_hdbdatumSrc isn't %s...", names[partner - DB_BIN_BITONAL_FRONT]);
        return false;
    }
    return true;
}

// Returns true if the setting can be copied to another camera.
static bool CanBeCopied(const CDbDatum& a_setting)
{
    const EDBACCESS access = a_setting.GetAccess();
    return access != DB_ACCESS_UNDEFINED && access != DB_ACCESS_HIDDEN &&
           access != DB_ACCESS_READONLY;
}

static bool IsSettable(const CDbDatum& a_setting)
{
    return CanBeCopied(a_setting) && a_setting.GetAccess() != DB_ACCESS_DISABLED &&
           a_setting.GetAccess() != DB_ACCESS_READONLYHIDDEN;
}

static bool IsDropoutColorSetting(const CDbDatum& a_setting)
{
    return a_setting.GetId() == DB_ID_ECDO || a_setting.GetId() == DB_ID_ECDOCUSTOM;
}

static EDBSTS SetCopiedValue(CDbDatum& a_target, const CDbDatum& a_source, int a_value)
{
    const EDBSTS status = DbSetting(&a_target).Set(a_value);
    if (status != DB_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to copy %s value %d from bin %d to bin %d ...", a_source.GetName(),
                     a_value, a_source.GetBin(), a_target.GetBin());
    }
    return status;
}

// Copies the selected dropout color. A value can stand for several colors, which not all cameras
// can drop at once. If the target camera can't, it drops no color.
static void CopyDropoutColor(CDatabase& a_database, CDbDatum& a_target, CDbDatum& a_source)
{
    const int value = a_source.GetCurrentLong();
    if (a_target.GetCurrentLong() == value) {
        return;
    }
    const bool isTooMuch =
        a_database.IsEcdoMultipleColor(value) && !DbSetting(&a_target).ListContains(value);
    a_target.StoreValue(isTooMuch ? int(DB_ID_ECDO_ENUM_NONE) : value);
    g_dbSettingTable.FixCurrentAll(&a_target);
}

// Copies a number and its limits. In windows 1 to 10, only copies the number, because the limits
// belong to the base window.
static EDBSTS CopyNumberAndLimits(CDbDatum& a_target, CDbDatum& a_source)
{
    const int value = a_source.GetCurrentLong();
    const DbLimits& limits =
        static_cast<const CDbRange&>(a_source.GetBaseWindowObject()).GetLimits();
    if (&a_target.GetBaseWindowObject() != &a_target) {
        return DbSetting(&a_target).Set(value);
    }
    auto& target = static_cast<CDbRange&>(a_target);
    // SetCurrent marks the setting as changed, but doesn't let other settings react.
    return target.GetCurrentLong() == value && target.GetLimits() == limits
               ? target.SetCurrent(value, limits.min, limits.max, limits.step)
               : DbSetting(&a_target).SetValueAndLimits(value, limits);
}

static EDBSTS CopyString(CDbDatum& a_target, CDbDatum& a_source)
{
    const std::string text = DbSetting(&a_source).GetString();
    return text == DbSetting(&a_target).GetString() ? DB_STS_SUCCESS
                                                    : DbSetting(&a_target).Set(text);
}

// Copies a value and the list from which it is selected.
static EDBSTS CopyValueAndList(CDbDatum& a_target, CDbDatum& a_source)
{
    auto& target = static_cast<CDbEnum&>(a_target.GetBaseWindowObject());
    const auto& source = static_cast<const CDbEnum&>(a_source.GetBaseWindowObject());
    target.DeleteAllCurrentItems();
    for (const int item : source.CurrentList()) {
        target.AddCurrentItem(item);
    }
    const int value = a_source.GetCurrentLong();
    return a_target.GetCurrentLong() == value && !source.IsSelectionList()
               ? DB_STS_SUCCESS
               : DbSetting(&a_target).Set(value);
}

EDBSTS CDatabase::CopySideToSide(const DbSetting& a_target, const DbSetting& a_source)
{
    if (!a_target || !a_source) {
        OS_LOG_ERROR("a_hdbdatum%s is NULL...", !a_target ? "Dst" : "Src");
        return DB_STS_BADARGUMENT;
    }
    const OsGuard guard(g_dbLock);
    if (!IsCameraPair(*a_target, *a_source, DbGetCameraOnOtherSide, OS_LOGFLAG_ERROR)) {
        return DB_STS_BADARGUMENT;
    }
    if (a_target->GetBin() == DB_BIN_MACHINE || !CanBeCopied(*a_source) ||
        !a_target->IsSupported()) {
        return DB_STS_SUCCESS;
    }
    if (IsDropoutColorSetting(*a_target)) {
        CopyDropoutColor(*this, *a_target, *a_source);
        return DB_STS_SUCCESS;
    }
    switch (a_target->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        return CopyValueAndList(*a_target, *a_source);
    case DB_CONTAINERTYPE_RANGE:
        return CopyNumberAndLimits(*a_target, *a_source);
    default:
        return CopyString(*a_target, *a_source);
    }
}

// Returns the compression that this camera uses if another camera uses a_otherCompression. JPEG and
// group 4 correspond to each other: color images use JPEG, and bitonal images use group 4.
static int GetCompressionForCamera(int a_otherCompression, EDBBIN a_bin)
{
    const bool isPaired = a_otherCompression == DB_ID_COMPRESSION_ENUM_GROUP4 ||
                          a_otherCompression == DB_ID_COMPRESSION_ENUM_JPEG;
    return !isPaired             ? a_otherCompression
           : DbIsColorBin(a_bin) ? DB_ID_COMPRESSION_ENUM_JPEG
                                 : DB_ID_COMPRESSION_ENUM_GROUP4;
}

EDBSTS CDatabase::CopyImageToImage(const DbSetting& a_target, const DbSetting& a_source)
{
    if (!a_source) {
        OS_LOG_SEVERE("a_hdbdatumSrc is NULL...");
        return DB_STS_BADARGUMENT;
    }
    if (a_source->GetBin() == DB_BIN_MACHINE || !a_target) {
        return DB_STS_SUCCESS;
    }
    const OsGuard guard(g_dbLock);
    if (!IsCameraPair(*a_target, *a_source, DbGetCameraForOtherImageType, OS_LOGFLAG_SEVERE)) {
        return DB_STS_BADARGUMENT;
    }
    if (a_target->GetBin() == DB_BIN_MACHINE || !IsSettable(*a_source) ||
        !a_target->IsSupported()) {
        return DB_STS_SUCCESS;
    }
    if (IsDropoutColorSetting(*a_target)) {
        CopyDropoutColor(*this, *a_target, *a_source);
        return DB_STS_SUCCESS;
    }
    if (a_target->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        return CopyNumberAndLimits(*a_target, *a_source);
    }
    if (a_target->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        return CopyString(*a_target, *a_source);
    }
    const int before = a_target->GetCurrentLong();
    int value = a_source->GetCurrentLong();
    if (a_target->GetId() == DB_ID_COMPRESSION) {
        value = GetCompressionForCamera(value, a_target->GetBin());
    } else if (!a_target->GetBaseWindowObject().Compare(before, value)) {
        return DB_STS_SUCCESS;
    }
    return value == before ? DB_STS_SUCCESS : SetCopiedValue(*a_target, *a_source, value);
}

// ---- Copy all settings of a camera

// Returns true if a_target supports a_value, even if the setting is disabled now. a_value comes
// from the camera for the other image type on the same side.
static bool SupportsValue(const CDbDatum& a_target, int a_value)
{
    if (a_target.GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        const DbLimits& limits =
            static_cast<const CDbRange&>(a_target.GetBaseWindowObject()).GetLimits();
        return a_value >= limits.min && a_value <= limits.max;
    }
    // Dropout colors and compressions can always be copied, because their rules replace unsupported
    // values.
    return IsDropoutColorSetting(a_target) || a_target.GetId() == DB_ID_COMPRESSION ||
           static_cast<const CDbEnum&>(a_target.GetBaseWindowObject()).HasCurrentItem(a_value);
}

// Copies a value to another camera, and returns true if the target has changed. If the cameras are
// on different sides, usually also copies the setting's list of values or its limits.
static bool CopyValueIfDifferent(CDbDatum& a_target, CDbDatum& a_source)
{
    if (a_target.GetDataType() == DB_DATATYPE_STRING) {
        const std::string text = DbSetting(&a_source).GetString();
        const bool isNew = text != DbSetting(&a_target).GetString();
        if (isNew) {
            static_cast<CDbString&>(a_target).Copy(text.c_str());
        }
        return isNew;
    }
    const int value = a_source.GetCurrentLongNoCallback();
    const int before = a_target.GetCurrentLongNoCallback();
    bool isNewList = false;
    if (a_target.GetId() == DB_ID_CAMERAENABLE) {
        if (a_target.Validate(DB_ID_WINDOW_ENUM_BASE, value) != DB_STS_SUCCESS) {
            return false; // the last camera can't be turned off
        }
    } else if (DbIsRearBin(a_source.GetBin()) == DbIsRearBin(a_target.GetBin())) {
        if (DbSetting(&a_source).IsSelectionList() || !SupportsValue(a_target, value)) {
            return false;
        }
    } else if (a_target.GetContainerType() == DB_CONTAINERTYPE_ENUM) {
        auto& target = static_cast<CDbEnum&>(a_target.GetBaseWindowObject());
        const std::vector<int>& list =
            static_cast<const CDbEnum&>(a_source.GetBaseWindowObject()).CurrentList();
        if (target.CurrentList() != list) {
            isNewList = true;
            target.SetCurrentList(list);
        }
    } else {
        auto& target = static_cast<CDbRange&>(a_target.GetBaseWindowObject());
        const DbLimits& limits =
            static_cast<const CDbRange&>(a_source.GetBaseWindowObject()).GetLimits();
        isNewList = target.GetLimits() != limits &&
                    target.SetCurrent(value, limits.min, limits.max, limits.step, &a_target) ==
                        DB_STS_SUCCESS;
    }
    if (a_target.GetCurrentLongNoCallback() != value) {
        a_target.Copy(value);
    }
    return isNewList || a_target.GetCurrentLongNoCallback() != before;
}

namespace {

struct CameraPair {
    EDBBIN source;
    EDBBIN target;
};

} // namespace

// Copies the settings from the source to the target of each pair, and returns the settings that
// have changed. If a_keepsCameras is true, doesn't turn cameras on or off.
static std::vector<CDbDatum*> CopyAndGetChangedSettings(std::initializer_list<CameraPair> a_pairs,
                                                        bool a_keepsCameras)
{
    std::vector<CDbDatum*> changed;
    for (const auto& [from, to] : a_pairs) {
        const bool isOneSide = DbGetCameraForOtherImageType(from) == to;
        for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
            // Null for a machine setting.
            const CDbDatum* const first = g_dbSettingTable.Get(0, id, to);
            const bool isSwitch = id == DB_ID_CAMERAENABLE;
            if (first == nullptr || !first->IsSupported() || id == DB_ID_PIXELFLAVOR ||
                (isSwitch && (isOneSide || a_keepsCameras))) {
                continue;
            }
            const int windows = isSwitch || !g_dbSettingTable.HasValuesPerWindow(id)
                                    ? 1
                                    : g_dbSettingTable.windowCount;
            for (int window = 0; window < windows; ++window) {
                CDbDatum& source = *g_dbSettingTable.Get(window, id, from);
                CDbDatum& target = *g_dbSettingTable.Get(window, id, to);
                // In windows 1 to 10, a camera that is on keeps its own values if the camera `from`
                // is off.
                const bool keepsOwnValue =
                    window != 0 && DbIsCameraOn(window, to) && !DbIsCameraOn(window, from);
                if (!keepsOwnValue && source.IsSupported() &&
                    CopyValueIfDifferent(target, source)) {
                    changed.push_back(&target);
                }
            }
        }
    }
    return changed;
}

// Lets other settings react to the copied ones. A value can disable or limit other settings, so all
// values must have been copied before any setting reacts.
static void ReactToCopies(std::vector<CDbDatum*> a_changedSettings,
                          std::initializer_list<CameraPair> a_pairs, bool a_keepsCameras)
{
    if (a_changedSettings.empty()) {
        return;
    }
    // While settings are already reacting to another change, FixCurrentAll does nothing.
    if (CDbDatum::GetModified() == nullptr) {
        for (CDbDatum* const target : a_changedSettings) {
            g_dbSettingTable.FixCurrentAll(target);
        }
        // After FixCurrentAll, the settings of the cameras may differ again, so copy them once
        // more.
        const std::vector<CDbDatum*> again = CopyAndGetChangedSettings(a_pairs, a_keepsCameras);
        a_changedSettings.insert(a_changedSettings.end(), again.begin(), again.end());
    }
    CDbReactionPass pass(*a_changedSettings.front(), true);
    for (const CDbDatum* const target : a_changedSettings) {
        pass.AddDependentsToPending(*target);
    }
    pass.UpdateAccessOfPending();
}

static void CopyCameraSettings(std::initializer_list<CameraPair> a_pairs,
                               bool a_keepsCameras = false)
{
    ReactToCopies(CopyAndGetChangedSettings(a_pairs, a_keepsCameras), a_pairs, a_keepsCameras);
    // Also copy the access of BLANKPAGECONTENT, which doesn't only depend on the copied values.
    for (const auto& [from, to] : a_pairs) {
        const DbSetting source = DbGetSetting(DB_ID_BLANKPAGECONTENT, from, 0);
        const DbSetting target = DbGetSetting(DB_ID_BLANKPAGECONTENT, to, 0);
        if (source && target && DbGetCameraForOtherImageType(from) != to) {
            target->SetAccess(source->GetAccess());
        }
    }
}

void CDatabase::CopyFromSrcBinToDstBin(EDBBIN a_source, EDBBIN a_target)
{
    if (a_source == a_target || !DbIsCameraBin(a_source) || !DbIsCameraBin(a_target)) {
        return;
    }
    const OsGuard guard(g_dbLock);
    if (DbGetCameraForOtherImageType(a_source) == a_target || Config().Exists("duplex")) {
        CopyCameraSettings({{a_source, a_target}});
    }
}

void CDatabase::CopySidesDifferent(bool a_keepsCameras)
{
    const OsGuard guard(g_dbLock);
    if (DbGetSetting(DB_ID_SIDESDIFFERENT).GetNumber() != DB_ID_SIDESDIFFERENT_ENUM_FALSE) {
        return;
    }
    const int input = DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber();
    if (input != 0 && Config().Exists("duplex")) {
        const bool isRear = input == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
        const EDBBIN bitonal = isRear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT;
        const EDBBIN color = DbGetCameraForOtherImageType(bitonal);
        CopyCameraSettings(
            {{bitonal, DbGetCameraOnOtherSide(bitonal)}, {color, DbGetCameraOnOtherSide(color)}},
            a_keepsCameras);
    }
    g_dbSettingTable.notify.ResetAll(DB_NOTIFY_SIDES);
}

void CDatabase::CopyImagesDifferent(bool a_isForced)
{
    const OsGuard guard(g_dbLock);
    if (!a_isForced) {
        if (!m_mustCopyImageSettings ||
            DbGetSetting(DB_ID_IMAGESDIFFERENT).GetNumber() == DB_ID_IMAGESDIFFERENT_ENUM_TRUE) {
            return;
        }
        m_mustCopyImageSettings = false;
    }
    const bool isRear =
        DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
    const EDBBIN bitonal = isRear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT;
    const EDBBIN source =
        DbIsCameraOn(0, bitonal) ? bitonal : DbGetCameraForOtherImageType(bitonal);
    const EDBBIN target = DbGetCameraForOtherImageType(source);
    if (!DbIsCameraOn(0, source) ||
        DbGetSetting(DB_ID_CAMERAENABLE, target, 0).GetNumber() != DB_ID_CAMERAENABLE_ENUM_FALSE) {
        return;
    }
    CopyFromSrcBinToDstBin(source, target);
    if (DbGetSetting(DB_ID_SIDESDIFFERENT).GetNumber() == DB_ID_SIDESDIFFERENT_ENUM_FALSE) {
        CopyFromSrcBinToDstBin(target, DbGetCameraOnOtherSide(target));
    }
    g_dbSettingTable.notify.ResetAll(DB_NOTIFY_IMAGES);
}
