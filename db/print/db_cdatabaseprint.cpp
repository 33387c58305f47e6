// CDatabase: creates the texts of the imprinter and of stamps from codes.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/print/db_printfields.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

namespace {

// Log messages for invalid values.
struct LogMessages {
    const char* delimiter;
    const char* date;
    const char* time;
    const char* counter;
    const char* code;
};

} // namespace

static constexpr LogMessages s_printerMessages = {
    .delimiter = "Invalid printer delimiter %d",
    .date = "Invalid printer date format %d",
    .time = "Invalid printer time format %d",
    .counter = "Invalid printer index format %d",
    .code = "Invalid template defined %c",
};
static constexpr LogMessages s_stampMessages = {
    .delimiter = "Invalid Stamp Date delimiter %d",
    .date = "Invalid Stamp date format %d",
    .time = "Invalid Stamp Text time format %d",
    .counter = "Invalid Stamp Text index format %d",
    .code = "Invalid Stamp Text template character found: %c",
};

// ---- Values of the codes

// Delimiters, date formats and time formats. The index is the value of the setting. The character
// '|' in a date stands for the delimiter.
static constexpr const char* s_delimiters[] = {nullptr, "", "/", "-", ".", " "};
static constexpr const char* s_dates[] = {nullptr,    "MM|DD|YYYY", "MM|DD|YY", "DD|MM|YYYY",
                                          "DD|MM|YY", "YYYY|MM|DD", "YY|MM|DD", "DDD",
                                          "YYYY|DDD", "YY|DDD"};
static constexpr const char* s_times[] = {
    "HH:MM",    "HH:mm",       "HH:mm:ss", "HH:mm:ss.xx", "hh:mm",
    "hh:mm:ss", "hh:mm:ss.xx", "hh:mm tt", "hh:mm:ss tt", "hh:mm:ss.xx tt"};

template <size_t Count>
static const char* FindFormatOrLog(const char* const (&a_formats)[Count], int a_index,
                                   const char* a_message)
{
    const char* const text =
        a_index >= 0 && a_index < static_cast<int>(Count) ? a_formats[a_index] : nullptr;
    if (text == nullptr) {
        OS_LOG_ERROR(a_message, a_index);
    }
    return text;
}

static EDBSTS Add(std::string* a_text, const char* a_piece)
{
    if (a_piece != nullptr) {
        *a_text += a_piece;
    }
    return a_piece == nullptr ? DB_STS_BADVALUE : DB_STS_SUCCESS;
}

static EDBSTS AppendDate(std::string* a_line, const DbPrintedText& a_printedText,
                         const LogMessages& a_messages)
{
    const char* const delimiter =
        FindFormatOrLog(s_delimiters, a_printedText.delimiter, a_messages.delimiter);
    const char* const date = FindFormatOrLog(s_dates, a_printedText.dateFormat, a_messages.date);
    if (delimiter == nullptr || date == nullptr) {
        return DB_STS_BADVALUE;
    }
    for (const char* each = date; *each != '\0'; ++each) {
        *a_line += *each == '|' ? std::string(delimiter) : std::string(1, *each);
    }
    return DB_STS_SUCCESS;
}

static EDBSTS AppendCounter(std::string* a_line, const DbPrintedText& a_printedText,
                            const LogMessages& a_messages)
{
    static constexpr const char* zeros[] = {nullptr, "<", "0", "_"};
    const char* const zero =
        FindFormatOrLog(zeros, a_printedText.counterFormat, a_messages.counter);
    if (zero == nullptr) {
        return DB_STS_BADVALUE;
    }
    char digits[128];
    std::snprintf(digits, sizeof(digits), "%0*d", a_printedText.counterDigits,
                  a_printedText.counter);
    std::string counter = digits;
    const size_t leading = std::min(counter.find_first_not_of('0'), counter.size());
    *a_line += counter.replace(0, leading, leading, *zero);
    return DB_STS_SUCCESS;
}

// Appends the part of the text for which a_code stands, such as T for the time. Handles the codes
// that both the imprinter and stamps support.
static EDBSTS AppendValueOfCode(std::string* a_line, char a_code,
                                const DbPrintedText& a_printedText, const LogMessages& a_messages)
{
    switch (a_code) {
    case ' ':
        return Add(a_line, " ");
    case 'Z':
        return DB_STS_SUCCESS;
    case '1':
    case '2':
    case '3':
    case '4':
    case '5':
    case '6':
        return Add(a_line, OsStrOrDefault(a_printedText.messages[a_code - '1']));
    case 'S':
        return AppendCounter(a_line, a_printedText, a_messages);
    case 'T':
        return Add(a_line, FindFormatOrLog(s_times, a_printedText.timeFormat, a_messages.time));
    case 'Y':
        return AppendDate(a_line, a_printedText, a_messages);
    default:
        OS_LOG_ERROR(a_messages.code, a_code);
        return DB_STS_BADVALUE;
    }
}

static char ConvertToUpperCase(char a_code)
{
    return a_code >= 'a' && a_code <= 'z' ? static_cast<char>(a_code - 'a' + 'A') : a_code;
}

static EDBSTS AppendValueOfPrinterCode(std::string* a_line, char a_code,
                                       const DbPrintedText& a_printedText)
{
    const char code = ConvertToUpperCase(a_code);
    switch (code) {
    case '#':
        return DB_STS_SUCCESS;
    case 'A':
    case 'B':
    case 'C':
    case 'D':
        return Add(a_line, OsStrOrDefault(a_printedText.addresses[code - 'A']));
    case 'E':
    case 'F': {
        char index[16];
        std::snprintf(index, sizeof(index), "%9d",
                      code == 'E' ? a_printedText.documentIndex : a_printedText.sheetIndex);
        return Add(a_line, index);
    }
    default:
        return AppendValueOfCode(a_line, code, a_printedText, s_printerMessages);
    }
}

// ---- Complete texts

static int GetMaxCharacters(EDBID a_id)
{
    return static_cast<int>(
        CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE).GetSizetMaxString());
}

EDBSTS CDatabase::ConstructPrinterStrings(std::array<std::string, 4>* a_lines,
                                          const DbPrintedText& a_printedText)
{
    if (a_lines == nullptr) {
        return DB_STS_FAILED;
    }
    const OsGuard guard(g_dbLock);
    if (FindFormatOrLog(s_delimiters, a_printedText.delimiter, s_printerMessages.delimiter) ==
        nullptr) {
        return DB_STS_BADVALUE;
    }
    a_lines->fill({});
    const int length = GetMaxCharacters(DB_ID_PRINTERWRITESEQUENCESTRING);
    // On models with image addresses, a_printedText.codes contains the codes for up to four lines.
    const size_t quarter = IsIdSupported(DB_ID_IMAGEADDRESS) ? length / 4 : 0;
    const std::string_view codes = a_printedText.codes;
    for (size_t place = 0; place < codes.size(); ++place) {
        const size_t line = quarter == 0 ? 0 : std::min(place / quarter, a_lines->size() - 1);
        const EDBSTS status =
            AppendValueOfPrinterCode(&(*a_lines)[line], codes[place], a_printedText);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
    }
    const int maxLength = length >= 80 && length < 250 ? length / 4 : length;
    for (const std::string& line : *a_lines) {
        if (DbCountCharacters(line) > maxLength) {
            OS_LOG_ERROR("Print string exceeds maximum allowed %d.", maxLength);
            SetLastPrinterError("E_EXCEEDSMAXIMUM");
            return DB_STS_BADVALUE;
        }
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::ConvertPrinterSequenceToSimulation(char a_code, std::string* a_text)
{
    if (a_text == nullptr) {
        OS_LOG_SEVERE("a_szSimulation is null...");
        return DB_STS_FAILED;
    }
    const OsGuard guard(g_dbLock);
    if (!Config().Exists("printer") && !Config().Exists("printonimage")) {
        OS_LOG_SEVERE("Printer is not supported");
        return DB_STS_FAILED;
    }
    a_text->clear();
    const char code = ConvertToUpperCase(a_code);
    if ((code == 'E' && !IsIdSupported(DB_ID_INDEXINGDOCUMENT)) ||
        (code == 'F' && !IsIdSupported(DB_ID_INDEXINGSHEET))) {
        OS_LOG_ERROR("Indexing %s not defined...", code == 'E' ? "Document" : "Sheet");
        return DB_STS_FAILED;
    }
    return AppendValueOfPrinterCode(a_text, code, GetImprinterText());
}

EDBSTS CDatabase::ConstructStampTextStrings(std::array<std::string, 3>* a_lines,
                                            const DbPrintedText& a_printedText)
{
    if (a_lines == nullptr) {
        return DB_STS_FAILED;
    }
    if (FindFormatOrLog(s_delimiters, a_printedText.delimiter, s_stampMessages.delimiter) ==
        nullptr) {
        return DB_STS_BADVALUE;
    }
    a_lines->fill({});
    std::string dropped; // collects further lines, which are ignored
    size_t line = 0;
    for (const char* code = a_printedText.codes; *code != '\0'; ++code) {
        if (ConvertToUpperCase(*code) == 'N') {
            ++line;
            continue;
        }
        std::string* const text = line < a_lines->size() ? &(*a_lines)[line] : &dropped;
        const EDBSTS status =
            AppendValueOfCode(text, ConvertToUpperCase(*code), a_printedText, s_stampMessages);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::ValidateStampTextStrings(const DbPrintedText& a_printedText)
{
    const OsGuard guard(g_dbLock);
    if (!Config().Exists("stamp")) {
        OS_LOG_SEVERE("Digital Stamping is not supported");
        return DB_STS_FAILED;
    }
    if (TestDbState(DB_STATE_PROFILE)) {
        return DB_STS_SUCCESS;
    }
    std::array<std::string, 3> lines;
    const EDBSTS status = ConstructStampTextStrings(&lines, a_printedText);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    const int maxLength = GetMaxCharacters(DB_ID_STAMPTEXTTEMPLATE);
    for (size_t line = 0; line < lines.size(); ++line) {
        if (DbCountCharacters(lines[line]) > maxLength) {
            OS_LOG_ERROR("Stamp Text string %zu exceeds maximum length %d.", line, maxLength);
            SetLastPrinterError("E_EXCEEDSMAXIMUM");
            return DB_STS_BADVALUE;
        }
    }
    return DB_STS_SUCCESS;
}

// ---- Current values

template <size_t Count>
static void ReadConsecutiveStrings(std::array<const char*, Count>* a_strings, int a_firstId)
{
    for (size_t i = 0; i < Count; ++i) {
        (*a_strings)[i] = DbGetMachineText(a_firstId + static_cast<int>(i));
    }
}

DbPrintedText CDatabase::GetImprinterText()
{
    DbPrintedText fields = {
        .delimiter = DbGetSetting(DB_ID_PRINTERDATEDELIMITER).GetNumber(),
        .dateFormat = DbGetSetting(DB_ID_PRINTERDATEFORMAT).GetNumber(),
        .timeFormat = DbGetSetting(DB_ID_PRINTERTIMEFORMAT).GetNumber(),
        .counter = DbGetSetting(DB_ID_PRINTERINDEX).GetNumber(),
        .counterDigits = DbGetSetting(DB_ID_PRINTERINDEXDIGITS).GetNumber(),
        .counterFormat = DbGetSetting(DB_ID_PRINTERINDEXFORMAT).GetNumber(),
        .documentIndex = DbGetSetting(DB_ID_INDEXINGDOCUMENT).GetNumber(),
        .sheetIndex = DbGetSetting(DB_ID_INDEXINGSHEET).GetNumber(),
    };
    // Reading the indexes above can call the device. Meanwhile, another thread can change the
    // texts, so get the pointers to the texts last.
    fields.codes = DbGetMachineText(DB_ID_PRINTERWRITESEQUENCESTRING);
    ReadConsecutiveStrings(&fields.messages, DB_ID_PRINTERWRITESEQUENCEMESSAGE1);
    ReadConsecutiveStrings(&fields.addresses, DB_ID_IMAGEADDRESS_A);
    return fields;
}

DbPrintedText CDatabase::GetImageStampText()
{
    DbPrintedText fields = {
        .codes = DbGetMachineText(DB_ID_STAMPTEXTTEMPLATE),
        .delimiter = DbGetSetting(DB_ID_STAMPTEXTDATEDELIMITER).GetNumber(),
        .dateFormat = DbGetSetting(DB_ID_STAMPTEXTDATEFORMAT).GetNumber(),
        .timeFormat = DbGetSetting(DB_ID_STAMPTEXTTIMEFORMAT).GetNumber(),
        .counter = GetStampCounter(),
        .counterDigits = DbGetSetting(DB_ID_STAMPTEXTINDEXDIGITS).GetNumber(),
        .counterFormat = DbGetSetting(DB_ID_STAMPTEXTINDEXFORMAT).GetNumber(),
    };
    ReadConsecutiveStrings(&fields.messages, DB_ID_STAMPTEXTMESSAGE1);
    return fields;
}

// ---- Current values with a new one

static DbPrintedText GetPrintedText(EDBID a_id)
{
    return a_id < DB_ID_STAMPTEXTDATEDELIMITER ? DbGetDatabase().GetImprinterText()
                                               : DbGetDatabase().GetImageStampText();
}

DbPrintedText DbGetPrintedTextAfterChange(EDBID a_id, int a_newValue)
{
    DbPrintedText fields = GetPrintedText(a_id);
    switch (a_id) {
    case DB_ID_PRINTERDATEDELIMITER:
    case DB_ID_STAMPTEXTDATEDELIMITER:
        fields.delimiter = a_newValue;
        break;
    case DB_ID_PRINTERDATEFORMAT:
    case DB_ID_STAMPTEXTDATEFORMAT:
        fields.dateFormat = a_newValue;
        break;
    case DB_ID_PRINTERTIMEFORMAT:
    case DB_ID_STAMPTEXTTIMEFORMAT:
        fields.timeFormat = a_newValue;
        break;
    case DB_ID_PRINTERINDEXDIGITS:
    case DB_ID_STAMPTEXTINDEXDIGITS:
        fields.counterDigits = a_newValue;
        break;
    default:
        fields.counterFormat = a_newValue;
        break;
    }
    return fields;
}

DbPrintedText DbGetPrintedTextAfterChange(EDBID a_id, const char* a_newText)
{
    DbPrintedText fields = GetPrintedText(a_id);
    if (a_id == DB_ID_PRINTERWRITESEQUENCESTRING || a_id == DB_ID_STAMPTEXTTEMPLATE) {
        fields.codes = a_newText;
    } else {
        fields.messages[a_id - (a_id < DB_ID_STAMPTEXTMESSAGE1 ? DB_ID_PRINTERWRITESEQUENCEMESSAGE1
                                                               : DB_ID_STAMPTEXTMESSAGE1)] =
            a_newText;
    }
    return fields;
}

// ---- Reasons for refused values

void CDatabase::SetLastPrinterError(const char* a_label)
{
    const OsGuard guard(g_dbLock);
    const bool isOne = a_label != nullptr && *a_label != '\0';
    m_printerError = isOne ? LabelGet(a_label, "") : "";
}

std::string CDatabase::GetLastPrinterError() const
{
    const OsGuard guard(g_dbLock);
    return m_printerError;
}

void CDatabase::SetLastImageAddressError(const char* a_label)
{
    const OsGuard guard(g_dbLock);
    const bool isOne = a_label != nullptr && *a_label != '\0';
    m_imageAddressError = isOne ? LabelGet(a_label, "???") : "";
}

std::string CDatabase::GetLastImageAddressError() const
{
    const OsGuard guard(g_dbLock);
    return m_imageAddressError;
}
