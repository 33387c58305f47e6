// Settings for the part of a sheet that each camera and window delivers, and for whether the sides
// and the image types can have different settings.

#include "db/capability/db_rules.h"
#include "db/model/db_cfgtags.h"
#include "db/paper/db_sizes.h"
#include "os/config/os_coscfg.h"

// ---- Frames: they have a paper size, or users draw them

// Steps that determine the access of the settings for frames. Users can only draw a frame if the
// cropping mode uses frames, and if the list of paper sizes contains "none".
static constexpr DbWhen s_isLong = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
static constexpr DbStep s_long = {s_isLong, DB_ACCESS_READWRITEDISABLED};
static constexpr DbStep s_unframed = Unless(g_dbIsFramed, DB_ACCESS_READWRITEDISABLED);
static constexpr DbStep s_given = {
    If([](const CDbDatum&) {
        return !DbAt(DB_ID_SUPPORTEDSIZES).Offers(DB_ID_SUPPORTEDSIZES_ENUM_NONE);
    }),
    DB_ACCESS_READWRITEDISABLED};

// Returns the paper size of a camera's frame in a window, or "none".
static int SizeOfFrame(int a_window, int a_bin)
{
    const auto read = [&](EDBID a_id) { return DbAt(a_id, a_bin, a_window).Number(); };
    return read(DB_ID_IMAGESKEWANGLE) != 0
               ? int{DB_ID_WINDOWSIZE_ENUM_NONE}
               : Db().ConvertWindowSizeFromFrame(read(DB_ID_FRAMEXOFFSET), read(DB_ID_FRAMEYOFFSET),
                                                 read(DB_ID_FRAMEWIDTH), read(DB_ID_FRAMEHEIGHT));
}

class CDbFrameSide final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;

    void FixDefault() override
    {
        const int width = MaxOf("sheetwidth");
        const int height = MaxOf("sheetheight");
        const auto [min, max, step] = GetDefaultLimits();
        const int end = (IsAcross() ? width : height) - (IsOffset() ? min : 0);
        const int size = SizeOf(Db().GetDefaultSupportedSizes(), width, height);
        // Invalid limits are logged, and the previous ones remain.
        SetDefault(std::max(std::min(size, end), min), min, end, step);
        FixDefaultReset();
        CDbRuled::FixDefault();
    }

    void React(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE) && a_changed.GetId() != DB_ID_PHYSICALHEIGHTADJUST) {
            return; // don't change the frames of the profile
        }
        const int value = a_changed.GetCurrentLongNoCallback();
        if (g_dbIsCropped.Holds(*this)) {
            FollowCropping(a_changed);
        } else if (a_changed.GetId() == DB_ID_SUPPORTEDSIZES) {
            DbPutInWindows(*this, SizeOf(value));
        } else if (a_changed.GetId() == DB_ID_WINDOWSIZE && value != DB_ID_WINDOWSIZE_ENUM_NONE &&
                   (a_changed.GetBin() == GetBin() || s_isLong.Holds(*this))) {
            Put(SizeOf(value));
        }
        CDbRuled::React(a_changed);
        if (a_changed.GetId() == DB_ID_PHYSICALHEIGHTADJUST) {
            CutInWindows();
        }
    }

    // A frame with a new offset must fit on the sheet completely, even if it is rotated.
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const auto read = [&](EDBID a_id) {
            return a_id == GetId() ? a_value : DbAt(a_id, GetBin(), a_window).Number();
        };
        const auto least = [&](EDBID a_id) { return DbAt(a_id, GetBin(), 0).Limits().min; };
        const bool isOnSheet =
            !IsOffset() ||
            Db().IsValidFrame(read(DB_ID_FRAMEXOFFSET), read(DB_ID_FRAMEYOFFSET),
                              read(DB_ID_FRAMEWIDTH), read(DB_ID_FRAMEHEIGHT),
                              read(DB_ID_IMAGESKEWANGLE), least(DB_ID_FRAMEWIDTH),
                              least(DB_ID_FRAMEHEIGHT), DbAt(DB_ID_PHYSICALWIDTH).Number(),
                              DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number());
        return isOnSheet ? CDbRuled::Validate(a_window, a_value) : DB_STS_BADVALUE;
    }

    // Some previews show the whole sheet instead of the frame.
    void MakeXml(int, EDBDEVICEDATA a_mask) override
    {
        CDbRuled::MakeXml(DbIsWholeSheet(GetBin()) ? WholeSheet() : Db().GetAdjustedFrame(this),
                          a_mask);
    }

private:
    bool IsAcross() const { return GetId() == DB_ID_FRAMEWIDTH || GetId() == DB_ID_FRAMEXOFFSET; }
    bool IsOffset() const { return GetId() == DB_ID_FRAMEXOFFSET || GetId() == DB_ID_FRAMEYOFFSET; }
    int Cropping() const { return DbAt(DB_ID_CROPPINGMODE, GetBin(), 0).Number(); }

    static int MaxOf(const char* a_sheet, EDBCONFIGTARGET a_part = DB_CONFIGTARGET_COMMON)
    {
        return static_cast<int>(Db().Config().RangeGetMax(a_sheet, a_part));
    }

    int SizeOf(int a_size, int a_width, int a_height) const
    {
        return Db().Convert1200FromSupportedSizes(
            a_size, CDatabase::IsCroppingBoxAlignmentCenter(Cropping()), a_width, a_height,
            GetId());
    }
    int SizeOf(int a_size) const
    {
        return SizeOf(a_size, DbAt(DB_ID_PHYSICALWIDTH).Number(),
                      DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number());
    }

    // Reduces the frames in windows 1 to 10 to the length of the sheet.
    void CutInWindows()
    {
        for (int window = 1; window < g_dbWindows; ++window) {
            CDbDatum& own = *DbAt(GetId(), GetBin(), window);
            own.Put(std::max(DbFitOnSheet(own, GetMax()), GetMin()));
        }
    }

    // In windows 1 to 10, moves the frames with the paper size a_size to the horizontal offset
    // a_value. This only applies to frames at the same offset as the one in the base window.
    void MoveInWindows(int a_size, int a_value)
    {
        for (int window = 1; window < g_dbWindows && GetId() == DB_ID_FRAMEXOFFSET; ++window) {
            CDbDatum& own = *DbAt(GetId(), GetBin(), window);
            if (own.GetCurrentLongNoCallback() == GetCurrentLongNoCallback() &&
                SizeOfFrame(window, GetBin()) == a_size) {
                own.Put(a_value);
            }
        }
    }

    // Adapts the frame to a new cropping mode. A frame with a paper size keeps this size. Other
    // frames get the common paper size of all images, if there is one. For long paper, all cameras
    // have the same frame. The paper size is calculated from the frame, because WINDOWSIZE may
    // contain the paper size of another window.
    void FollowCropping(const CDbDatum& a_changed)
    {
        if (!CDatabase::IsCroppingBoxAllow(Cropping())) {
            return;
        }
        const int own = SizeOfFrame(0, a_changed.GetBin());
        const int all = DbAt(DB_ID_SUPPORTEDSIZES).Number();
        if (own > DB_ID_WINDOWSIZE_ENUM_NONE) {
            MoveInWindows(own, SizeOf(own));
            Put(SizeOf(own));
        } else if (all > DB_ID_SUPPORTEDSIZES_ENUM_NONE) {
            Put(SizeOf(all));
        } else if (s_isLong.Holds(*this)) {
            Put(GetId() == DB_ID_FRAMEYOFFSET ? 0 : DbAt(GetId(), a_changed.GetBin(), 0).Number());
        }
    }

    int WholeSheet() const
    {
        const bool isFlatbed = Db().NeedScanFromFlatbed(false);
        const EDBCONFIGTARGET part = isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
        return IsOffset()   ? 0
               : IsAcross() ? MaxOf("sheetwidth", part)
               : isFlatbed  ? MaxOf("sheetheight", part)
                            : DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number();
    }
};
using CFRAMEHEIGHT = CDbFrameSide;
using CFRAMEWIDTH = CDbFrameSide;
using CFRAMEXOFFSET = CDbFrameSide;
using CFRAMEYOFFSET = CDbFrameSide;
static constexpr auto s_sizes = {DB_ID_CROPPINGMODE, DB_ID_SUPPORTEDSIZES, DB_ID_WINDOWSIZE};
DB_CLASS(FRAMEHEIGHT, {.isOnSheet = true,
                       .steps = {s_unframed, s_given},
                       .triggers = s_sizes,
                       .follows = {{OfAny(Changed(DB_ID_FRAMEHEIGHT)), g_dbItsValue, s_isLong}}})
DB_CLASS(FRAMEWIDTH, {.steps = {s_unframed, s_given},
                      .triggers = s_sizes,
                      .follows = {{OfAny(Changed(DB_ID_FRAMEWIDTH)), g_dbItsValue, s_isLong}}})
DB_CLASS(FRAMEXOFFSET, {.steps = {s_unframed, s_given},
                        .triggers = s_sizes,
                        .follows = {{OfAny(Changed(DB_ID_FRAMEXOFFSET)), g_dbItsValue, s_isLong}}})
// Long paper is always scanned from its top.
DB_CLASS(FRAMEYOFFSET, {.isOnSheet = true,
                        .steps = {s_long, s_unframed, s_given},
                        .triggers = s_sizes,
                        .follows = {{OfAny(Changed(DB_ID_FRAMEYOFFSET)), 0, s_isLong}}})

// A preview of the whole sheet isn't rotated.
class CIMAGESKEWANGLE final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        CDbRuled::MakeXml(DbIsWholeSheet(GetBin()) ? 0 : a_value, a_mask);
    }
};
DB_CLASS(IMAGESKEWANGLE, {.steps = {s_long, s_unframed},
                          .follows = {{OfAny(s_isLong), 0},
                                      {Changed(DB_ID_IMAGESKEWANGLE), 0, s_isLong},
                                      {Not(DB_ID_SUPPORTEDSIZES_ENUM_NONE), 0},
                                      {Not(DB_ID_WINDOWSIZE_ENUM_NONE), 0}},
                          .isResting = true})

// The paper size of a frame. If users change the frame, the paper size is adapted, and vice versa.
class CWINDOWSIZE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    void FixDefault() override
    {
        DbFixDefaultSizes(*this);
        CDbRuled::FixDefault();
    }

    void React(const CDbDatum& a_changed) override
    {
        // While a profile is loaded, only the frames in the base window determine the paper size.
        if (TestDbState(DB_STATE_PROFILE) &&
            (a_changed.GetWindow() != 0 || a_changed.GetId() == DB_ID_SUPPORTEDSIZES)) {
            return;
        }
        const bool isOther = a_changed.GetBin() != GetBin();
        const bool isLong = s_isLong.Holds(*this);
        const int value = a_changed.GetCurrentLongNoCallback();
        switch (a_changed.GetId()) {
        case DB_ID_PHYSICALHEIGHTADJUST:
            Db().FixImagePresetFromPhysicalHeightAdjust(this);
            TakeOfferedInWindows();
            break;
        case DB_ID_SUPPORTEDSIZES:
            AddCurrentItem(value);
            DbPutInWindows(*this, value);
            break;
        case DB_ID_CROPPINGMODE:
            if (isOther && isLong && g_dbIsCropped.Holds(*this)) {
                Take(DbAt(DB_ID_WINDOWSIZE, a_changed.GetBin(), 0).Number());
            }
            break;
        case DB_ID_WINDOWSIZE:
            if (isOther && isLong) {
                Take(value);
            }
            break;
        default:
            if (!isOther || isLong) {
                Take(SizeOfFrame(a_changed.GetWindow(), a_changed.GetBin()));
            }
            break;
        }
        CDbRuled::React(a_changed);
    }

private:
    void TakeOfferedInWindows()
    {
        for (int window = 1; window < g_dbWindows; ++window) {
            CDbDatum& own = *DbAt(GetId(), GetBin(), window);
            if (!HasCurrentItem(own.GetCurrentLongNoCallback())) {
                own.Put(GetCurrentItem(0));
            }
        }
    }

    // Selects a paper size, and adds it to the list if it isn't there yet.
    void Take(int a_size)
    {
        AddCurrentItem(a_size);
        Put(a_size);
    }
};
DB_CLASS(WINDOWSIZE,
         {.steps = {s_unframed, s_given},
          .triggers = {DB_ID_PHYSICALHEIGHTADJUST, DB_ID_SUPPORTEDSIZES, DB_ID_CROPPINGMODE,
                       DB_ID_WINDOWSIZE, DB_ID_IMAGESKEWANGLE, DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH,
                       DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET}})

// ---- Whether the sides and the image types can have different settings

// The sides of a folded sheet can't have different settings, because they are halves of the same
// image.
class CSIDESDIFFERENT final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void React(const CDbDatum& a_changed) override
    {
        const int before = GetCurrentLongNoCallback();
        CDbRuled::React(a_changed);
        if (GetCurrentLongNoCallback() != before) {
            Db().CopySidesDifferent();
        }
    }
};
DB_CLASS(SIDESDIFFERENT,
         {.follows = {{Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED), DB_ID_SIDESDIFFERENT_ENUM_FALSE}},
          .isResting = true})

class CIMAGESDIFFERENT final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void React(const CDbDatum& a_changed) override
    {
        const bool isWanted = a_changed.GetId() != DB_ID_WINDOWBIN ||
                              COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY,
                                              DB_CFGTAG_FORCE_SLEEVE_DOCUMENT_FIX, 0) != 0 ||
                              Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED).Holds(*this);
        if (isWanted && !TestDbState(DB_STATE_PROFILE)) {
            Db().FixImagesDifferent(false);
        }
    }
};
DB_CLASS(IMAGESDIFFERENT, {.triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE,
                                        DB_ID_INPUTDOCUMENT, DB_ID_PAPERSOURCE,
                                        DB_ID_SLEEVEDOCUMENT, DB_ID_TOGGLEPATCH, DB_ID_WINDOWBIN}})
