// Settings for the scanned documents: their type, media and background, the strength of strokes,
// and streaks from dust. Both cameras on a side have the same values.

#include <string_view>

#include "db/capability/db_rules.h"

// Returns true if the model requires the same value for both sides.
static bool IsOneForAll(const CDbDatum& a_datum)
{
    if (a_datum.GetId() != DB_ID_BACKGROUND) {
        return !Db().Config().Exists("documentmediatypeperside");
    }
    const char* const isSame = Db().Config().EnumGetFirst("backgroundsidessame");
    return isSame != nullptr && std::string_view(isSame) == "true";
}
static constexpr DbFollow OfPage(EDBID a_id) { return {OfSide(Changed(a_id)), g_dbItsValue}; }
static constexpr DbFollow OfBothSides(EDBID a_id)
{
    return {OfAny(Changed(a_id)), g_dbItsValue, If(IsOneForAll)};
}

// ---- Type and media. They follow the color table, which is made for one type of document.

static constexpr DbWhen s_hasLibrary = Changed(DB_ID_DEVICEDLL);
static constexpr DbWhen s_isForPictures = Is(DB_ID_COLORTABLE_ENUM_FILE01);
static constexpr DbWhen s_isForText = Is(DB_ID_COLORTABLE_ENUM_FILE02);
static constexpr DbWhen s_isForBoth = Is(DB_ID_COLORTABLE_ENUM_FILE03);

class CDOCUMENTTYPE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const int instead = Db().GetOverride()->documentType;
        CDbRuled::MakeXml(instead == 0 ? a_value : instead, a_mask);
    }
};
DB_CLASS(DOCUMENTTYPE,
         {.list = DbList::CUT,
          .follows = {{s_isForPictures, DB_ID_DOCUMENTTYPE_ENUM_PHOTO, s_hasLibrary},
                      {s_isForText, DB_ID_DOCUMENTTYPE_ENUM_TEXT, s_hasLibrary},
                      {s_isForBoth, DB_ID_DOCUMENTTYPE_ENUM_TEXTWITHGRAPHICS, s_hasLibrary},
                      OfPage(DB_ID_DOCUMENTTYPE),
                      OfBothSides(DB_ID_DOCUMENTTYPE)},
          .isResting = true})
DB_RULES(MEDIATYPE, {.follows = {{s_isForPictures, DB_ID_MEDIATYPE_ENUM_GLOSSYPAPER, s_hasLibrary},
                                 {s_isForText, DB_ID_MEDIATYPE_ENUM_PLAINPAPER, s_hasLibrary},
                                 {s_isForBoth, DB_ID_MEDIATYPE_ENUM_PLAINPAPER, s_hasLibrary},
                                 OfPage(DB_ID_MEDIATYPE),
                                 OfBothSides(DB_ID_MEDIATYPE)},
                     .isResting = true})

// ---- Background

class CBACKGROUND final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    void FixDefault() override
    {
        Db().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_ADF);
        if (HasDefaultItem(DB_ID_BACKGROUND_ENUM_BLACK)) {
            SetDefaultLong(DB_ID_BACKGROUND_ENUM_BLACK);
        }
        if (GetDefaultItemCount() < 2) {
            SetAccess(GetDefaultItemCount() == 0 ? DB_ACCESS_UNDEFINED : DB_ACCESS_READONLY);
        }
        CDbRuled::FixDefault();
    }

    // The flatbed has its own setting for the background.
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        if (!Db().NeedScanFromFlatbed(false)) {
            CDbRuled::MakeXml(a_value, a_mask);
        } else if (const DbSetting platen = DbAt(DB_ID_BACKGROUNDPLATEN)) {
            CDbRuled::MakeXml(platen.Number(), a_mask);
        }
    }
};
DB_CLASS(BACKGROUND, {.follows = {OfPage(DB_ID_BACKGROUND), OfBothSides(DB_ID_BACKGROUND)}})

DB_RULES(BACKGROUNDADJUSTMODE, {.list = DbList::ORDERED, .isOptional = true})
DB_RULES(BACKGROUNDADJUSTAGGRESSIVENESS,
         {.steps = {Unless(Is(DB_ID_BACKGROUNDADJUSTMODE_ENUM_AUTOMATIC,
                              DB_ID_BACKGROUNDADJUSTMODE_ENUM_CHANGETOWHITE))}})
DB_RULES(BACKGROUNDADJUSTAPPLYTO,
         {.steps = {Unless(Is(DB_ID_BACKGROUNDADJUSTMODE_ENUM_CHANGETOWHITE))}})

// ---- Strokes and streaks

DB_RULES(FOREGROUNDBOLDNESSMODE, {.list = DbList::ORDERED, .isOptional = true})
DB_RULES(FOREGROUNDBOLDNESSAGGRESSIVENESS,
         {.steps = {Unless(Is(DB_ID_FOREGROUNDBOLDNESSMODE_ENUM_AUTOMATIC))}})
DB_PLAIN(STREAKREMOVALENABLED)
DB_RULES(STREAKREMOVALAGGRESSIVENESS, {.steps = {Unless(Is(DB_ID_STREAKREMOVALENABLED_ENUM_TRUE))}})
