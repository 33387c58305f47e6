// Settings for stamps: texts and graphics that are put into images.

#include <algorithm>

#include "db/capability/db_changinglist.h"
#include "db/capability/db_imprinterrules.h"
#include "db/print/db_cdbstamps.h"
#include "db/print/db_printfields.h"
#include "os/base/os_coslog.h"

static constexpr DbAccessRule s_noBorder = Unless(Is(DB_ID_STAMPBORDER_ENUM_ON));
static constexpr DbAccessRule s_noGraphic = Unless(Is(DB_ID_STAMPGRAPHIC_ENUM_ON));
static constexpr DbAccessRule s_noText = Unless(Is(DB_ID_STAMPTEXT_ENUM_ON));

// clang-format off
DB_RULES(STAMPBORDER,              {.requiredKeys = {"stamp"}})
DB_RULES(STAMPBORDERTHICKNESS,     {.requiredKeys = {"stamp"}, .accessRules = {s_noBorder}})
DB_RULES(STAMPFIRSTPAGEONLY,       {.requiredKeys = {"stamp"}})
DB_RULES(STAMPGRAPHIC,             {.requiredKeys = {"stamp"}})
DB_RULES(STAMPGRAPHICALIGNMENT,    {.requiredKeys = {"stamp"}, .accessRules = {s_noGraphic}})
DB_RULES(STAMPOPACITY,             {.requiredKeys = {"stamp"}})
DB_RULES(STAMPORIENTATION,         {.requiredKeys = {"stamp"}})
DB_RULES(STAMPPOSITIONX,           {.requiredKeys = {"stamp"}, .limitsName = "stamppositionx", .isDefaultMin = true})
DB_RULES(STAMPPOSITIONY,           {.requiredKeys = {"stamp"}, .limitsName = "stamppositiony", .isDefaultMin = true})
DB_RULES(STAMPTEXT,                {.requiredKeys = {"stamp"}})
DB_RULES(STAMPTEXTDATE,            {.requiredKeys = {"stamp"}, .accessRules = {s_noText}})
DB_RULES(STAMPTEXTSIZE,            {.requiredKeys = {"stamp"}, .accessRules = {s_noText}})
DB_RULES(STAMPTEXTTEMPLATEOPTIONS, {.requiredKeys = {"stamp"}, .accessRules = {s_noText}})
DB_RULES(STAMPTEXTTIME,            {.requiredKeys = {"stamp"}, .accessRules = {s_noText}})
// clang-format on

// When INPUTDOCUMENT changes to a single side, the stamp moves to this side.
DB_RULES(STAMPSIDE, {.requiredKeys = {"stamp"},
                     .valueRules = {{Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT),
                                     DB_ID_STAMPSIDE_ENUM_FRONT, Not(DB_ID_STAMPSIDE_ENUM_FRONT),
                                     "StampSide must be 'front' when InputDoc is 'onesidedfront'"},
                                    {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR),
                                     DB_ID_STAMPSIDE_ENUM_REAR, Not(DB_ID_STAMPSIDE_ENUM_REAR),
                                     "StampSide must be 'rear' when InputDoc is 'onesidedrear'"}}})

// ---- Colors

// A color, written as up to six hexadecimal digits. Users can set it even if nothing is stamped in
// this color.
class CDbHexColor final : public CDbRuleBased<CDbString> {
public:
    using CDbRuleBased::CDbRuleBased;
    using CDbRuleBased::Validate;
    EDBSTS Validate(EDBID_WINDOW, const char* a_text) override
    {
        const std::string_view text = a_text;
        if (text.empty() || text.size() > 6) {
            OS_LOG_SEVERE("Hex Color string must be between 1 and 6 characters in length...<%s>",
                          a_text);
            return DB_STS_FAILED;
        }
        if (text.find_first_not_of("0123456789abcdefABCDEF") != text.npos) {
            OS_LOG_SEVERE("Invalid character in Hex Color string...<%s>", a_text);
            return DB_STS_FAILED;
        }
        return DB_STS_SUCCESS;
    }
    using CDbRuleBased::MakeXml;
    void MakeXml(const char* a_text, EDBDEVICEDATA a_devices) override
    {
        AddElementToSetupTask(a_text, a_devices);
    }
};
using CSTAMPBORDERCOLORHEX = CDbHexColor;
using CSTAMPTEXTCOLORHEX = CDbHexColor;
DB_CLASS(STAMPBORDERCOLORHEX, {.requiredKeys = {"stamp"}, .accessRules = {s_noBorder}})
DB_CLASS(STAMPTEXTCOLORHEX, {.requiredKeys = {"stamp"}, .accessRules = {s_noText}})

// ---- The file with the graphic

class CSTAMPGRAPHICFILENAME final : public CDbChangingList {
public:
    using CDbChangingList::CDbChangingList;
    void FixDefault() override
    {
        CDbRuleBased::FixDefault();
        if (IsSupported()) {
            DbGetDatabase().GetDbStamps()->BuildListFromFolderContents(this);
        }
    }
    // Loads the list again if the number of image files in the folders for stamps has changed.
    // While a profile is being loaded, this is only checked when this setting itself changes.
    void ReactToChange(const CDbDatum& a_changed) override
    {
        CDbRuleBased::ReactToChange(a_changed);
        const bool isToLook = &a_changed == this || !TestDbState(DB_STATE_PROFILE);
        if (isToLook && GetAccess() == DB_ACCESS_READWRITE &&
            DbGetDatabase().GetDbStamps()->CountFolderContents() != GetDefaultItemCount()) {
            FixDefault();
        }
    }

    std::string GetSelectedName() const override
    {
        const DbValueNames* const file =
            CDbLookup::FindDbEnum(GetLookupRecord(), GetCurrentLongNoCallback());
        return file == nullptr ? "" : file->lexicon;
    }
    void SelectByName(const std::string& a_name) override
    {
        const DbValueNames* const file = CDbLookup::FindLexiconEnum(GetLookupRecord(), a_name);
        StoreValue(file == nullptr ? 0 : file->value); // 0: no graphic
    }
};
DB_CLASS(STAMPGRAPHICFILENAME, {.requiredKeys = {"stamp"},
                                .accessRules = {s_noGraphic},
                                .triggers = {DB_ID_STAMPGRAPHICFILENAME}})

// ---- The text: a string of codes, which are characters that stand for values such as the date

// A setting that determines a part of the stamped text. A new value is rejected if a line of the
// text would become too long.
template <class Base>
class CDbStampedTextSetting : public CDbRuleBased<Base> {
public:
    using CDbRuleBased<Base>::CDbRuleBased;
    static constexpr bool s_isText = std::is_base_of_v<CDbString, Base>;
    using Value = std::conditional_t<s_isText, const char*, int>;
    using CDbRuleBased<Base>::Validate;
    EDBSTS Validate(EDBID_WINDOW a_window, Value a_value) override
    {
        const EDBSTS status = s_isText ? DB_STS_SUCCESS : Base::Validate(a_window, a_value);
        return status == DB_STS_SUCCESS ? DbGetDatabase().ValidateStampTextStrings(
                                              DbGetPrintedTextAfterChange(this->GetId(), a_value))
                                        : status;
    }
};
static constexpr DbRules s_part = {.requiredKeys = {"stamp"}, .accessRules = {s_noText}};
using CSTAMPTEXTDATEDELIMITER = CDbStampedTextSetting<CDbEnum>;
using CSTAMPTEXTDATEFORMAT = CDbStampedTextSetting<CDbEnum>;
using CSTAMPTEXTINDEXDIGITS = CDbStampedTextSetting<CDbRange>;
using CSTAMPTEXTINDEXFORMAT = CDbStampedTextSetting<CDbEnum>;
using CSTAMPTEXTMESSAGE1 = CDbStampedTextSetting<CDbString>;
using CSTAMPTEXTMESSAGE2 = CDbStampedTextSetting<CDbString>;
using CSTAMPTEXTMESSAGE3 = CDbStampedTextSetting<CDbString>;
using CSTAMPTEXTMESSAGE4 = CDbStampedTextSetting<CDbString>;
using CSTAMPTEXTMESSAGE5 = CDbStampedTextSetting<CDbString>;
using CSTAMPTEXTMESSAGE6 = CDbStampedTextSetting<CDbString>;
using CSTAMPTEXTTIMEFORMAT = CDbStampedTextSetting<CDbEnum>;
DB_CLASS(STAMPTEXTDATEDELIMITER, s_part)
DB_CLASS(STAMPTEXTDATEFORMAT, s_part)
DB_CLASS(STAMPTEXTINDEXDIGITS, s_part)
DB_CLASS(STAMPTEXTINDEXFORMAT, s_part)
DB_CLASS(STAMPTEXTMESSAGE1, s_part)
DB_CLASS(STAMPTEXTMESSAGE2, s_part)
DB_CLASS(STAMPTEXTMESSAGE3, s_part)
DB_CLASS(STAMPTEXTMESSAGE4, s_part)
DB_CLASS(STAMPTEXTMESSAGE5, s_part)
DB_CLASS(STAMPTEXTMESSAGE6, s_part)
DB_CLASS(STAMPTEXTTIMEFORMAT, s_part)

class CSTAMPTEXTTEMPLATE final : public CDbStampedTextSetting<CDbString> {
public:
    using CDbStampedTextSetting::CDbStampedTextSetting;

    // Limits the text to three lines: removes the codes for further line breaks. Codes that stamp
    // nothing are added at the end, so that the number of codes remains the same.
    std::string NormalizeValue(const std::string& a_text) const override
    {
        std::string codes;
        int breaks = 0;
        for (const char letter : a_text) {
            const char code =
                letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
            if (code != 'N' || ++breaks <= 2) {
                codes += code;
            }
        }
        codes.resize(a_text.size(), 'Z');
        return codes;
    }

    // Corrects the text after a profile was loaded, because loading a profile stores this text
    // without a check.
    void ReactToChange(const CDbDatum& a_changed) override
    {
        const std::string codes = GetCurrentStringNoCallback();
        if (&a_changed == this && NormalizeValue(codes) != codes) {
            CopyCurrentString(NormalizeValue(codes).c_str());
        }
        CDbStampedTextSetting::ReactToChange(a_changed);
    }
};
DB_CLASS(STAMPTEXTTEMPLATE, {.requiredKeys = {"stamp"},
                             .accessRules = {s_noText},
                             .triggers = {DB_ID_STAMPTEXTTEMPLATE}})

// ---- The counter

using CSTAMPCOUNT = CDbPrintedCounter;
DB_CLASS(STAMPCOUNT,
         {.requiredKeys = {"stampcount"},
          .accessRules = {{Is(DB_ID_STAMPTEXT_ENUM_ON), DB_ACCESS_READWRITE},
                          Unless(Is(DB_ID_STAMPGRAPHIC_ENUM_ON), DB_ACCESS_READWRITEDISABLED)},
          .triggers = {DB_ID_STAMPTEXTINDEXDIGITS}})
