// CAMERAENABLE: which cameras bring images, in each window. They follow the sides that are scanned.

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

// ---- What the cameras do when something changes

static void LeaveRear()
{
    for (const EDBBIN bin : s_front) {
        Turn(0, bin, DbIsCameraOnAnywhere(DbOtherSide(bin)) ? ON : OFF);
    }
}

// Each camera has its partner on the other side.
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

// A side that had no cameras gets those of the other one, if the model has it.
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

// The front's settings are about to count for both sides: those of an image that only the rear
// brings would be lost.
static void TakeRearSettings()
{
    for (const EDBBIN front : s_front) {
        if (!IsOnAnywhere(front) && IsOnAnywhere(DbOtherSide(front))) {
            Db().CopyFromSrcBinToDstBin(DbOtherSide(front), front);
        }
    }
}

// A folded sheet comes as one image of both sides, in the format of the present one.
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

// Color detection chooses between the images of a side: only one of them is asked for. But a small
// color image in another window doesn't stand for the whole page.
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
            break; // which has no other side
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

// ----

class CCAMERAENABLE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    // A model that has no other image of the side takes this one.
    void FixDefault() override
    {
        if (!g_dbTable.bins[DbSameSide(GetBin())]) {
            SetDefaultLong(ON);
            FixDefaultReset();
        }
        CDbRuled::FixDefault();
    }

    // All cameras follow at once: whichever comes first does it for the others.
    void React(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE)) {
            return;
        }
        CDbRuled::React(a_changed);
        if (this == g_dbTable.NextSupported(GetId(), DB_BIN_MACHINE)) {
            const bool wasOn = IsCurrent(DbIsCameraOn);
            Follow(a_changed, Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).Holds(*this));
            if (wasOn && !IsCurrent(DbIsCameraUsed)) { // nobody wants to change one that is off now
                LeaveCurrent();
            }
        }
    }

    // The base window has a camera on, and one of each side that is scanned. Where it has none, the
    // last one of the others stays.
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

    bool Compare(int, int) const override { return false; } // it says itself where they differ

private:
    static void LeaveCurrent()
    {
        const int next = DbFindCamera(DbBinOf(Db().GetWindowBin()));
        if (next >= 0) {
            DbAt(DB_ID_WINDOWBIN)->Put(next);
            DbAt(DB_ID_WINDOW)->Put(DbWindowOf(next)); // nobody reacts during a change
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
