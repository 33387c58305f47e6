// CAMERAENABLE: the cameras that deliver images in each window. They depend on the sides that are
// scanned.

#include <algorithm>

#include "db/capability/db_rules.h"
#include "os/config/os_coscfg.h"

enum : int { OFF = DB_ID_CAMERAENABLE_ENUM_FALSE, ON = DB_ID_CAMERAENABLE_ENUM_TRUE };

static constexpr EDBBIN s_front[] = {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT};
static constexpr EDBBIN s_rear[] = {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR};

static bool IsCameraOnInAnyWindow(EDBBIN a_bin) { return DbIsCameraOnInAnyWindow(a_bin); }
static void StoreCameraState(int a_window, int a_bin, int a_state)
{
    DbGetSetting(DB_ID_CAMERAENABLE, a_bin, a_window)->StoreValue(a_state);
}

// ---- Reactions to other settings

// Turns on the front cameras for the image types that are scanned on the rear, and turns off the
// other front cameras.
static void CopyRearCameraStatesToFront()
{
    for (const EDBBIN bin : s_front) {
        StoreCameraState(0, bin, DbIsCameraOnInAnyWindow(DbGetCameraOnOtherSide(bin)) ? ON : OFF);
    }
}

// If the front or the rear camera for an image type is on, turns on both of them.
static void TurnOnCamerasOfBothSides()
{
    for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
        for (const EDBBIN bin : s_front) {
            if (DbIsCameraOn(window, bin) || DbIsCameraOn(window, DbGetCameraOnOtherSide(bin))) {
                StoreCameraState(window, bin, ON);
                StoreCameraState(window, DbGetCameraOnOtherSide(bin), ON);
            }
        }
    }
}

// Lets only one side deliver images. a_sideCameras are the two cameras of this side. If both are
// off, they first get the states (on or off) of the cameras on the other side.
static void UseOnlyCamerasOfSide(const EDBBIN (&a_sideCameras)[2])
{
    const bool hasCamera = std::ranges::any_of(a_sideCameras, IsCameraOnInAnyWindow);
    for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
        for (const EDBBIN bin : a_sideCameras) {
            if (!g_dbSettingTable.availableCameras[bin]) {
                continue;
            }
            if (!hasCamera && DbIsCameraOn(window, DbGetCameraOnOtherSide(bin))) {
                StoreCameraState(window, bin, ON);
            }
            StoreCameraState(window, DbGetCameraOnOtherSide(bin), OFF);
        }
    }
}

// If only the rear camera for an image type is on, copies its settings to the front camera. Without
// this copy, the rear camera's settings would be lost when the front's settings are copied to the
// rear.
static void CopyRearSettingsToFront()
{
    for (const EDBBIN front : s_front) {
        if (!IsCameraOnInAnyWindow(front) && IsCameraOnInAnyWindow(DbGetCameraOnOtherSide(front))) {
            DbGetDatabase().CopyFromSrcBinToDstBin(DbGetCameraOnOtherSide(front), front);
        }
    }
}

// Turns on the cameras for a folded sheet, whose sides become one image. The current value of
// IMAGEFORMAT decides whether these are the two bitonal or the two color cameras. The others are
// turned off.
static void TurnOnFoldedSheetCameras()
{
    const int format = DbGetSetting(DB_ID_IMAGEFORMAT).GetNumber();
    const bool isBitonal = format == DB_ID_IMAGEFORMAT_ENUM_BW;
    for (const EDBBIN front : s_front) {
        for (const EDBBIN bin : {front, DbGetCameraOnOtherSide(front)}) {
            const bool isOn = DbIsColorBin(bin) != isBitonal;
            DbGetSetting(DB_ID_CAMERAENABLE, bin)->StoreValue(isOn ? ON : OFF);
            if (isOn) {
                DbGetSetting(DB_ID_IMAGEFORMAT, bin)->StoreValue(format);
            }
        }
    }
    DbGetSetting(DB_ID_WINDOWBIN)
        ->StoreValue(isBitonal ? DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00
                               : DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
    DbGetSetting(DB_ID_WINDOW)->StoreValue(DB_ID_WINDOW_ENUM_BASE);
}

// Turns off the bitonal camera on the side of a_bin in all windows in which the color camera is on.
// If the color camera is on in the base window, turns off the bitonal camera in all windows.
static void TurnOffBitonalCamera(EDBBIN a_bin)
{
    const EDBBIN color = DbIsColorBin(a_bin) ? a_bin : DbGetCameraForOtherImageType(a_bin);
    const bool isWholePage = DbIsCameraOn(0, color);
    for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
        if (isWholePage || DbIsCameraOn(window, color)) {
            StoreCameraState(window, DbGetCameraForOtherImageType(color), OFF);
        }
    }
}

static void AdaptCamerasToChange(const CDbDatum& a_changed, bool a_isFlatbed)
{
    const int value = a_changed.GetCurrentLongNoCallback();
    switch (a_changed.GetId()) {
    case DB_ID_PAPERSOURCE:
        if (value == DB_ID_PAPERSOURCE_ENUM_FLATBED) {
            if (std::ranges::none_of(s_front, IsCameraOnInAnyWindow)) {
                CopyRearCameraStatesToFront();
            }
            for (const EDBBIN bin : s_rear) {
                StoreCameraState(0, bin, OFF);
            }
        }
        break;
    case DB_ID_INPUTDOCUMENT:
        if (value == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) {
            TurnOnCamerasOfBothSides();
        } else {
            UseOnlyCamerasOfSide(value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR ? s_rear : s_front);
        }
        break;
    case DB_ID_SLEEVEDOCUMENT:
        if (a_isFlatbed) {
            break; // the flatbed only scans one side
        }
        if (value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED) {
            CopyRearSettingsToFront();
            TurnOnCamerasOfBothSides();
            TurnOnFoldedSheetCameras();
        } else if (value == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED) {
            TurnOnCamerasOfBothSides();
        } else if (value != DB_ID_SLEEVEDOCUMENT_ENUM_NONE &&
                   DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() !=
                       DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) {
            UseOnlyCamerasOfSide(value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR ? s_rear
                                                                                 : s_front);
        }
        break;
    case DB_ID_AUTOCOLORCONTENT:
        if (value != DB_ID_AUTOCOLORCONTENT_ENUM_NONE) {
            TurnOffBitonalCamera(a_changed.GetBin());
        }
        break;
    default:
        break;
    }
}

// ---- The setting

class CCAMERAENABLE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    // If the model has no camera for the other image type, this camera is on by default.
    void FixDefault() override
    {
        if (!g_dbSettingTable.availableCameras[DbGetCameraForOtherImageType(GetBin())]) {
            SetDefaultLong(ON);
            FixDefaultReset();
        }
        CDbRuleBased::FixDefault();
    }

    // This function is called for each camera, but all cameras must change together. So the call
    // for the first camera changes all of them.
    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE)) {
            return;
        }
        CDbRuleBased::ReactToChange(a_changed);
        if (this == g_dbSettingTable.FindFirstSupportedFrom(GetId(), DB_BIN_MACHINE)) {
            const bool wasOn = IsTrueForCurrentCamera(DbIsCameraOn);
            AdaptCamerasToChange(a_changed, Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).IsTrueFor(*this));
            // If the current camera was turned off, select another one, so that users don't change
            // the settings of a camera that isn't used.
            if (wasOn && !IsTrueForCurrentCamera(DbIsCameraOnAndInPaperSource)) {
                SelectOtherCamera();
            }
        }
    }

    // Returns an error if no camera would be on in the base window after this change.
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const EDBSTS status = CDbRuleBased::Validate(a_window, a_value);
        if (status != DB_STS_SUCCESS || TestDbState(DB_STATE_PROFILE)) {
            return status;
        }
        if (a_window != 0) {
            return a_value == ON || DbIsAnyOtherCameraOn(a_window, GetBin()) ? DB_STS_SUCCESS
                                                                             : DB_STS_BADARGUMENT;
        }
        const auto isOn = [&](EDBBIN a_bin) {
            return a_bin == GetBin() ? a_value == ON : DbIsCameraOnAndInPaperSource(0, a_bin);
        };
        const bool hasFront = std::ranges::any_of(s_front, isOn);
        const bool hasRear = std::ranges::any_of(s_rear, isOn);
        const bool isOneEnough =
            DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED ||
            COsCfg::GetLong(OS_CFGTAG_FORCE_ALLOW_REAR_ONLY, 0) != 0;
        return (hasFront && hasRear) || (isOneEnough && (hasFront || hasRear)) ? DB_STS_SUCCESS
                                                                               : DB_STS_BADARGUMENT;
    }

    // Called when the settings of two cameras are compared. Whether a camera is on never counts as
    // a difference.
    bool Compare(int, int) const override { return false; }

private:
    static void SelectOtherCamera()
    {
        const int next = DbFindCameraThatIsOn(DbGetBin(DbGetDatabase().GetWindowBin()));
        if (next >= 0) {
            DbGetSetting(DB_ID_WINDOWBIN)->StoreValue(next);
            DbGetSetting(DB_ID_WINDOW)
                ->StoreValue(DbGetWindow(next)); // WINDOW doesn't react during a CDbReactionPass
        }
    }
    static bool IsTrueForCurrentCamera(bool (*a_condition)(int a_window, int a_bin))
    {
        const int current = DbGetDatabase().GetWindowBin();
        return a_condition(DbGetWindow(current), DbGetBin(current));
    }
};
static bool IsRearCameraOnFlatbed(const CDbDatum& a_camera)
{
    return DbIsRearBin(a_camera.GetBin()) && Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).IsTrueFor(a_camera);
}
DB_CLASS(CAMERAENABLE, {.accessRules = {{If(IsRearCameraOnFlatbed)}},
                        .triggers = {DB_ID_PAPERSOURCE, DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT,
                                     DB_ID_AUTOCOLORCONTENT}})
