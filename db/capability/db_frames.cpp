// Settings for the part of a sheet that each camera and window delivers, and for whether the sides
// and the image types can have different settings.

#include "db/capability/db_rules.h"
#include "db/model/db_cfgtags.h"
#include "db/paper/db_sizes.h"
#include "os/config/os_coscfg.h"

// ---- Frames: they have a paper size, or users draw them

// CONTINUOUS is the cropping mode for long paper.
static constexpr DbCondition s_isLong = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
static constexpr DbAccessRule s_long = {s_isLong, DB_ACCESS_READWRITEDISABLED};
// s_unframed disables a setting if the cropping mode doesn't use frames. s_given disables a setting
// if SUPPORTEDSIZES doesn't offer "none", because users can then only select a paper size.
static constexpr DbAccessRule s_unframed = Unless(g_dbIsFramed, DB_ACCESS_READWRITEDISABLED);
static constexpr DbAccessRule s_given = {
    If([](const CDbDatum&) {
        return !DbGetSetting(DB_ID_SUPPORTEDSIZES).ListContains(DB_ID_SUPPORTEDSIZES_ENUM_NONE);
    }),
    DB_ACCESS_READWRITEDISABLED};

// Returns the paper size of a camera's frame in a window, or "none" if the frame is rotated or
// matches no paper size.
static int GetPaperSizeOfFrame(int a_window, int a_bin)
{
    const auto read = [&](EDBID a_id) { return DbGetSetting(a_id, a_bin, a_window).GetNumber(); };
    return read(DB_ID_IMAGESKEWANGLE) != 0 ? int{DB_ID_WINDOWSIZE_ENUM_NONE}
                                           : DbGetDatabase().ConvertWindowSizeFromFrame(
                                                 read(DB_ID_FRAMEXOFFSET), read(DB_ID_FRAMEYOFFSET),
                                                 read(DB_ID_FRAMEWIDTH), read(DB_ID_FRAMEHEIGHT));
}

class CDbFrameSetting final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        const int width = GetModelMax("sheetwidth");
        const int height = GetModelMax("sheetheight");
        const auto [min, max, step] = GetDefaultLimits();
        const int end = (IsHorizontal() ? width : height) - (IsOffset() ? min : 0);
        const int size =
            GetValueForPaperSize(DbGetDatabase().GetDefaultSupportedSizes(), width, height);
        // Invalid limits are logged, and the previous ones remain.
        SetDefault(std::max(std::min(size, end), min), min, end, step);
        FixDefaultReset();
        CDbRuleBased::FixDefault();
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE) && a_changed.GetId() != DB_ID_PHYSICALHEIGHTADJUST) {
            return; // don't change the frames of the profile
        }
        const int value = a_changed.GetCurrentLongNoCallback();
        if (g_dbHasCroppingModeJustChanged.IsTrueFor(*this)) {
            AdaptToCroppingMode(a_changed);
        } else if (a_changed.GetId() == DB_ID_SUPPORTEDSIZES) {
            DbStoreInAllWindows(*this, GetValueForPaperSize(value));
        } else if (a_changed.GetId() == DB_ID_WINDOWSIZE && value != DB_ID_WINDOWSIZE_ENUM_NONE &&
                   (a_changed.GetBin() == GetBin() || s_isLong.IsTrueFor(*this))) {
            StoreValue(GetValueForPaperSize(value));
        }
        CDbRuleBased::ReactToChange(a_changed);
        if (a_changed.GetId() == DB_ID_PHYSICALHEIGHTADJUST) {
            LimitFramesToSheet();
        }
    }

    // Rejects a new offset if the frame would no longer fit on the sheet.
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        const auto read = [&](EDBID a_id) {
            return a_id == GetId() ? a_value : DbGetSetting(a_id, GetBin(), a_window).GetNumber();
        };
        const auto least = [&](EDBID a_id) {
            return DbGetSetting(a_id, GetBin(), 0).GetLimits().min;
        };
        const bool isOnSheet =
            !IsOffset() ||
            DbGetDatabase().IsValidFrame(
                read(DB_ID_FRAMEXOFFSET), read(DB_ID_FRAMEYOFFSET), read(DB_ID_FRAMEWIDTH),
                read(DB_ID_FRAMEHEIGHT), read(DB_ID_IMAGESKEWANGLE), least(DB_ID_FRAMEWIDTH),
                least(DB_ID_FRAMEHEIGHT), DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(),
                DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber());
        return isOnSheet ? CDbRuleBased::Validate(a_window, a_value) : DB_STS_BADVALUE;
    }

    // Writes the width, the height or an offset of the frame to the scan setup. If a preview shows
    // the whole sheet, writes the value for the whole sheet instead.
    void MakeXml(int, EDBDEVICEDATA a_devices) override
    {
        CDbRuleBased::MakeXml(DbDoesPreviewShowWholeSheet(GetBin())
                                  ? GetValueForWholeSheet()
                                  : DbGetDatabase().GetAdjustedFrame(this),
                              a_devices);
    }

private:
    bool IsHorizontal() const
    {
        return GetId() == DB_ID_FRAMEWIDTH || GetId() == DB_ID_FRAMEXOFFSET;
    }
    bool IsOffset() const { return GetId() == DB_ID_FRAMEXOFFSET || GetId() == DB_ID_FRAMEYOFFSET; }
    int GetCroppingMode() const
    {
        return DbGetSetting(DB_ID_CROPPINGMODE, GetBin(), 0).GetNumber();
    }

    static int GetModelMax(const char* a_rangeName,
                           EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON)
    {
        return static_cast<int>(DbGetDatabase().Config().RangeGetMax(a_rangeName, a_device));
    }

    int GetValueForPaperSize(int a_paperSize, int a_sheetWidth, int a_sheetHeight) const
    {
        return DbGetDatabase().Convert1200FromSupportedSizes(
            a_paperSize, CDatabase::IsCroppingBoxAlignmentCenter(GetCroppingMode()), a_sheetWidth,
            a_sheetHeight, GetId());
    }
    int GetValueForPaperSize(int a_paperSize) const
    {
        return GetValueForPaperSize(a_paperSize, DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(),
                                    DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber());
    }

    // Reduces the frames in windows 1 to 10 to the length of the sheet.
    void LimitFramesToSheet()
    {
        for (int window = 1; window < g_dbWindows; ++window) {
            CDbDatum& own = *DbGetSetting(GetId(), GetBin(), window);
            own.StoreValue(std::max(DbClampFrameValueToSheet(own, GetMax()), GetMin()));
        }
    }

    // In windows 1 to 10, moves every frame that has the paper size a_paperSize and the same
    // horizontal offset as the frame in the base window. a_newOffset is the new offset.
    void MoveFramesOfPaperSize(int a_paperSize, int a_newOffset)
    {
        if (GetId() != DB_ID_FRAMEXOFFSET) {
            return;
        }
        for (int window = 1; window < g_dbWindows; ++window) {
            CDbDatum& own = *DbGetSetting(GetId(), GetBin(), window);
            if (own.GetCurrentLongNoCallback() == GetCurrentLongNoCallback() &&
                GetPaperSizeOfFrame(window, GetBin()) == a_paperSize) {
                own.StoreValue(a_newOffset);
            }
        }
    }

    // Adapts the frame to a new cropping mode. A frame without a paper size gets the size that
    // SUPPORTEDSIZES selects, if any.
    void AdaptToCroppingMode(const CDbDatum& a_changed)
    {
        if (!CDatabase::IsCroppingBoxAllow(GetCroppingMode())) {
            return;
        }
        // WINDOWSIZE may contain the paper size of another window, so calculate the paper size of
        // the base window from its frame.
        const int own = GetPaperSizeOfFrame(0, a_changed.GetBin());
        const int all = DbGetSetting(DB_ID_SUPPORTEDSIZES).GetNumber();
        if (own > DB_ID_WINDOWSIZE_ENUM_NONE) {
            MoveFramesOfPaperSize(own, GetValueForPaperSize(own));
            StoreValue(GetValueForPaperSize(own));
        } else if (all > DB_ID_SUPPORTEDSIZES_ENUM_NONE) {
            StoreValue(GetValueForPaperSize(all));
        } else if (s_isLong.IsTrueFor(*this)) {
            StoreValue(GetId() == DB_ID_FRAMEYOFFSET
                           ? 0
                           : DbGetSetting(GetId(), a_changed.GetBin(), 0).GetNumber());
        }
    }

    int GetValueForWholeSheet() const
    {
        const bool isFlatbed = DbGetDatabase().NeedScanFromFlatbed(false);
        const EDBCONFIGTARGET part = isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
        return IsOffset()       ? 0
               : IsHorizontal() ? GetModelMax("sheetwidth", part)
               : isFlatbed      ? GetModelMax("sheetheight", part)
                                : DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber();
    }
};
using CFRAMEHEIGHT = CDbFrameSetting;
using CFRAMEWIDTH = CDbFrameSetting;
using CFRAMEXOFFSET = CDbFrameSetting;
using CFRAMEYOFFSET = CDbFrameSetting;
static constexpr auto s_sizes = {DB_ID_CROPPINGMODE, DB_ID_SUPPORTEDSIZES, DB_ID_WINDOWSIZE};
DB_CLASS(FRAMEHEIGHT, {.isLimitedBySheet = true,
                       .accessRules = {s_unframed, s_given},
                       .triggers = s_sizes,
                       .valueRules = {{OnAnyCamera(HasAnyValue(DB_ID_FRAMEHEIGHT)),
                                       g_dbChangedValue, s_isLong}}})
DB_CLASS(FRAMEWIDTH,
         {.accessRules = {s_unframed, s_given},
          .triggers = s_sizes,
          .valueRules = {{OnAnyCamera(HasAnyValue(DB_ID_FRAMEWIDTH)), g_dbChangedValue, s_isLong}}})
DB_CLASS(FRAMEXOFFSET, {.accessRules = {s_unframed, s_given},
                        .triggers = s_sizes,
                        .valueRules = {{OnAnyCamera(HasAnyValue(DB_ID_FRAMEXOFFSET)),
                                        g_dbChangedValue, s_isLong}}})
// Long paper is always scanned from its top.
DB_CLASS(FRAMEYOFFSET,
         {.isLimitedBySheet = true,
          .accessRules = {s_long, s_unframed, s_given},
          .triggers = s_sizes,
          .valueRules = {{OnAnyCamera(HasAnyValue(DB_ID_FRAMEYOFFSET)), 0, s_isLong}}})

// The angle by which the frame is rotated. For a preview of the whole sheet, 0 is sent instead.
class CIMAGESKEWANGLE final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        CDbRuleBased::MakeXml(DbDoesPreviewShowWholeSheet(GetBin()) ? 0 : a_value, a_devices);
    }
};
DB_CLASS(IMAGESKEWANGLE, {.accessRules = {s_long, s_unframed},
                          .valueRules = {{OnAnyCamera(s_isLong), 0},
                                         {HasAnyValue(DB_ID_IMAGESKEWANGLE), 0, s_isLong},
                                         {Not(DB_ID_SUPPORTEDSIZES_ENUM_NONE), 0},
                                         {Not(DB_ID_WINDOWSIZE_ENUM_NONE), 0}},
                          .isInactiveInProfiles = true})

// The paper size of a frame. If users change the frame, the paper size is adapted, and vice versa.
class CWINDOWSIZE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        DbAdaptPaperSizesToModel(*this);
        CDbRuleBased::FixDefault();
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        // While a profile is being loaded, ignore windows 1 to 10 and SUPPORTEDSIZES.
        if (TestDbState(DB_STATE_PROFILE) &&
            (a_changed.GetWindow() != 0 || a_changed.GetId() == DB_ID_SUPPORTEDSIZES)) {
            return;
        }
        const bool isOther = a_changed.GetBin() != GetBin();
        const bool isLong = s_isLong.IsTrueFor(*this);
        const int value = a_changed.GetCurrentLongNoCallback();
        switch (a_changed.GetId()) {
        case DB_ID_PHYSICALHEIGHTADJUST:
            DbGetDatabase().FixImagePresetFromPhysicalHeightAdjust(this);
            ReplaceUnlistedSizes();
            break;
        case DB_ID_SUPPORTEDSIZES:
            AddCurrentItem(value);
            DbStoreInAllWindows(*this, value);
            break;
        case DB_ID_CROPPINGMODE:
            if (isOther && isLong && g_dbHasCroppingModeJustChanged.IsTrueFor(*this)) {
                AddAndSelectSize(DbGetSetting(DB_ID_WINDOWSIZE, a_changed.GetBin(), 0).GetNumber());
            }
            break;
        case DB_ID_WINDOWSIZE:
            if (isOther && isLong) {
                AddAndSelectSize(value);
            }
            break;
        default:
            if (!isOther || isLong) {
                AddAndSelectSize(GetPaperSizeOfFrame(a_changed.GetWindow(), a_changed.GetBin()));
            }
            break;
        }
        CDbRuleBased::ReactToChange(a_changed);
    }

private:
    void ReplaceUnlistedSizes()
    {
        for (int window = 1; window < g_dbWindows; ++window) {
            CDbDatum& own = *DbGetSetting(GetId(), GetBin(), window);
            if (!HasCurrentItem(own.GetCurrentLongNoCallback())) {
                own.StoreValue(GetCurrentItem(0));
            }
        }
    }

    // Selects a paper size, and adds it to the list if it isn't there yet.
    void AddAndSelectSize(int a_paperSize)
    {
        AddCurrentItem(a_paperSize);
        StoreValue(a_paperSize);
    }
};
DB_CLASS(WINDOWSIZE,
         {.accessRules = {s_unframed, s_given},
          .triggers = {DB_ID_PHYSICALHEIGHTADJUST, DB_ID_SUPPORTEDSIZES, DB_ID_CROPPINGMODE,
                       DB_ID_WINDOWSIZE, DB_ID_IMAGESKEWANGLE, DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH,
                       DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET}})

// ---- Whether the sides and the image types can have different settings

// The sides of a folded sheet can't have different settings, because they are halves of the same
// image.
class CSIDESDIFFERENT final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        const int before = GetCurrentLongNoCallback();
        CDbRuleBased::ReactToChange(a_changed);
        if (GetCurrentLongNoCallback() != before) {
            DbGetDatabase().CopySidesDifferent();
        }
    }
};
DB_CLASS(SIDESDIFFERENT,
         {.valueRules = {{Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED), DB_ID_SIDESDIFFERENT_ENUM_FALSE}},
          .isInactiveInProfiles = true})

class CIMAGESDIFFERENT final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        const bool isWanted = a_changed.GetId() != DB_ID_WINDOWBIN ||
                              COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY,
                                              DB_CFGTAG_FORCE_SLEEVE_DOCUMENT_FIX, 0) != 0 ||
                              Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED).IsTrueFor(*this);
        if (isWanted && !TestDbState(DB_STATE_PROFILE)) {
            DbGetDatabase().FixImagesDifferent(false);
        }
    }
};
DB_CLASS(IMAGESDIFFERENT, {.triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE,
                                        DB_ID_INPUTDOCUMENT, DB_ID_PAPERSOURCE,
                                        DB_ID_SLEEVEDOCUMENT, DB_ID_TOGGLEPATCH, DB_ID_WINDOWBIN}})
