// Settings for stamps: texts and graphics that are put into images.

#include <algorithm>

#include "db/capability/db_imprinterrules.h"
#include "db/print/db_cdbstamps.h"
#include "db/print/db_printfields.h"
#include "os/base/os_coslog.h"

static constexpr DbStep s_noBorder = Unless(Is(DB_ID_STAMPBORDER_ENUM_ON));
static constexpr DbStep s_noGraphic = Unless(Is(DB_ID_STAMPGRAPHIC_ENUM_ON));
static constexpr DbStep s_noText = Unless(Is(DB_ID_STAMPTEXT_ENUM_ON));

// clang-format off
DB_RULES(STAMPBORDER,              {.needs = {"stamp"}})
DB_RULES(STAMPBORDERTHICKNESS,     {.needs = {"stamp"}, .steps = {s_noBorder}})
DB_RULES(STAMPFIRSTPAGEONLY,       {.needs = {"stamp"}})
DB_RULES(STAMPGRAPHIC,             {.needs = {"stamp"}})
DB_RULES(STAMPGRAPHICALIGNMENT,    {.needs = {"stamp"}, .steps = {s_noGraphic}})
DB_RULES(STAMPOPACITY,             {.needs = {"stamp"}})
DB_RULES(STAMPORIENTATION,         {.needs = {"stamp"}})
DB_RULES(STAMPPOSITIONX,           {.needs = {"stamp"}, .limits = "stamppositionx", .isFromMin = true})
DB_RULES(STAMPPOSITIONY,           {.needs = {"stamp"}, .limits = "stamppositiony", .isFromMin = true})
DB_RULES(STAMPTEXT,                {.needs = {"stamp"}})
DB_RULES(STAMPTEXTDATE,            {.needs = {"stamp"}, .steps = {s_noText}})
DB_RULES(STAMPTEXTSIZE,            {.needs = {"stamp"}, .steps = {s_noText}})
DB_RULES(STAMPTEXTTEMPLATEOPTIONS, {.needs = {"stamp"}, .steps = {s_noText}})
DB_RULES(STAMPTEXTTIME,            {.needs = {"stamp"}, .steps = {s_noText}})
// clang-format on

// The stamp must be on a side that is scanned.
DB_RULES(STAMPSIDE, {.needs = {"stamp"},
                     .follows = {{Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT),
                                  DB_ID_STAMPSIDE_ENUM_FRONT, Not(DB_ID_STAMPSIDE_ENUM_FRONT),
                                  "StampSide must be 'front' when InputDoc is 'onesidedfront'"},
                                 {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR),
                                  DB_ID_STAMPSIDE_ENUM_REAR, Not(DB_ID_STAMPSIDE_ENUM_REAR),
                                  "StampSide must be 'rear' when InputDoc is 'onesidedrear'"}}})

// ---- Colors

// A color, written as up to six hexadecimal digits. Users can set it even if nothing is stamped in
// this color.
class CDbColor final : public CDbRuled<CDbString> {
public:
    using CDbRuled::CDbRuled;
    using CDbRuled::Validate;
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
    using CDbRuled::MakeXml;
    void MakeXml(const char* a_text, EDBDEVICEDATA a_mask) override { MakeXmlText(a_text, a_mask); }
};
using CSTAMPBORDERCOLORHEX = CDbColor;
using CSTAMPTEXTCOLORHEX = CDbColor;
DB_CLASS(STAMPBORDERCOLORHEX, {.needs = {"stamp"}, .steps = {s_noBorder}})
DB_CLASS(STAMPTEXTCOLORHEX, {.needs = {"stamp"}, .steps = {s_noText}})

// ---- The file with the graphic

class CSTAMPGRAPHICFILENAME final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void FixDefault() override
    {
        CDbRuled::FixDefault();
        if (IsSupported()) {
            Db().GetDbStamps()->BuildListFromFolderContents(this);
        }
    }
    // Loads the list again if graphics have been added to the folders or deleted. While a profile
    // is loaded, only checks this when the profile sets this setting.
    void React(const CDbDatum& a_changed) override
    {
        CDbRuled::React(a_changed);
        const bool isToLook = &a_changed == this || !TestDbState(DB_STATE_PROFILE);
        if (isToLook && GetAccess() == DB_ACCESS_READWRITE &&
            Db().GetDbStamps()->CountFolderContents() != GetDefaultItemCount()) {
            FixDefault();
        }
    }
};
DB_CLASS(STAMPGRAPHICFILENAME,
         {.needs = {"stamp"}, .steps = {s_noGraphic}, .triggers = {DB_ID_STAMPGRAPHICFILENAME}})

// ---- The text: a string of codes, which are letters that stand for values such as the date

// A setting that determines a part of the text. A new value is only accepted if no line becomes too
// long. Users can set the value even if no text is stamped.
template <class Base>
class CDbStamped : public CDbRuled<Base> {
public:
    using CDbRuled<Base>::CDbRuled;
    static constexpr bool s_isText = std::is_base_of_v<CDbString, Base>;
    using Value = std::conditional_t<s_isText, const char*, int>;
    using CDbRuled<Base>::Validate;
    EDBSTS Validate(EDBID_WINDOW a_window, Value a_value) override
    {
        const EDBSTS status = s_isText ? DB_STS_SUCCESS : Base::Validate(a_window, a_value);
        return status == DB_STS_SUCCESS
                   ? Db().ValidateStampTextStrings(DbFieldsWith(this->GetId(), a_value))
                   : status;
    }
};
static constexpr DbRules s_part = {.needs = {"stamp"}, .steps = {s_noText}};
using CSTAMPTEXTDATEDELIMITER = CDbStamped<CDbEnum>;
using CSTAMPTEXTDATEFORMAT = CDbStamped<CDbEnum>;
using CSTAMPTEXTINDEXDIGITS = CDbStamped<CDbRange>;
using CSTAMPTEXTINDEXFORMAT = CDbStamped<CDbEnum>;
using CSTAMPTEXTMESSAGE1 = CDbStamped<CDbString>;
using CSTAMPTEXTMESSAGE2 = CDbStamped<CDbString>;
using CSTAMPTEXTMESSAGE3 = CDbStamped<CDbString>;
using CSTAMPTEXTMESSAGE4 = CDbStamped<CDbString>;
using CSTAMPTEXTMESSAGE5 = CDbStamped<CDbString>;
using CSTAMPTEXTMESSAGE6 = CDbStamped<CDbString>;
using CSTAMPTEXTTIMEFORMAT = CDbStamped<CDbEnum>;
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

class CSTAMPTEXTTEMPLATE final : public CDbStamped<CDbString> {
public:
    using CDbStamped::CDbStamped;

    // Limits the text to three lines: removes the codes for further line breaks. Codes that stamp
    // nothing are added at the end, so that the number of codes remains the same.
    std::string Fit(const std::string& a_text) const override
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

    // When a profile is loaded, its codes are stored without a check, so they are corrected here.
    void React(const CDbDatum& a_changed) override
    {
        const std::string codes = GetCurrentStringNoCallback();
        if (&a_changed == this && Fit(codes) != codes) {
            CopyCurrentString(Fit(codes).c_str());
        }
        CDbStamped::React(a_changed);
    }
};
DB_CLASS(STAMPTEXTTEMPLATE,
         {.needs = {"stamp"}, .steps = {s_noText}, .triggers = {DB_ID_STAMPTEXTTEMPLATE}})

// ---- The counter

using CSTAMPCOUNT = CDbCounter;
DB_CLASS(STAMPCOUNT,
         {.needs = {"stampcount"},
          .steps = {{Is(DB_ID_STAMPTEXT_ENUM_ON), DB_ACCESS_READWRITE},
                    Unless(Is(DB_ID_STAMPGRAPHIC_ENUM_ON), DB_ACCESS_READWRITEDISABLED)},
          .triggers = {DB_ID_STAMPTEXTINDEXDIGITS}})
