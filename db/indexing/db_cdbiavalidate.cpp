// CDbIa: checks new image addresses, templates and levels.

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/indexing/db_cdbia.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"

template <class... Args>
static EDBSTS Refuse(const char* a_label, const char* a_reason, Args... a_args)
{
    if constexpr (sizeof...(Args) == 0) {
        OS_LOG_ERROR("%s", a_reason);
    } else {
        OS_LOG_ERROR(a_reason, a_args...);
    }
    Db().SetLastImageAddressError(a_label);
    return DB_STS_BADVALUE;
}

static int LengthOf(const std::string& a_text) { return COsString::SUtf8Len(a_text.c_str()); }

// ---- First address

static std::vector<std::string> UsedFields()
{
    std::vector<std::string> fields;
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        if (*DbText(id) != '\0') {
            fields.emplace_back(DbText(id));
        }
    }
    return fields;
}

// Splits an address at its dots into at most a_count parts. The last part contains the rest of the
// address.
static std::vector<std::string> PartsOf(std::string_view a_address, size_t a_count)
{
    std::vector<std::string> parts;
    while (parts.size() + 1 < a_count && a_address.find('.') != a_address.npos) {
        parts.emplace_back(a_address.substr(0, a_address.find('.')));
        a_address.remove_prefix(parts.back().size() + 1);
    }
    parts.emplace_back(a_address);
    return parts;
}

static EDBSTS ValidateAddress(std::string_view a_address)
{
    const std::vector<std::string> fields = UsedFields();
    const auto dots = static_cast<size_t>(std::ranges::count(a_address, '.'));
    if (dots + 1 > fields.size()) {
        return Refuse("E_IA_TOOMANYDOTS", "All available fields already in use");
    }
    const std::vector<std::string> parts = PartsOf(a_address, fields.size());
    for (size_t i = 0; i < parts.size(); ++i) {
        if (LengthOf(parts[i]) > LengthOf(fields[i])) {
            return Refuse("E_IA_LENGTHTOOLONG", "Length would exceed maximum allowed by template.");
        }
    }
    const auto isPrintable = [](char a_byte) { return a_byte >= ' ' && a_byte <= '~'; };
    const auto isDigit = [](char a_byte) { return a_byte >= '0' && a_byte <= '9'; };
    for (size_t i = 0; i < parts.size(); ++i) {
        if (fields[i][0] == 'F' && !std::ranges::all_of(parts[i], isPrintable)) {
            return Refuse("E_IA_NOTALPHANUMERIC",
                          "Values for this field must be printable characters.");
        }
        if (fields[i][0] != 'F' && !std::ranges::all_of(parts[i], isDigit)) {
            return Refuse("E_IA_NOTDIGIT", "Values for this field must be numeric.");
        }
    }
    return DB_STS_SUCCESS;
}

// ---- Templates of fields

// Checks whether the imprinter's lines are short enough with the new template a_field.
static EDBSTS ValidatePrinted(int a_id, const std::string& a_field)
{
    const CDbDatum& sequence =
        CDbDatum::DbDatumFindQuick(0, DB_ID_PRINTERWRITESEQUENCESTRING, DB_BIN_MACHINE);
    const std::string codes = DbText(DB_ID_PRINTERWRITESEQUENCESTRING);
    const int most = static_cast<int>(sequence.GetSizetMaxString());
    const size_t quarter = most / 4; // each quarter is printed as a separate line
    std::string printed;
    for (size_t i = 0; quarter > 0 && i < codes.size(); ++i) {
        std::string piece = a_field;
        if (codes[i] != 'A' + a_id - DB_ID_IMAGEADDRESS_A &&
            Db().ConvertPrinterSequenceToSimulation(codes[i], &piece) != DB_STS_SUCCESS) {
            piece.clear(); // errors have been logged
        }
        printed += piece;
        if ((i + 1) % quarter != 0) {
            continue;
        }
        if (LengthOf(printed) > most) {
            return Refuse("E_EXCEEDSMAXIMUMPRINTER",
                          "This would exceed the maximum allowed number of characters for printer "
                          "string %d.",
                          most);
        }
        printed.clear();
    }
    return DB_STS_SUCCESS;
}

static EDBSTS ValidateField(const CDbDatum& a_datum, const std::string& a_field)
{
    std::vector<std::string> others;
    int total = LengthOf(a_field);
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        if (id != a_datum.GetId()) {
            others.emplace_back(DbText(id));
            total += LengthOf(others.back());
        }
    }
    const auto hasOther = [&](char a_level) {
        return std::ranges::any_of(
            others, [=](const std::string& a_other) { return a_other.starts_with(a_level); });
    };
    constexpr int dots = 3;
    const int most = static_cast<int>(a_datum.GetSizetMaxString());
    const int mostOfAll =
        static_cast<int>(
            CDbDatum::DbDatumFindQuick(0, DB_ID_IMAGEADDRESS, DB_BIN_MACHINE).GetSizetMaxString()) -
        dots;
    const char* const text = a_field.c_str();
    if (LengthOf(a_field) > most) {
        return Refuse("E_TOOLARGE9", "The field limit is %d characters (%s)", most, text);
    }
    if (total > mostOfAll) {
        return Refuse("E_TOOLARGE27", "The total limit is %d characters", mostOfAll);
    }
    for (const char kind : a_field) {
        if (std::string_view("F123").find(kind) == std::string_view::npos) {
            return Refuse("E_ONLY123F", "1, 2, 3 or F are the only valid entries (%s)", text);
        }
        if (kind != a_field[0]) {
            return Refuse("E_NOMIXING", "1, 2, 3, F cannot be mixed in the same field (%s)", text);
        }
    }
    const bool isLosing2 = a_field.empty() && *a_datum.GetPreviousString() == '2' && hasOther('3');
    if (isLosing2 || (a_field.starts_with('3') && !hasOther('2'))) {
        return Refuse("E_MUSTHAVE3", "To have a level 3 there must be a level 2");
    }
    if (!a_field.empty() && a_field[0] != 'F' && hasOther(a_field[0])) {
        return Refuse("E_ONLYONE123", "Can only have one instance of a level in the Image Address");
    }
    return ValidatePrinted(a_datum.GetId(), a_field);
}

EDBSTS CDbIa::Validate(CDbDatum& a_datum, EDBID_WINDOW, const char* a_text)
{
    const bool isField = IsField(a_datum.GetId());
    if (!isField && a_datum.GetId() != DB_ID_IMAGEADDRESS) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_datum.GetId());
        return DB_STS_FAILED;
    }
    const bool isProfile = CDbDatum::TestDbState(DB_STATE_PROFILE);
    if (IsRelaxed() && !(isField && isProfile)) {
        return DB_STS_SUCCESS;
    }
    if (isField && !a_datum.IsModifiable()) {
        return DB_STS_NOTMODIFIABLE;
    }
    if (a_text == nullptr) {
        return DB_STS_BADVALUE;
    }
    return isProfile ? DB_STS_SUCCESS
           : isField ? ValidateField(a_datum, a_text)
                     : ValidateAddress(a_text);
}

// ---- Levels and patch readers

static EDBSTS ValidateLevel(const CDbDatum& a_datum, int a_value)
{
    const bool isStart = a_datum.GetId() == DB_ID_BATCHSTARTFUNCTION;
    const int level = isStart ? a_value - DB_ID_BATCHSTARTFUNCTION_ENUM_LEVEL1 + 1 : a_value;
    if (level < 2 || CDbIa::HasLevel(level)) {
        return DB_STS_SUCCESS;
    }
    if (isStart) {
        OS_LOG_ERROR("Fail validation to set BatchEndFunction/BatchStartFunction = %d but no "
                     "defined fields in ImageAddress_A,B,C or D",
                     a_value);
        return DB_STS_BADVALUE;
    }
    const std::string name =
        a_datum.GetId() == DB_ID_BATCHLEVEL
            ? "BatchLevel"
            : "LevelToFollow" + std::to_string(a_datum.GetId() - DB_ID_LEVELTOFOLLOW1 + 1);
    return Refuse("E_LEVELTOFOLLOW",
                  "Fail validation to set %s = %d but no defined fields in ImageAddress_A,B,C or D",
                  name.c_str(), a_value);
}

// At least one of the heads that detect patch sheets must remain on.
static EDBSTS ValidateHead(const CDbDatum& a_datum, EDBID_WINDOW a_window, int a_value)
{
    if (a_value == DB_ID_PATCHHEAD1_ENUM_TRUE) {
        return DB_STS_SUCCESS;
    }
    for (const EDBID id :
         {DB_ID_PATCHHEAD1, DB_ID_PATCHHEAD2, DB_ID_PATCHHEAD3, DB_ID_PATCHHEAD4}) {
        if (id != a_datum.GetId() &&
            DbAt(id, a_datum.GetBin(), a_window).Number() == DB_ID_PATCHHEAD1_ENUM_TRUE) {
            return DB_STS_SUCCESS;
        }
    }
    return DB_STS_BADVALUE;
}

EDBSTS CDbIa::Validate(CDbDatum& a_datum, EDBID_WINDOW a_window, int a_value)
{
    const int id = a_datum.GetId();
    const bool isHead = id >= DB_ID_PATCHHEAD1 && id <= DB_ID_PATCHHEAD4;
    const bool isLevel = id == DB_ID_BATCHLEVEL || id == DB_ID_BATCHSTARTFUNCTION ||
                         (id >= DB_ID_LEVELTOFOLLOW1 && id <= DB_ID_LEVELTOFOLLOW3);
    if (!isHead && !isLevel) {
        OS_LOG_ERROR("Unrecognized edbid...%d", id);
        return DB_STS_FAILED;
    }
    if (isLevel && IsRelaxed()) {
        return DB_STS_SUCCESS;
    }
    const EDBSTS status = static_cast<CDbEnum&>(a_datum).CDbEnum::Validate(a_window, a_value);
    return status != DB_STS_SUCCESS ? status
           : isHead                 ? ValidateHead(a_datum, a_window, a_value)
                                    : ValidateLevel(a_datum, a_value);
}
