// CAMERAENABLE: the cameras that deliver images in each window. They depend on the sides that are
// scanned.

#include <algorithm>

#include "db/capability/db_rules.h"
#include "os/config/os_coscfg.h"

enum : int { OFF = DB_ID_CAMERAENABLE_ENUM_FALSE, ON = DB_ID_CAMERAENABLE_ENUM_TRUE };

static constexpr EDBBIN s_front[] = {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT};
static constexpr EDBBIN s_rear[] = {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR};

static bool IsOnAnywhere(EDBBIN a_bin) { return DbIsCameraOnAnywhere(a_bin); }
static void Turn(int a_window, int a_bin, int a_value)
{
    DbAt(DB_ID_CAMERAENABLE, a_bin, a_window)->Put(a_value);
}

// ---- Reactions to other settings

// Turns on the front cameras for the image types that are scanned on the rear, and turns off the
// other front cameras.
static void LeaveRear()
{
    for (const EDBBIN bin : s_front) {
        Turn(0, bin, DbIsCameraOnAnywhere(DbOtherSide(bin)) ? ON : OFF);
    }
}

// Turns on both cameras for each image type that is scanned on one side.
static void TakeBothSides()
{
    for (int window = 0; window < g_dbTable.windowCount; ++window) {
        for (const EDBBIN bin : s_front) {
            if (DbIsCameraOn(window, bin) || DbIsCameraOn(window, DbOtherSide(bin))) {
                Turn(window, bin, ON);
                Turn(window, DbOtherSide(bin), ON);
            }
        }
    }
}

// Turns off the cameras of the side opposite to a_side. If no camera of a_side was on, first turns
// on its cameras for the same image types, as far as the model has them.
static void TakeOneSide(const EDBBIN (&a_side)[2])
{
    const bool hasCamera = std::ranges::any_of(a_side, IsOnAnywhere);
    for (int window = 0; window < g_dbTable.windowCount; ++window) {
        for (const EDBBIN bin : a_side) {
            if (!g_dbTable.bins[bin]) {
                continue;
            }
            if (!hasCamera && DbIsCameraOn(window, DbOtherSide(bin))) {
                Turn(window, bin, ON);
            }
            Turn(window, DbOtherSide(bin), OFF);
        }
    }
}

// Copies settings from the rear to the front if only the rear camera for an image type is on. The
// front's settings are about to apply to both sides, so those of the rear would be lost.
static void TakeRearSettings()
{
    for (const EDBBIN front : s_front) {
        if (!IsOnAnywhere(front) && IsOnAnywhere(DbOtherSide(front))) {
            Db().CopyFromSrcBinToDstBin(DbOtherSide(front), front);
        }
    }
}

// Turns on the cameras for a folded sheet. Both sides become one image, which keeps the current
// image format.
static void TakeFolded()
{
    const int format = DbAt(DB_ID_IMAGEFORMAT).Number();
    const bool isBitonal = format == DB_ID_IMAGEFORMAT_ENUM_BW;
    for (const EDBBIN front : s_front) {
        for (const EDBBIN bin : {front, DbOtherSide(front)}) {
            const bool isOn = DbIsColorBin(bin) != isBitonal;
            DbAt(DB_ID_CAMERAENABLE, bin)->Put(isOn ? ON : OFF);
            if (isOn) {
                DbAt(DB_ID_IMAGEFORMAT, bin)->Put(format);
            }
        }
    }
    DbAt(DB_ID_WINDOWBIN)
        ->Put(isBitonal ? DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00
                        : DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
    DbAt(DB_ID_WINDOW)->Put(DB_ID_WINDOW_ENUM_BASE);
}

// Turns off the bitonal camera on a side, because the scanner selects one of the two images by the
// color of the page. If the color camera is only on in another window, its image may be a small
// part of the page. Then the bitonal camera remains on in the base window.
static void TakeColor(EDBBIN a_bin)
{
    const EDBBIN color = DbIsColorBin(a_bin) ? a_bin : DbSameSide(a_bin);
    const bool isWholePage = DbIsCameraOn(0, color);
    for (int window = 0; window < g_dbTable.windowCount; ++window) {
        if (isWholePage || DbIsCameraOn(window, color)) {
            Turn(window, DbSameSide(color), OFF);
        }
    }
}

static void Follow(const CDbDatum& a_changed, bool a_isFlatbed)
{
    const int value = a_changed.GetCurrentLongNoCallback();
    switch (a_changed.GetId()) {
    case DB_ID_PAPERSOURCE:
        if (value == DB_ID_PAPERSOURCE_ENUM_FLATBED) {
            if (std::ranges::none_of(s_front, IsOnAnywhere)) {
                LeaveRear();
            }
            for (const EDBBIN bin : s_rear) {
                Turn(0, bin, OFF);
            }
        }
        break;
    case DB_ID_INPUTDOCUMENT:
        if (value == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) {
            TakeBothSides();
        } else {
            TakeOneSide(value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR ? s_rear : s_front);
        }
        break;
    case DB_ID_SLEEVEDOCUMENT:
        if (a_isFlatbed) {
            break; // the flatbed only scans one side
        }
        if (value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED) {
            TakeRearSettings();
            TakeBothSides();
            TakeFolded();
        } else if (value == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED) {
            TakeBothSides();
        } else if (value != DB_ID_SLEEVEDOCUMENT_ENUM_NONE &&
                   DbAt(DB_ID_INPUTDOCUMENT).Number() != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) {
            TakeOneSide(value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR ? s_rear : s_front);
        }
        break;
    case DB_ID_AUTOCOLORCONTENT:
        if (value != DB_ID_AUTOCOLORCONTENT_ENUM_NONE) {
            TakeColor(a_changed.GetBin());
        }
        break;
    default:
        break;
    }
}

// ---- The setting

class CCAMERAENABLE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    // If the model has no camera for the other image type, this camera is on by default.
    void FixDefault() override
    {
        if (!g_dbTable.bins[DbSameSide(GetBin())]) {
            SetDefaultLong(ON);
            FixDefaultReset();
        }
        CDbRuled::FixDefault();
    }

    // All cameras must change together. So the first setting that reacts changes all of them.
    void React(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE)) {
            return;
        }
        CDbRuled::React(a_changed);
        if (this == g_dbTable.NextSupported(GetId(), DB_BIN_MACHINE)) {
            const bool wasOn = IsCurrent(DbIsCameraOn);
            Follow(a_changed, Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).Holds(*this));
            // If the current camera was turned off, select another one, so that users don't change
            // the settings of a camera that isn't used.
            if (wasOn && !IsCurrent(DbIsCameraUsed)) {
                LeaveCurrent();
            }
        }
    }

    // In the base window, at least one camera must be on for each side that is scanned. In the
    // other windows, the last camera can only be turned off if another window delivers images.
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const EDBSTS status = CDbRuled::Validate(a_window, a_value);
        if (status != DB_STS_SUCCESS || TestDbState(DB_STATE_PROFILE)) {
            return status;
        }
        if (a_window != 0) {
            return a_value == ON || DbHasImagesWithout(a_window, GetBin()) ? DB_STS_SUCCESS
                                                                           : DB_STS_BADARGUMENT;
        }
        const auto isOn = [&](EDBBIN a_bin) {
            return a_bin == GetBin() ? a_value == ON : DbIsCameraUsed(0, a_bin);
        };
        const bool hasFront = std::ranges::any_of(s_front, isOn);
        const bool hasRear = std::ranges::any_of(s_rear, isOn);
        const bool isOneEnough =
            DbAt(DB_ID_INPUTDOCUMENT).Number() != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED ||
            COsCfg::GetLong(OS_CFGTAG_FORCE_ALLOW_REAR_ONLY, 0) != 0;
        return (hasFront && hasRear) || (isOneEnough && (hasFront || hasRear)) ? DB_STS_SUCCESS
                                                                               : DB_STS_BADARGUMENT;
    }

    // One camera may be on while another one is off, so this never counts as a difference.
    bool Compare(int, int) const override { return false; }

private:
    static void LeaveCurrent()
    {
        const int next = DbFindCamera(DbBinOf(Db().GetWindowBin()));
        if (next >= 0) {
            DbAt(DB_ID_WINDOWBIN)->Put(next);
            DbAt(DB_ID_WINDOW)->Put(DbWindowOf(next)); // WINDOW doesn't react during a CDbPass
        }
    }
    static bool IsCurrent(bool (*a_is)(int a_window, int a_bin))
    {
        const int current = Db().GetWindowBin();
        return a_is(DbWindowOf(current), DbBinOf(current));
    }
};
static bool IsRearOnFlatbed(const CDbDatum& a_camera)
{
    return DbIsRearBin(a_camera.GetBin()) && Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).Holds(a_camera);
}
DB_CLASS(CAMERAENABLE, {.steps = {{If(IsRearOnFlatbed)}},
                        .triggers = {DB_ID_PAPERSOURCE, DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT,
                                     DB_ID_AUTOCOLORCONTENT}})
