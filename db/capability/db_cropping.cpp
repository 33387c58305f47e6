// Settings for how images are cropped from a sheet.

#include "db/capability/db_rules.h"

static constexpr DbWhen s_isLong = Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
static constexpr int s_automatic = DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
static constexpr int s_fixed = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;

class CCROPPINGMODE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isEnding =
            a_value == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS && Db().NeedScanFromFlatbed(false);
        CDbRuled::MakeXml(DbIsPreview() ? Db().GetCroppingForPreview(a_value)
                          : isEnding    ? s_fixed // a flatbed can't scan long paper
                                        : a_value,
                          a_mask);
    }
};
// The mode for long paper is always set or ended for all cameras together.
DB_CLASS(CROPPINGMODE, {.list = DbList::CUT,
                        .follows = {{OfAny(s_isLong), g_dbItsValue},
                                    {OfAny(Changed(DB_ID_CROPPINGMODE)), g_dbItsValue, s_isLong},
                                    {OfAny(g_dbIsEdgeFound), s_automatic, s_isLong},
                                    {g_dbIsEdgeFound, s_automatic,
                                     Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION)},
                                    {Not(DB_ID_PAGECOUNT, 0), s_fixed, s_isLong},
                                    {Not(DB_ID_XFERCOUNT, 0), s_fixed, s_isLong},
                                    {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), s_fixed, s_isLong},
                                    {Not(DB_ID_TOGGLEPATCH_ENUM_NONE), s_fixed, s_isLong}}})

DB_RULES(ADDBORDER, {.steps = {Unless(Is(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION,
                                         DB_ID_CROPPINGMODE_ENUM_TRANSPORT))},
                     .follows = {{OfAny(Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION,
                                            DB_ID_CROPPINGMODE_ENUM_TRANSPORT)),
                                  DB_ID_ADDBORDER_ENUM_FALSE, g_dbIsCropped}},
                     .isResting = true,
                     .preview = DB_ID_ADDBORDER_ENUM_FALSE,
                     .closed = DB_ID_ADDBORDER_ENUM_FALSE})

// ---- Filled edges

// A setting for filled edges. A model supports all of these settings or none. FixAccessEdgeFill
// also adapts the list of IMAGEEDGEFILL.
template <class Base>
class CDbFilled : public CDbRuled<Base> {
public:
    using CDbRuled<Base>::CDbRuled;
    void FixDefault() override
    {
        if (Db().FixAccessEdgeFill(this) != DB_ACCESS_UNDEFINED) {
            FixLimits();
            CDbRuled<Base>::FixDefault();
        }
    }

protected:
    virtual void FixLimits() {}
};

static constexpr DbStep s_notFilled =
    Unless(Is(DB_ID_IMAGEEDGEFILL_ENUM_WHITE, DB_ID_IMAGEEDGEFILL_ENUM_BLACK));
using CIMAGEEDGEFILL = CDbFilled<CDbEnum>;
using CIMAGEEDGEFILLALLSIDES = CDbFilled<CDbEnum>;
using CIMAGEEDGEFILLALLSIZE = CDbFilled<CDbEnum>;
static constexpr DbWhen s_losesEdges =
    If([](const CDbDatum& a_fill) { return DbIsCropped(a_fill) && g_dbIsEdgeFound.Holds(a_fill); });
DB_CLASS(IMAGEEDGEFILL, {.follows = {{OfAny(Not(DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION)),
                                      DB_ID_IMAGEEDGEFILL_ENUM_NONE, s_losesEdges},
                                     {Is(DB_ID_AUTOMATICDESKEW_ENUM_FALSE),
                                      DB_ID_IMAGEEDGEFILL_ENUM_NONE, g_dbIsEdgeFound}}})
DB_CLASS(IMAGEEDGEFILLALLSIDES, {.steps = {s_notFilled}})
DB_CLASS(IMAGEEDGEFILLALLSIZE, {.steps = {s_notFilled},
                                .follows = {{Changed(DB_ID_IMAGEEDGEFILLALLSIDES), g_dbItsValue}},
                                .isResting = true})

class CDbEdge final : public CDbFilled<CDbRange> {
public:
    using CDbFilled::CDbFilled;

    void React(const CDbDatum& a_changed) override
    {
        CDbFilled::React(a_changed);
        if (GetId() != DB_ID_IMAGEEDGETOP && a_changed.GetBin() == GetBin() &&
            Is(DB_ID_IMAGEEDGEFILLALLSIDES_ENUM_TRUE).IsMetBy(a_changed)) {
            const int top = DbAt(DB_ID_IMAGEEDGETOP, GetBin(), 0).Number();
            Put(std::min(top, GetMax()));
        }
    }

    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isFlatbed = Db().NeedScanFromFlatbed(false);
        CDbFilled::MakeXml(
            std::min(a_value, MaxOf(isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF)),
            a_mask);
    }

protected:
    void FixLimits() override
    {
        const auto [min, max, step] = GetDefaultLimits();
        SetDefault(min, min, MaxOf(DB_CONFIGTARGET_COMMON), step);
        FixDefaultReset();
    }

private:
    int MaxOf(EDBCONFIGTARGET a_part) const
    {
        const bool isAcross = GetId() == DB_ID_IMAGEEDGELEFT || GetId() == DB_ID_IMAGEEDGERIGHT;
        return static_cast<int>(
            Db().Config().RangeGetMax(isAcross ? "sheetwidth" : "sheetheight", a_part));
    }
};

// If all edges must be filled equally, the setting for the top edge applies to all of them.
static constexpr DbWhen s_isMatching = Is(DB_ID_IMAGEEDGEFILLALLSIDES_ENUM_TRUE);
static constexpr std::initializer_list<DbStep> s_edgeSteps = {
    s_notFilled, {s_isMatching, DB_ACCESS_READWRITEDISABLED}};
static constexpr std::initializer_list<DbFollow> s_edgeFollows = {
    {Changed(DB_ID_IMAGEEDGETOP), g_dbItsValue, s_isMatching}};
using CIMAGEEDGEBOTTOM = CDbEdge;
using CIMAGEEDGELEFT = CDbEdge;
using CIMAGEEDGERIGHT = CDbEdge;
using CIMAGEEDGETOP = CDbEdge;
DB_CLASS(IMAGEEDGETOP, {.isOnSheet = true, .steps = {s_notFilled}})
DB_CLASS(IMAGEEDGEBOTTOM, {.isOnSheet = true, .steps = s_edgeSteps, .follows = s_edgeFollows})
DB_CLASS(IMAGEEDGELEFT, {.steps = s_edgeSteps, .follows = s_edgeFollows})
DB_CLASS(IMAGEEDGERIGHT, {.steps = s_edgeSteps, .follows = s_edgeFollows})
