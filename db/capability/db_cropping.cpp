// Settings for how images are cropped from a sheet.

#include "db/capability/db_rules.h"

static constexpr DbCondition s_isLong = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
static constexpr int s_automatic = DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
static constexpr int s_fixed = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;

class CCROPPINGMODE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isEnding = a_value == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS &&
                              DbGetDatabase().NeedScanFromFlatbed(false);
        CDbRuleBased::MakeXml(DbIsPreviewModeOn() ? DbGetDatabase().GetCroppingForPreview(a_value)
                              : isEnding          ? s_fixed // a flatbed can't scan long paper
                                                  : a_value,
                              a_devices);
    }
};
// CONTINUOUS is the mode for long paper. If one camera changes to or from this mode, all cameras
// get the new value.
DB_CLASS(CROPPINGMODE,
         {.list = DbListSource::FILTERED,
          .valueRules = {{OnAnyCamera(s_isLong), g_dbChangedValue},
                         {OnAnyCamera(HasAnyValue(DB_ID_CROPPINGMODE)), g_dbChangedValue, s_isLong},
                         {OnAnyCamera(g_dbIsEdgeFilled), s_automatic, s_isLong},
                         {g_dbIsEdgeFilled, s_automatic,
                          Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION)},
                         {Not(DB_ID_PAGECOUNT, 0), s_fixed, s_isLong},
                         {Not(DB_ID_XFERCOUNT, 0), s_fixed, s_isLong},
                         {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), s_fixed, s_isLong},
                         {Not(DB_ID_TOGGLEPATCH_ENUM_NONE), s_fixed, s_isLong}}})

DB_RULES(ADDBORDER,
         {.accessRules = {Unless(Is(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION,
                                    DB_ID_CROPPINGMODE_ENUM_TRANSPORT))},
          .valueRules = {{OnAnyCamera(Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION,
                                          DB_ID_CROPPINGMODE_ENUM_TRANSPORT)),
                          DB_ID_ADDBORDER_ENUM_FALSE, g_dbHasCroppingModeJustChanged}},
          .isInactiveInProfiles = true,
          .previewValue = DB_ID_ADDBORDER_ENUM_FALSE,
          .unchangeableValue = DB_ID_ADDBORDER_ENUM_FALSE})

// ---- Filled edges

// A setting for covering the edges of images with a color. FixAccessEdgeFill determines whether the
// model supports such settings.
template <class Base>
class CDbEdgeFillSetting : public CDbRuleBased<Base> {
public:
    using CDbRuleBased<Base>::CDbRuleBased;
    void FixDefault() override
    {
        if (DbGetDatabase().FixAccessEdgeFill(this) != DB_ACCESS_UNDEFINED) {
            AdaptLimitsToModel();
            CDbRuleBased<Base>::FixDefault();
        }
    }

protected:
    virtual void AdaptLimitsToModel() {}
};

static constexpr DbAccessRule s_notFilled =
    Unless(Is(DB_ID_IMAGEEDGEFILL_ENUM_WHITE, DB_ID_IMAGEEDGEFILL_ENUM_BLACK));
using CIMAGEEDGEFILL = CDbEdgeFillSetting<CDbEnum>;
using CIMAGEEDGEFILLALLSIDES = CDbEdgeFillSetting<CDbEnum>;
using CIMAGEEDGEFILLALLSIZE = CDbEdgeFillSetting<CDbEnum>;
static constexpr DbCondition s_losesEdges = If([](const CDbDatum& a_fill) {
    return DbHasCroppingModeJustChanged(a_fill) && g_dbIsEdgeFilled.IsTrueFor(a_fill);
});
DB_CLASS(IMAGEEDGEFILL,
         {.valueRules = {{OnAnyCamera(Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION)),
                          DB_ID_IMAGEEDGEFILL_ENUM_NONE, s_losesEdges},
                         {Is(DB_ID_AUTOMATICDESKEW_ENUM_FALSE), DB_ID_IMAGEEDGEFILL_ENUM_NONE,
                          g_dbIsEdgeFilled}}})
DB_CLASS(IMAGEEDGEFILLALLSIDES, {.accessRules = {s_notFilled}})
DB_CLASS(IMAGEEDGEFILLALLSIZE,
         {.accessRules = {s_notFilled},
          .valueRules = {{HasAnyValue(DB_ID_IMAGEEDGEFILLALLSIDES), g_dbChangedValue}},
          .isInactiveInProfiles = true})

class CDbFilledEdge final : public CDbEdgeFillSetting<CDbRange> {
public:
    using CDbEdgeFillSetting::CDbEdgeFillSetting;

    void ReactToChange(const CDbDatum& a_changed) override
    {
        CDbEdgeFillSetting::ReactToChange(a_changed);
        if (GetId() != DB_ID_IMAGEEDGETOP && a_changed.GetBin() == GetBin() &&
            Is(DB_ID_IMAGEEDGEFILLALLSIDES_ENUM_TRUE).MatchesIdAndValueOf(a_changed)) {
            const int top = DbGetSetting(DB_ID_IMAGEEDGETOP, GetBin(), 0).GetNumber();
            StoreValue(std::min(top, GetMax()));
        }
    }

    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isFlatbed = DbGetDatabase().NeedScanFromFlatbed(false);
        CDbEdgeFillSetting::MakeXml(
            std::min(a_value,
                     GetMaxForDevice(isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF)),
            a_devices);
    }

protected:
    void AdaptLimitsToModel() override
    {
        const auto [min, max, step] = GetDefaultLimits();
        SetDefault(min, min, GetMaxForDevice(DB_CONFIGTARGET_COMMON), step);
        FixDefaultReset();
    }

private:
    int GetMaxForDevice(EDBCONFIGTARGET a_device) const
    {
        const bool isAcross = GetId() == DB_ID_IMAGEEDGELEFT || GetId() == DB_ID_IMAGEEDGERIGHT;
        return static_cast<int>(DbGetDatabase().Config().RangeGetMax(
            isAcross ? "sheetwidth" : "sheetheight", a_device));
    }
};

// If all edges must be filled equally, the setting for the top edge applies to all of them.
static constexpr DbCondition s_isMatching = Is(DB_ID_IMAGEEDGEFILLALLSIDES_ENUM_TRUE);
static constexpr std::initializer_list<DbAccessRule> s_edgeAccessRules = {
    s_notFilled, {s_isMatching, DB_ACCESS_READWRITEDISABLED}};
static constexpr std::initializer_list<DbValueRule> s_edgeValueRules = {
    {HasAnyValue(DB_ID_IMAGEEDGETOP), g_dbChangedValue, s_isMatching}};
using CIMAGEEDGEBOTTOM = CDbFilledEdge;
using CIMAGEEDGELEFT = CDbFilledEdge;
using CIMAGEEDGERIGHT = CDbFilledEdge;
using CIMAGEEDGETOP = CDbFilledEdge;
DB_CLASS(IMAGEEDGETOP, {.isLimitedBySheet = true, .accessRules = {s_notFilled}})
DB_CLASS(IMAGEEDGEBOTTOM, {.isLimitedBySheet = true,
                           .accessRules = s_edgeAccessRules,
                           .valueRules = s_edgeValueRules})
DB_CLASS(IMAGEEDGELEFT, {.accessRules = s_edgeAccessRules, .valueRules = s_edgeValueRules})
DB_CLASS(IMAGEEDGERIGHT, {.accessRules = s_edgeAccessRules, .valueRules = s_edgeValueRules})
