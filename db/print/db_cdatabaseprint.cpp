// CDatabase: creates the texts of the imprinter and of stamps from codes.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/print/db_printfields.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

namespace {

// The log messages for invalid values. The imprinter and the stamps have different ones.
struct Faults {
    const char* delimiter;
    const char* date;
    const char* time;
    const char* counter;
    const char* code;
};

} // namespace

static constexpr Faults s_printerFaults = {
    .delimiter = "Invalid printer delimiter %d",
    .date = "Invalid printer date format %d",
    .time = "Invalid printer time format %d",
    .counter = "Invalid printer index format %d",
    .code = "Invalid template defined %c",
};
static constexpr Faults s_stampFaults = {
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
static const char* At(const char* const (&a_texts)[Count], int a_value, const char* a_fault)
{
    const char* const text =
        a_value >= 0 && a_value < static_cast<int>(Count) ? a_texts[a_value] : nullptr;
    if (text == nullptr) {
        OS_LOG_ERROR(a_fault, a_value);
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

static EDBSTS AddDate(std::string* a_text, const DbPrintFields& a_fields, const Faults& a_faults)
{
    const char* const delimiter = At(s_delimiters, a_fields.delimiter, a_faults.delimiter);
    const char* const date = At(s_dates, a_fields.dateFormat, a_faults.date);
    if (delimiter == nullptr || date == nullptr) {
        return DB_STS_BADVALUE;
    }
    for (const char* each = date; *each != '\0'; ++each) {
        *a_text += *each == '|' ? std::string(delimiter) : std::string(1, *each);
    }
    return DB_STS_SUCCESS;
}

static EDBSTS AddCounter(std::string* a_text, const DbPrintFields& a_fields, const Faults& a_faults)
{
    static constexpr const char* zeros[] = {nullptr, "<", "0", "_"};
    const char* const zero = At(zeros, a_fields.counterFormat, a_faults.counter);
    if (zero == nullptr) {
        return DB_STS_BADVALUE;
    }
    char digits[128];
    std::snprintf(digits, sizeof(digits), "%0*d", a_fields.counterDigits, a_fields.counter);
    std::string counter = digits;
    const size_t leading = std::min(counter.find_first_not_of('0'), counter.size());
    *a_text += counter.replace(0, leading, leading, *zero);
    return DB_STS_SUCCESS;
}

// Appends the value of a code that both the imprinter and stamps support.
static EDBSTS AddCommon(std::string* a_text, char a_code, const DbPrintFields& a_fields,
                        const Faults& a_faults)
{
    switch (a_code) {
    case ' ':
        return Add(a_text, " ");
    case 'Z':
        return DB_STS_SUCCESS;
    case '1':
    case '2':
    case '3':
    case '4':
    case '5':
    case '6':
        return Add(a_text, OsStrOr(a_fields.messages[a_code - '1']));
    case 'S':
        return AddCounter(a_text, a_fields, a_faults);
    case 'T':
        return Add(a_text, At(s_times, a_fields.timeFormat, a_faults.time));
    case 'Y':
        return AddDate(a_text, a_fields, a_faults);
    default:
        OS_LOG_ERROR(a_faults.code, a_code);
        return DB_STS_BADVALUE;
    }
}

static char Upper(char a_code)
{
    return a_code >= 'a' && a_code <= 'z' ? static_cast<char>(a_code - 'a' + 'A') : a_code;
}

static EDBSTS AddPrinted(std::string* a_text, char a_code, const DbPrintFields& a_fields)
{
    const char code = Upper(a_code);
    switch (code) {
    case '#':
        return DB_STS_SUCCESS;
    case 'A':
    case 'B':
    case 'C':
    case 'D':
        return Add(a_text, OsStrOr(a_fields.addresses[code - 'A']));
    case 'E':
    case 'F': {
        char index[16];
        std::snprintf(index, sizeof(index), "%9d",
                      code == 'E' ? a_fields.documentIndex : a_fields.sheetIndex);
        return Add(a_text, index);
    }
    default:
        return AddCommon(a_text, code, a_fields, s_printerFaults);
    }
}

// ---- Complete texts

static int MaxOf(EDBID a_id)
{
    return static_cast<int>(
        CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE).GetSizetMaxString());
}

EDBSTS CDatabase::ConstructPrinterStrings(std::array<std::string, 4>* a_lines,
                                          const DbPrintFields& a_fields)
{
    if (a_lines == nullptr) {
        return DB_STS_FAILED;
    }
    const OsGuard guard(g_dbLock);
    if (At(s_delimiters, a_fields.delimiter, s_printerFaults.delimiter) == nullptr) {
        return DB_STS_BADVALUE;
    }
    a_lines->fill({});
    const int length = MaxOf(DB_ID_PRINTERWRITESEQUENCESTRING);
    // With image addresses, each quarter of the codes creates a separate line.
    const size_t quarter = IsIdSupported(DB_ID_IMAGEADDRESS) ? length / 4 : 0;
    const std::string_view codes = a_fields.codes;
    for (size_t place = 0; place < codes.size(); ++place) {
        const size_t line = quarter == 0 ? 0 : std::min(place / quarter, a_lines->size() - 1);
        const EDBSTS status = AddPrinted(&(*a_lines)[line], codes[place], a_fields);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
    }
    const int most = length >= 80 && length < 250 ? length / 4 : length;
    for (const std::string& line : *a_lines) {
        if (DbLengthOf(line) > most) {
            OS_LOG_ERROR("Print string exceeds maximum allowed %d.", most);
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
    const char code = Upper(a_code);
    if ((code == 'E' && !IsIdSupported(DB_ID_INDEXINGDOCUMENT)) ||
        (code == 'F' && !IsIdSupported(DB_ID_INDEXINGSHEET))) {
        OS_LOG_ERROR("Indexing %s not defined...", code == 'E' ? "Document" : "Sheet");
        return DB_STS_FAILED;
    }
    return AddPrinted(a_text, code, GetPrinterFields());
}

EDBSTS CDatabase::ConstructStampTextStrings(std::array<std::string, 3>* a_lines,
                                            const DbPrintFields& a_fields)
{
    if (a_lines == nullptr) {
        return DB_STS_FAILED;
    }
    if (At(s_delimiters, a_fields.delimiter, s_stampFaults.delimiter) == nullptr) {
        return DB_STS_BADVALUE;
    }
    a_lines->fill({});
    std::string dropped; // collects further lines, which are ignored
    size_t line = 0;
    for (const char* code = a_fields.codes; *code != '\0'; ++code) {
        if (Upper(*code) == 'N') {
            ++line;
            continue;
        }
        std::string* const text = line < a_lines->size() ? &(*a_lines)[line] : &dropped;
        const EDBSTS status = AddCommon(text, Upper(*code), a_fields, s_stampFaults);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::ValidateStampTextStrings(const DbPrintFields& a_fields)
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
    const EDBSTS status = ConstructStampTextStrings(&lines, a_fields);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    const int most = MaxOf(DB_ID_STAMPTEXTTEMPLATE);
    for (size_t line = 0; line < lines.size(); ++line) {
        if (DbLengthOf(lines[line]) > most) {
            OS_LOG_ERROR("Stamp Text string %zu exceeds maximum length %d.", line, most);
            SetLastPrinterError("E_EXCEEDSMAXIMUM");
            return DB_STS_BADVALUE;
        }
    }
    return DB_STS_SUCCESS;
}

// ---- Current values

template <size_t Count>
static void TakeTexts(std::array<const char*, Count>* a_texts, int a_firstId)
{
    for (size_t i = 0; i < Count; ++i) {
        (*a_texts)[i] = DbText(a_firstId + static_cast<int>(i));
    }
}

DbPrintFields CDatabase::GetPrinterFields()
{
    DbPrintFields fields = {
        .delimiter = DbAt(DB_ID_PRINTERDATEDELIMITER).Number(),
        .dateFormat = DbAt(DB_ID_PRINTERDATEFORMAT).Number(),
        .timeFormat = DbAt(DB_ID_PRINTERTIMEFORMAT).Number(),
        .counter = DbAt(DB_ID_PRINTERINDEX).Number(),
        .counterDigits = DbAt(DB_ID_PRINTERINDEXDIGITS).Number(),
        .counterFormat = DbAt(DB_ID_PRINTERINDEXFORMAT).Number(),
        .documentIndex = DbAt(DB_ID_INDEXINGDOCUMENT).Number(),
        .sheetIndex = DbAt(DB_ID_INDEXINGSHEET).Number(),
    };
    // Reading the indexes can call the device. Other texts may be set during the call, so the
    // pointers to the texts are taken afterwards.
    fields.codes = DbText(DB_ID_PRINTERWRITESEQUENCESTRING);
    TakeTexts(&fields.messages, DB_ID_PRINTERWRITESEQUENCEMESSAGE1);
    TakeTexts(&fields.addresses, DB_ID_IMAGEADDRESS_A);
    return fields;
}

DbPrintFields CDatabase::GetStampFields()
{
    DbPrintFields fields = {
        .codes = DbText(DB_ID_STAMPTEXTTEMPLATE),
        .delimiter = DbAt(DB_ID_STAMPTEXTDATEDELIMITER).Number(),
        .dateFormat = DbAt(DB_ID_STAMPTEXTDATEFORMAT).Number(),
        .timeFormat = DbAt(DB_ID_STAMPTEXTTIMEFORMAT).Number(),
        .counter = GetStampCounter(),
        .counterDigits = DbAt(DB_ID_STAMPTEXTINDEXDIGITS).Number(),
        .counterFormat = DbAt(DB_ID_STAMPTEXTINDEXFORMAT).Number(),
    };
    TakeTexts(&fields.messages, DB_ID_STAMPTEXTMESSAGE1);
    return fields;
}

// ---- Current values with a new one

static DbPrintFields FieldsOf(EDBID a_id)
{
    return a_id < DB_ID_STAMPTEXTDATEDELIMITER ? Db().GetPrinterFields() : Db().GetStampFields();
}

DbPrintFields DbFieldsWith(EDBID a_id, int a_value)
{
    DbPrintFields fields = FieldsOf(a_id);
    switch (a_id) {
    case DB_ID_PRINTERDATEDELIMITER:
    case DB_ID_STAMPTEXTDATEDELIMITER:
        fields.delimiter = a_value;
        break;
    case DB_ID_PRINTERDATEFORMAT:
    case DB_ID_STAMPTEXTDATEFORMAT:
        fields.dateFormat = a_value;
        break;
    case DB_ID_PRINTERTIMEFORMAT:
    case DB_ID_STAMPTEXTTIMEFORMAT:
        fields.timeFormat = a_value;
        break;
    case DB_ID_PRINTERINDEXDIGITS:
    case DB_ID_STAMPTEXTINDEXDIGITS:
        fields.counterDigits = a_value;
        break;
    default:
        fields.counterFormat = a_value;
        break;
    }
    return fields;
}

DbPrintFields DbFieldsWith(EDBID a_id, const char* a_text)
{
    DbPrintFields fields = FieldsOf(a_id);
    if (a_id == DB_ID_PRINTERWRITESEQUENCESTRING || a_id == DB_ID_STAMPTEXTTEMPLATE) {
        fields.codes = a_text;
    } else {
        fields.messages[a_id - (a_id < DB_ID_STAMPTEXTMESSAGE1 ? DB_ID_PRINTERWRITESEQUENCEMESSAGE1
                                                               : DB_ID_STAMPTEXTMESSAGE1)] = a_text;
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
