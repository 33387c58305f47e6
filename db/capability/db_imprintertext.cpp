// Settings for the text that the imprinter prints. A string of codes describes the text: each code
// is a character that stands for a value, such as the date.

#include <algorithm>
#include <chrono>

#include "db/capability/db_imprinterrules.h"
#include "db/indexing/db_cdbia.h"
#include "db/print/db_printfields.h"
#include "os/base/os_coslog.h"

// A setting that determines a part of the text. Validate can refuse a value because the complete
// text would become too long.
template <class Base>
class CDbPrintedTextSetting : public CDbRuleBased<Base> {
public:
    using CDbRuleBased<Base>::CDbRuleBased;
    using Value = std::conditional_t<std::is_base_of_v<CDbString, Base>, const char*, int>;
    using CDbRuleBased<Base>::Validate;
    EDBSTS Validate(EDBID_WINDOW a_window, Value a_value) override
    {
        if (CDbIa::IsValidationOff()) {
            return DB_STS_SUCCESS;
        }
        const EDBSTS status = Base::Validate(a_window, a_value);
        return status == DB_STS_SUCCESS ? ValidateWholeText(a_value) : status;
    }

protected:
    EDBSTS ValidateWholeText(Value a_value) const
    {
        std::array<std::string, 4> lines;
        return DbGetDatabase().ConstructPrinterStrings(
            &lines, DbGetPrintedTextAfterChange(this->GetId(), a_value));
    }
};
static constexpr DbRules s_part = {.alternativeKeys = g_dbAnyPrinter, .accessRules = g_dbPrinting};

// ---- Date and time

using CPRINTERDATEDELIMITER = CDbPrintedTextSetting<CDbEnum>;
using CPRINTERTIMEFORMAT = CDbPrintedTextSetting<CDbEnum>;
DB_CLASS(PRINTERDATEDELIMITER, s_part)
DB_CLASS(PRINTERTIMEFORMAT, {.alternativeKeys = g_dbAnyPrinter,
                             .list = DbListSource::NUMERICAL,
                             .hasExcludableValues = true,
                             .accessRules = g_dbPrinting})

class CPRINTERDATEFORMAT final : public CDbPrintedTextSetting<CDbEnum> {
public:
    using CDbPrintedTextSetting::CDbPrintedTextSetting;
    // A model that doesn't list any formats only supports years with four digits.
    void FixDefault() override
    {
        if (DbGetDatabase().Config().EnumGetFirst("printerdateformat") == nullptr) {
            for (const EDBID_PRINTERDATEFORMAT format :
                 {DB_ID_PRINTERDATEFORMAT_ENUM_MMDDYY, DB_ID_PRINTERDATEFORMAT_ENUM_DDMMYY,
                  DB_ID_PRINTERDATEFORMAT_ENUM_YYMMDD, DB_ID_PRINTERDATEFORMAT_ENUM_YYDDD}) {
                DeleteDefaultItem(format);
            }
            FixDefaultReset();
        }
        CDbPrintedTextSetting::FixDefault();
    }
};
DB_CLASS(PRINTERDATEFORMAT, {.alternativeKeys = g_dbAnyPrinter,
                             .list = DbListSource::NUMERICAL,
                             .isOptional = true,
                             .hasExcludableValues = true,
                             .accessRules = g_dbPrinting})

// Returns the numbers in a_text if it looks like a_pattern, in which 0 stands for any digit.
// Otherwise, the result is empty.
static std::vector<int> ParseNumbers(std::string_view a_text, std::string_view a_pattern)
{
    const auto fits = [](char a_letter, char a_wanted) {
        return a_wanted == '0' ? a_letter >= '0' && a_letter <= '9' : a_letter == a_wanted;
    };
    if (!std::ranges::equal(a_text, a_pattern, fits)) {
        return {};
    }
    std::vector<int> numbers = {0};
    for (const char letter : a_text) {
        if (letter >= '0' && letter <= '9') {
            numbers.back() = numbers.back() * 10 + letter - '0';
        } else {
            numbers.push_back(0);
        }
    }
    return numbers;
}

static bool IsValidDate(std::string_view a_text)
{
    const std::vector<int> numbers = ParseNumbers(a_text, "0000/00/00");
    return !numbers.empty() &&
           std::chrono::year_month_day(std::chrono::year(numbers[0]),
                                       std::chrono::month(static_cast<unsigned>(numbers[1])),
                                       std::chrono::day(static_cast<unsigned>(numbers[2])))
               .ok();
}

static bool IsValidTime(std::string_view a_text)
{
    const std::vector<int> numbers = ParseNumbers(a_text, "00:00");
    return !numbers.empty() && numbers[0] < 24 && numbers[1] < 60;
}

template <bool (*isValid)(std::string_view)>
class CDbDateOrTime final : public CDbRuleBased<CDbString> {
public:
    using CDbRuleBased::CDbRuleBased;
    using CDbRuleBased::Validate;
    EDBSTS Validate(EDBID_WINDOW a_window, const char* a_text) override
    {
        if (TestDbState(DB_STATE_PROFILE)) {
            return DB_STS_SUCCESS;
        }
        const EDBSTS status = CDbRuleBased::Validate(a_window, a_text);
        return status != DB_STS_SUCCESS || *a_text == '\0' || isValid(a_text) ? status
                                                                              : DB_STS_BADVALUE;
    }
};
using CPRINTERDATE = CDbDateOrTime<IsValidDate>;
using CPRINTERTIME = CDbDateOrTime<IsValidTime>;
DB_CLASS(PRINTERDATE, s_part)
DB_CLASS(PRINTERTIME, s_part)

// ---- The counter

using CPRINTERINDEX = CDbPrintedCounter;
using CPRINTERINDEXDIGITS = CDbPrintedTextSetting<CDbRange>;
using CPRINTERINDEXRESETVALUE = CDbPrintedCounter;
DB_CLASS(PRINTERINDEX,
         {.triggers = {DB_ID_INDEXINGFORMAT, DB_ID_PRINTERENABLED, DB_ID_PRINTERINDEXDIGITS,
                       DB_ID_PRINTONIMAGEFRONT, DB_ID_PRINTONIMAGEREAR}})
DB_CLASS(PRINTERINDEXDIGITS, s_part)
DB_RULES(PRINTERINDEXFORMAT, s_part)
DB_CLASS(PRINTERINDEXRESETVALUE, {.limitsName = "printerindexresetvalue",
                                  .accessRules = g_dbPrinting,
                                  .triggers = {DB_ID_PRINTERINDEXDIGITS}})

// Selects when the counter is incremented (PRINTERINDEXINCREMENT) or reset (PRINTERINDEXRESET), for
// example at a certain type of patch sheet. If both settings select the same patch sheet, the
// setting that was changed last keeps it.
class CDbCounterTrigger final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        // This value means "never" in PRINTERINDEXRESET, and "at every sheet" in
        // PRINTERINDEXINCREMENT.
        constexpr int none = DB_ID_PRINTERINDEXRESET_ENUM_NEVER;
        const bool isOther = a_changed.GetId() == DB_ID_PRINTERINDEXRESET ||
                             a_changed.GetId() == DB_ID_PRINTERINDEXINCREMENT;
        if (!isOther) {
            CDbRuleBased::ReactToChange(a_changed);
        } else if (&a_changed != this && GetCurrentLong() != none &&
                   GetCurrentLong() == a_changed.GetCurrentLongNoCallback()) {
            StoreValue(none);
        }
    }
};
static constexpr DbRules s_event = {
    .list = DbListSource::NUMERICAL,
    .hasExcludableValues = true,
    .accessRules = g_dbPrinting,
    .triggers = {DB_ID_PRINTERINDEXINCREMENT, DB_ID_PRINTERINDEXRESET}};
using CPRINTERINDEXINCREMENT = CDbCounterTrigger;
using CPRINTERINDEXRESET = CDbCounterTrigger;
DB_CLASS(PRINTERINDEXINCREMENT, s_event)
DB_CLASS(PRINTERINDEXRESET, s_event)

// ---- Image addresses

// Config() contains this key if the model supports image addresses.
static constexpr const char* s_addresses = "indexingformat_enum_none";
DB_RULES(PRINTERIMAGEADDRESSFORMAT,
         {.requiredKeys = {s_addresses}, .alternativeKeys = g_dbAnyPrinter})
DB_RULES(PRINTERIMAGEADDRESSLEVEL,
         {.requiredKeys = {s_addresses},
          .alternativeKeys = g_dbAnyPrinter,
          .accessRules = {{Not(DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS), DB_ACCESS_READWRITEHIDDEN},
                          g_dbPrintsFront,
                          g_dbPrintsRear,
                          g_dbPrintsNothing,
                          g_dbPrintsNoFlatbed,
                          g_dbPrintsTest}})

// ---- Messages and codes

class CDbPrintedMessage final : public CDbPrintedTextSetting<CDbString> {
public:
    using CDbPrintedTextSetting::CDbPrintedTextSetting;
    using CDbPrintedTextSetting::Validate;
    EDBSTS Validate(EDBID_WINDOW a_window, const char* a_text) override
    {
        const auto maxLength = static_cast<int>(GetSizetMaxString());
        if (!CDbIa::IsValidationOff() && DbCountCharacters(a_text) > maxLength) {
            OS_LOG_ERROR("Length would exceed maximum allowed %d characters by message.",
                         maxLength);
            DbGetDatabase().SetLastPrinterError("E_EXCEEDSMAXIMUM");
        }
        return CDbPrintedTextSetting::Validate(a_window, a_text);
    }
};
using CPRINTERWRITESEQUENCEMESSAGE1 = CDbPrintedMessage;
using CPRINTERWRITESEQUENCEMESSAGE2 = CDbPrintedMessage;
using CPRINTERWRITESEQUENCEMESSAGE3 = CDbPrintedMessage;
using CPRINTERWRITESEQUENCEMESSAGE4 = CDbPrintedMessage;
using CPRINTERWRITESEQUENCEMESSAGE5 = CDbPrintedMessage;
using CPRINTERWRITESEQUENCEMESSAGE6 = CDbPrintedMessage;
DB_CLASS(PRINTERWRITESEQUENCEMESSAGE1, s_part)
DB_CLASS(PRINTERWRITESEQUENCEMESSAGE2, s_part)
DB_CLASS(PRINTERWRITESEQUENCEMESSAGE3, s_part)
DB_CLASS(PRINTERWRITESEQUENCEMESSAGE4, s_part)
DB_CLASS(PRINTERWRITESEQUENCEMESSAGE5, s_part)
DB_CLASS(PRINTERWRITESEQUENCEMESSAGE6, s_part)

// The parts from which users can compose the printed text, such as the date. If the model doesn't
// support image addresses, the parts that contain an image address aren't offered.
class CPRINTERWRITESEQUENCE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void FixDefault() override
    {
        CDbRuleBased::FixDefault();
        if (DbGetDatabase().GetDbIa() != nullptr) {
            return;
        }
        for (const EDBID_PRINTERWRITESEQUENCE item :
             {DB_ID_PRINTERWRITESEQUENCE_ENUM_FULLIAALLDELIMITERS,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_FULLIANODELIMITERS,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_FULLIAFIXEDDELIMITERS,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_FIXEDIA, DB_ID_PRINTERWRITESEQUENCE_ENUM_INDEXIA,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_CURRENTLEVELIA,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESSA,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESSB,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESSC,
              DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESSD}) {
            DeleteDefaultItem(item);
        }
        FixDefaultReset();
    }
};
DB_CLASS(PRINTERWRITESEQUENCE, s_part)

// The printed text as a string of codes, such as Y for the date. Some models can print a different
// text for each level of the image address. On these models, the value consists of four texts with
// the same length. The first three are for the levels 1 to 3. The last one is used for all sheets
// if PRINTERIMAGEADDRESSLEVEL is "alllevels".
class CPRINTERWRITESEQUENCESTRING final : public CDbPrintedTextSetting<CDbString> {
public:
    using CDbPrintedTextSetting::CDbPrintedTextSetting;

    using CDbPrintedTextSetting::Validate;
    // Accepts a valid text even while printing is turned off.
    EDBSTS Validate(EDBID_WINDOW, const char* a_text) override
    {
        return CDbIa::IsValidationOff() ? DB_STS_SUCCESS : ValidateWholeText(a_text);
    }

    std::string NormalizeValue(const std::string& a_text) const override
    {
        if (a_text.size() > GetSizetMaxString()) {
            OS_LOG_DEBUG("Exceeds the limit of %zu unique 'items' in a print string...",
                         GetSizetMaxString());
        }
        return a_text.substr(0, GetSizetMaxString());
    }

    void FixDefault() override
    {
        CDbPrintedTextSetting::FixDefault();
        if (HasTextForEachLevel() && DbGetDatabase().GetDbIa() == nullptr) {
            const std::string one = std::string(GetDefaultString()).substr(0, s_codesPerText);
            SetSizetMaxString(s_codesPerText);
            std::ignore = SetDefaultString(one.c_str()); // can't fail
            FixDefaultReset();
        }
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (a_changed.GetId() == DB_ID_INDEXINGFORMAT && !TestDbState(DB_STATE_PROFILE)) {
            DbGetDatabase().UpdatePrintString(a_changed.GetCurrentLongNoCallback());
        }
        if (&a_changed == this) {
            AdaptCodesToModel();
        } else {
            CDbPrintedTextSetting::ReactToChange(a_changed);
        }
        if (CDbIa* const rules = DbGetDatabase().GetDbIa()) {
            rules->ReactToChange(*this, a_changed);
        }
    }

    using CDbPrintedTextSetting::MakeXml;
    void MakeXml(const char* a_text, EDBDEVICEDATA a_devices) override
    {
        const std::string_view codes = a_text;
        if (!DbGetDatabase().IsIdSupported(DB_ID_IMAGEADDRESS)) {
            AddElementToSetupTask(a_text, a_devices, "printerwritesequence1");
            return;
        }
        const bool isForAll = DbGetSetting(DB_ID_PRINTERIMAGEADDRESSLEVEL).GetNumber() ==
                              DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_ALLLEVELS;
        if (!HasTextForEachLevel()) {
            OS_LOG_SEVERE("%s", isForAll ? "Unsupported write sequence..."
                                         : "Unsupported write sequence length...");
            return;
        }
        static constexpr const char* s_elements[] = {
            "printerwritesequence1", "printerwritesequence2", "printerwritesequence3"};
        // The position of the text that applies to all levels of the image address. It is the last
        // of four texts, or the only one.
        const size_t forAll = codes.size() > s_codesPerText ? 3 : 0;
        for (size_t i = 0; i < std::size(s_elements); ++i) {
            const size_t place = std::min((isForAll ? forAll : i) * s_codesPerText, codes.size());
            AddElementToSetupTask(std::string(codes.substr(place, s_codesPerText)).c_str(),
                                  a_devices, s_elements[i]);
        }
    }

private:
    static constexpr size_t s_codesPerText = 40;
    static bool HasTextForEachLevel()
    {
        return DbGetDatabase().Config().Exists("iawritesequence160");
    }

    // Converts a value that was saved with another model. Values are longer on models that can
    // print several texts.
    void AdaptCodesToModel()
    {
        const OsGuard guard(g_dbLock); // required by DbSetting::GetValueList
        const std::string codes = GetCurrentStringNoCallback();
        const size_t maxLength = GetSizetMaxString();
        const size_t count =
            DbGetDatabase().IsIdSupported(DB_ID_IMAGEADDRESS)
                ? std::max<size_t>(
                      DbGetSetting(DB_ID_PRINTERIMAGEADDRESSLEVEL).GetValueList().size(), 1)
                : 1;
        const size_t length = maxLength / count;
        // If each level of the image address has its own text, a single text is the one for level
        // 1, and is already in the right place.
        const bool isForAll = Is(DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_ALLLEVELS).IsTrueFor(*this);
        if (isForAll && codes.size() < maxLength && codes.size() == length) {
            OS_LOG_DEBUG("Convert print string from non-IA to IA. before: %s", codes.c_str());
            CopyCurrentString((std::string((count - 1) * length, 'Z') + codes).c_str());
            OS_LOG_DEBUG("Convert print string from non-IA to IA. afer: %s",
                         GetCurrentStringNoCallback());
        } else if (codes.size() > maxLength && length != 0 && codes.size() % length == 0) {
            OS_LOG_DEBUG("Convert print string from IA to non-IA. before: %s", codes.c_str());
            std::string last = codes.substr(codes.size() - length);
            if (last.find_first_of("ABCD") != last.npos) {
                OS_LOG_SEVERE("Printer string has IA fields, so it has been cleared");
                last.assign(length, 'Z');
            }
            CopyCurrentString(last.c_str());
            OS_LOG_DEBUG("Convert print string from IA to non-IA. afer: %s",
                         GetCurrentStringNoCallback());
        }
    }
};
DB_CLASS(PRINTERWRITESEQUENCESTRING,
         {.alternativeKeys = g_dbAnyPrinter,
          .accessRules = g_dbPrinting,
          .triggers = {DB_ID_PRINTERWRITESEQUENCESTRING, DB_ID_IMAGEADDRESSTEMPLATES,
                       DB_ID_INDEXINGFORMAT}})

DB_PLAIN(PRINTERMODE)
