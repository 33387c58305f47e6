// Settings for what the scanner detects on a page: whether it has color, and whether it is blank.

#include "db/capability/db_rules.h"
#include "db/values/db_bins.h"

// ---- Color. Both cameras on a side have the same values.

static constexpr DbStep s_notCustom = Unless(Is(DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM));

DB_RULES(AUTOCOLORAMOUNT, {.steps = {s_notCustom},
                           .follows = {{OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)), g_dbDefault},
                                       {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_LOW)), 9},
                                       {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM)), 47},
                                       {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_HIGH)), 116},
                                       {OfSide(Changed(DB_ID_AUTOCOLORAMOUNT)), g_dbItsValue}}})
DB_RULES(AUTOCOLORTHRESHOLD,
         {.steps = {s_notCustom},
          .follows = {
              {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)), g_dbDefault},
              {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_LOW, DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM,
                         DB_ID_AUTOCOLORCONTENT_ENUM_HIGH)),
               20},
              {OfSide(Changed(DB_ID_AUTOCOLORTHRESHOLD)), g_dbItsValue}}})

DB_RULES(AUTOCOLORIGNOREBACKGROUND,
         {.needs = {"autocolorignorebackground"},
          .steps = {{Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)}},
          .follows = {{OfSide(Changed(DB_ID_AUTOCOLORIGNOREBACKGROUND)), g_dbItsValue}}})

// The scanner detects whether a page has color, and then delivers the color image or the bitonal
// one. This is turned off if both images are needed, or if something else selects the image type,
// such as patch sheets.
class CAUTOCOLORCONTENT final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    void React(const CDbDatum& a_changed) override
    {
        if (IsEndedBy(a_changed)) {
            Put(DB_ID_AUTOCOLORCONTENT_ENUM_NONE);
        }
        CDbRuled::React(a_changed);
    }

    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isOff = a_value == DB_ID_AUTOCOLORCONTENT_ENUM_NONE || DbIsPreview();
        const bool areBothOn = DbIsCameraOn(0, GetBin()) && DbIsCameraOn(0, DbSameSide(GetBin()));
        MakeXmlText(isOff                                           ? "off"
                    : Is(DB_ID_ACDLEARNMODE_ENUM_TRUE).Holds(*this) ? "learn"
                    : areBothOn                                     ? "detectonly"
                                                                    : "on",
                    a_mask, "autocolordetect");
    }

private:
    bool IsEndedBy(const CDbDatum& a_changed) const
    {
        const int value = a_changed.GetCurrentLongNoCallback();
        switch (a_changed.GetId()) {
        case DB_ID_CAMERAENABLE:
            return value == DB_ID_CAMERAENABLE_ENUM_TRUE &&
                   DbIsRearBin(a_changed.GetBin()) == DbIsRearBin(GetBin()) &&
                   DbIsCameraOnAnywhere(DbSameSide(a_changed.GetBin()));
        case DB_ID_INPUTDOCUMENT:
            return HasBothImages() &&
                   (value == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED ||
                    (value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR) == DbIsRearBin(GetBin()));
        case DB_ID_SLEEVEDOCUMENT:
            return value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED ||
                   (value != DB_ID_SLEEVEDOCUMENT_ENUM_NONE && HasBothImages() &&
                    (value == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED ||
                     (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR) == DbIsRearBin(GetBin())));
        case DB_ID_PAPERSOURCE:
            return value == DB_ID_PAPERSOURCE_ENUM_FLATBED && !DbIsRearBin(GetBin()) &&
                   !DbIsCameraOnAnywhere(DB_BIN_BITONAL_FRONT) &&
                   !DbIsCameraOnAnywhere(DB_BIN_COLOR_FRONT);
        case DB_ID_TOGGLEPATCH:
            return value != DB_ID_TOGGLEPATCH_ENUM_NONE;
        default:
            return false;
        }
    }

    static bool HasBothImages()
    {
        const auto isOn = [](EDBBIN a_bin) { return DbIsCameraOnAnywhere(a_bin); };
        return (isOn(DB_BIN_COLOR_FRONT) || isOn(DB_BIN_COLOR_REAR)) &&
               (isOn(DB_BIN_BITONAL_FRONT) || isOn(DB_BIN_BITONAL_REAR));
    }
};
DB_CLASS(AUTOCOLORCONTENT,
         {.triggers = {DB_ID_CAMERAENABLE, DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT,
                       DB_ID_PAPERSOURCE, DB_ID_TOGGLEPATCH},
          .follows = {{OfSide(Changed(DB_ID_AUTOCOLORCONTENT)), g_dbItsValue}}})

// ---- Blank pages

// With the value SIZE, a page counts as blank if its finished image has only a few bytes. The
// scanner can't check this, so the value NONE is sent instead.
class CBLANKPAGEMODE final : public CDbEnum {
public:
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isBySize = a_value == DB_ID_BLANKPAGEMODE_ENUM_SIZE;
        CDbEnum::MakeXml(isBySize ? int{DB_ID_BLANKPAGEMODE_ENUM_NONE} : a_value, a_mask);
    }
};
DB_CLASS(BLANKPAGEMODE)
DB_RULES(BLANKPAGESIZE,
         {.steps = {Unless(Is(DB_ID_BLANKPAGEMODE_ENUM_SIZE), DB_ACCESS_READWRITEDISABLED)}})

// After a change of BLANKPAGESIZE, this setting is disabled until BLANKPAGEMODE is selected again.
class CBLANKPAGECONTENT final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    void React(const CDbDatum& a_changed) override
    {
        CDbRuled::React(a_changed);
        if (a_changed.GetId() == DB_ID_BLANKPAGESIZE && a_changed.GetBin() == GetBin()) {
            SetAccess(DB_ACCESS_DISABLED);
        }
    }
};
DB_CLASS(BLANKPAGECONTENT, {.steps = {Unless(Is(DB_ID_BLANKPAGEMODE_ENUM_CONTENT))},
                            .triggers = {DB_ID_BLANKPAGESIZE},
                            .closed = g_dbNothing})
