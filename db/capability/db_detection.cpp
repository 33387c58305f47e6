// Settings for what the scanner detects on a page: whether it has color, and whether it is blank.

#include "db/capability/db_rules.h"
#include "db/values/db_bins.h"

// ---- Color. Both cameras on a side have the same values.

static constexpr DbAccessRule s_notCustom = Unless(Is(DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM));

DB_RULES(AUTOCOLORAMOUNT,
         {.accessRules = {s_notCustom},
          .valueRules = {{OnSameSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)), g_dbDefaultValue},
                         {OnSameSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_LOW)), 9},
                         {OnSameSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM)), 47},
                         {OnSameSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_HIGH)), 116},
                         {OnSameSide(HasAnyValue(DB_ID_AUTOCOLORAMOUNT)), g_dbChangedValue}}})
DB_RULES(AUTOCOLORTHRESHOLD,
         {.accessRules = {s_notCustom},
          .valueRules = {
              {OnSameSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)), g_dbDefaultValue},
              {OnSameSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_LOW, DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM,
                             DB_ID_AUTOCOLORCONTENT_ENUM_HIGH)),
               20},
              {OnSameSide(HasAnyValue(DB_ID_AUTOCOLORTHRESHOLD)), g_dbChangedValue}}})

DB_RULES(AUTOCOLORIGNOREBACKGROUND,
         {.requiredKeys = {"autocolorignorebackground"},
          .accessRules = {{Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)}},
          .valueRules = {
              {OnSameSide(HasAnyValue(DB_ID_AUTOCOLORIGNOREBACKGROUND)), g_dbChangedValue}}})

// Whether the scanner detects color on a page, normally to select the image type. This is turned
// off if both image types are needed, or if something else selects the image type, such as patch
// sheets.
class CAUTOCOLORCONTENT final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (IsTurnedOffBy(a_changed)) {
            StoreValue(DB_ID_AUTOCOLORCONTENT_ENUM_NONE);
        }
        CDbRuleBased::ReactToChange(a_changed);
    }

    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isOff = a_value == DB_ID_AUTOCOLORCONTENT_ENUM_NONE || DbIsPreviewModeOn();
        const bool areBothOn =
            DbIsCameraOn(0, GetBin()) && DbIsCameraOn(0, DbGetCameraForOtherImageType(GetBin()));
        AddElementToSetupTask(isOff                                               ? "off"
                              : Is(DB_ID_ACDLEARNMODE_ENUM_TRUE).IsTrueFor(*this) ? "learn"
                              : areBothOn                                         ? "detectonly"
                                                                                  : "on",
                              a_devices, "autocolordetect");
    }

private:
    bool IsTurnedOffBy(const CDbDatum& a_changed) const
    {
        const int value = a_changed.GetCurrentLongNoCallback();
        switch (a_changed.GetId()) {
        case DB_ID_CAMERAENABLE:
            return value == DB_ID_CAMERAENABLE_ENUM_TRUE &&
                   DbIsRearBin(a_changed.GetBin()) == DbIsRearBin(GetBin()) &&
                   DbIsCameraOnInAnyWindow(DbGetCameraForOtherImageType(a_changed.GetBin()));
        case DB_ID_INPUTDOCUMENT:
            return AreBothImageTypesOn() &&
                   (value == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED ||
                    (value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR) == DbIsRearBin(GetBin()));
        case DB_ID_SLEEVEDOCUMENT:
            return value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED ||
                   (value != DB_ID_SLEEVEDOCUMENT_ENUM_NONE && AreBothImageTypesOn() &&
                    (value == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED ||
                     (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR) == DbIsRearBin(GetBin())));
        case DB_ID_PAPERSOURCE:
            return value == DB_ID_PAPERSOURCE_ENUM_FLATBED && !DbIsRearBin(GetBin()) &&
                   !DbIsCameraOnInAnyWindow(DB_BIN_BITONAL_FRONT) &&
                   !DbIsCameraOnInAnyWindow(DB_BIN_COLOR_FRONT);
        case DB_ID_TOGGLEPATCH:
            return value != DB_ID_TOGGLEPATCH_ENUM_NONE;
        default:
            return false;
        }
    }

    static bool AreBothImageTypesOn()
    {
        const auto isOn = [](EDBBIN a_bin) { return DbIsCameraOnInAnyWindow(a_bin); };
        return (isOn(DB_BIN_COLOR_FRONT) || isOn(DB_BIN_COLOR_REAR)) &&
               (isOn(DB_BIN_BITONAL_FRONT) || isOn(DB_BIN_BITONAL_REAR));
    }
};
DB_CLASS(AUTOCOLORCONTENT,
         {.triggers = {DB_ID_CAMERAENABLE, DB_ID_INPUTDOCUMENT, DB_ID_SLEEVEDOCUMENT,
                       DB_ID_PAPERSOURCE, DB_ID_TOGGLEPATCH},
          .valueRules = {{OnSameSide(HasAnyValue(DB_ID_AUTOCOLORCONTENT)), g_dbChangedValue}}})

// ---- Blank pages

// With the value SIZE, a page counts as blank if its finished image has only a few bytes. The
// scanner can't check this, so the value NONE is sent instead.
class CBLANKPAGEMODE final : public CDbEnum {
public:
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isBySize = a_value == DB_ID_BLANKPAGEMODE_ENUM_SIZE;
        CDbEnum::MakeXml(isBySize ? int{DB_ID_BLANKPAGEMODE_ENUM_NONE} : a_value, a_devices);
    }
};
DB_CLASS(BLANKPAGEMODE)
DB_RULES(BLANKPAGESIZE,
         {.accessRules = {Unless(Is(DB_ID_BLANKPAGEMODE_ENUM_SIZE), DB_ACCESS_READWRITEDISABLED)}})

// A change of BLANKPAGESIZE disables this setting. Selecting CONTENT as BLANKPAGEMODE enables this
// setting again.
class CBLANKPAGECONTENT final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        CDbRuleBased::ReactToChange(a_changed);
        if (a_changed.GetId() == DB_ID_BLANKPAGESIZE && a_changed.GetBin() == GetBin()) {
            SetAccess(DB_ACCESS_DISABLED);
        }
    }
};
DB_CLASS(BLANKPAGECONTENT, {.accessRules = {Unless(Is(DB_ID_BLANKPAGEMODE_ENUM_CONTENT))},
                            .triggers = {DB_ID_BLANKPAGESIZE},
                            .unchangeableValue = g_dbNotSent})
