// Settings for the scanned documents: their type, media and background, the strength of strokes,
// and streaks from dust.

#include <string_view>

#include "db/capability/db_rules.h"

// Returns true if the model requires the same value for both sides.
static bool IsSameForBothSides(const CDbDatum& a_setting)
{
    if (a_setting.GetId() != DB_ID_BACKGROUND) {
        return !DbGetDatabase().Config().Exists("documentmediatypeperside");
    }
    const char* const isSame = DbGetDatabase().Config().EnumGetFirst("backgroundsidessame");
    return isSame != nullptr && std::string_view(isSame) == "true";
}
static constexpr DbValueRule CopyWithinSide(EDBID a_id)
{
    return {OnSameSide(HasAnyValue(a_id)), g_dbChangedValue};
}
static constexpr DbValueRule CopyBetweenSidesIfRequired(EDBID a_id)
{
    return {OnAnyCamera(HasAnyValue(a_id)), g_dbChangedValue, If(IsSameForBothSides)};
}

// ---- Type and media. They follow the color table, which is made for one type of document.

static constexpr DbCondition s_hasLibrary = HasAnyValue(DB_ID_DEVICEDLL);
static constexpr DbCondition s_isForPictures = Is(DB_ID_COLORTABLE_ENUM_FILE01);
static constexpr DbCondition s_isForText = Is(DB_ID_COLORTABLE_ENUM_FILE02);
static constexpr DbCondition s_isForBoth = Is(DB_ID_COLORTABLE_ENUM_FILE03);

class CDOCUMENTTYPE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const int instead = DbGetDatabase().GetOverride()->documentType;
        CDbRuleBased::MakeXml(instead == 0 ? a_value : instead, a_devices);
    }
};
DB_CLASS(DOCUMENTTYPE,
         {.list = DbListSource::FILTERED,
          .valueRules = {{s_isForPictures, DB_ID_DOCUMENTTYPE_ENUM_PHOTO, s_hasLibrary},
                         {s_isForText, DB_ID_DOCUMENTTYPE_ENUM_TEXT, s_hasLibrary},
                         {s_isForBoth, DB_ID_DOCUMENTTYPE_ENUM_TEXTWITHGRAPHICS, s_hasLibrary},
                         CopyWithinSide(DB_ID_DOCUMENTTYPE),
                         CopyBetweenSidesIfRequired(DB_ID_DOCUMENTTYPE)},
          .isInactiveInProfiles = true})
DB_RULES(MEDIATYPE,
         {.valueRules = {{s_isForPictures, DB_ID_MEDIATYPE_ENUM_GLOSSYPAPER, s_hasLibrary},
                         {s_isForText, DB_ID_MEDIATYPE_ENUM_PLAINPAPER, s_hasLibrary},
                         {s_isForBoth, DB_ID_MEDIATYPE_ENUM_PLAINPAPER, s_hasLibrary},
                         CopyWithinSide(DB_ID_MEDIATYPE),
                         CopyBetweenSidesIfRequired(DB_ID_MEDIATYPE)},
          .isInactiveInProfiles = true})

// ---- Background

class CBACKGROUND final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        DbGetDatabase().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_ADF);
        if (HasDefaultItem(DB_ID_BACKGROUND_ENUM_BLACK)) {
            SetDefaultLong(DB_ID_BACKGROUND_ENUM_BLACK);
        }
        if (GetDefaultItemCount() < 2) {
            SetAccess(GetDefaultItemCount() == 0 ? DB_ACCESS_UNDEFINED : DB_ACCESS_READONLY);
        }
        CDbRuleBased::FixDefault();
    }

    // For scans from the flatbed, sends the value of BACKGROUNDPLATEN instead.
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        if (!DbGetDatabase().NeedScanFromFlatbed(false)) {
            CDbRuleBased::MakeXml(a_value, a_devices);
        } else if (const DbSetting platen = DbGetSetting(DB_ID_BACKGROUNDPLATEN)) {
            CDbRuleBased::MakeXml(platen.GetNumber(), a_devices);
        }
    }
};
DB_CLASS(BACKGROUND, {.valueRules = {CopyWithinSide(DB_ID_BACKGROUND),
                                     CopyBetweenSidesIfRequired(DB_ID_BACKGROUND)}})

DB_RULES(BACKGROUNDADJUSTMODE, {.list = DbListSource::NUMERICAL, .isOptional = true})
DB_RULES(BACKGROUNDADJUSTAGGRESSIVENESS,
         {.accessRules = {Unless(Is(DB_ID_BACKGROUNDADJUSTMODE_ENUM_AUTOMATIC,
                                    DB_ID_BACKGROUNDADJUSTMODE_ENUM_CHANGETOWHITE))}})
DB_RULES(BACKGROUNDADJUSTAPPLYTO,
         {.accessRules = {Unless(Is(DB_ID_BACKGROUNDADJUSTMODE_ENUM_CHANGETOWHITE))}})

// ---- Strokes and streaks

DB_RULES(FOREGROUNDBOLDNESSMODE, {.list = DbListSource::NUMERICAL, .isOptional = true})
DB_RULES(FOREGROUNDBOLDNESSAGGRESSIVENESS,
         {.accessRules = {Unless(Is(DB_ID_FOREGROUNDBOLDNESSMODE_ENUM_AUTOMATIC))}})
DB_PLAIN(STREAKREMOVALENABLED)
DB_RULES(STREAKREMOVALAGGRESSIVENESS,
         {.accessRules = {Unless(Is(DB_ID_STREAKREMOVALENABLED_ENUM_TRUE))}})
