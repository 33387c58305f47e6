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

template <class... Args>
static EDBSTS LogAndRefuse(const char* a_label, const char* a_reason, Args... a_args)
{
    if constexpr (sizeof...(Args) == 0) {
        OS_LOG_ERROR("%s", a_reason);
    } else {
        OS_LOG_ERROR(a_reason, a_args...);
    }
    DbGetDatabase().SetLastImageAddressError(a_label);
    return DB_STS_BADVALUE;
}

// ---- First address

static std::vector<std::string> GetUsedFieldTemplates()
{
    std::vector<std::string> fields;
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        if (*DbGetMachineText(id) != '\0') {
            fields.emplace_back(DbGetMachineText(id));
        }
    }
    return fields;
}

// Splits an address at its dots into at most a_maxCount parts. The last part contains the rest of
// the address.
static std::vector<std::string> SplitAddress(std::string_view a_address, size_t a_maxCount)
{
    std::vector<std::string> parts;
    while (parts.size() + 1 < a_maxCount && a_address.find('.') != a_address.npos) {
        parts.emplace_back(a_address.substr(0, a_address.find('.')));
        a_address.remove_prefix(parts.back().size() + 1);
    }
    parts.emplace_back(a_address);
    return parts;
}

static EDBSTS ValidateAddress(std::string_view a_address)
{
    const std::vector<std::string> fields = GetUsedFieldTemplates();
    const auto dots = static_cast<size_t>(std::ranges::count(a_address, '.'));
    if (dots + 1 > fields.size()) {
        return LogAndRefuse("E_IA_TOOMANYDOTS", "All available fields already in use");
    }
    const std::vector<std::string> parts = SplitAddress(a_address, fields.size());
    for (size_t i = 0; i < parts.size(); ++i) {
        if (DbCountCharacters(parts[i]) > DbCountCharacters(fields[i])) {
            return LogAndRefuse("E_IA_LENGTHTOOLONG",
                                "Length would exceed maximum allowed by template.");
        }
    }
    const auto isPrintable = [](char a_byte) { return a_byte >= ' ' && a_byte <= '~'; };
    const auto isDigit = [](char a_byte) { return a_byte >= '0' && a_byte <= '9'; };
    for (size_t i = 0; i < parts.size(); ++i) {
        if (fields[i][0] == 'F' && !std::ranges::all_of(parts[i], isPrintable)) {
            return LogAndRefuse("E_IA_NOTALPHANUMERIC",
                                "Values for this field must be printable characters.");
        }
        if (fields[i][0] != 'F' && !std::ranges::all_of(parts[i], isDigit)) {
            return LogAndRefuse("E_IA_NOTDIGIT", "Values for this field must be numeric.");
        }
    }
    return DB_STS_SUCCESS;
}

// ---- Templates of fields

// The imprinter can print the fields of an image address. Returns an error if a printed line would
// become too long with the new template of a field.
static EDBSTS ValidatePrintedLength(int a_fieldId, const std::string& a_fieldTemplate)
{
    const CDbDatum& sequence =
        CDbDatum::DbDatumFindQuick(0, DB_ID_PRINTERWRITESEQUENCESTRING, DB_BIN_MACHINE);
    const std::string codes = DbGetMachineText(DB_ID_PRINTERWRITESEQUENCESTRING);
    const int maxLength = static_cast<int>(sequence.GetSizetMaxString());
    const size_t quarter = maxLength / 4; // each quarter is printed as a separate line
    std::string printed;
    for (size_t i = 0; quarter > 0 && i < codes.size(); ++i) {
        std::string piece = a_fieldTemplate;
        if (codes[i] != 'A' + a_fieldId - DB_ID_IMAGEADDRESS_A &&
            DbGetDatabase().ConvertPrinterSequenceToSimulation(codes[i], &piece) !=
                DB_STS_SUCCESS) {
            piece.clear(); // errors have been logged
        }
        printed += piece;
        if ((i + 1) % quarter != 0) {
            continue;
        }
        if (DbCountCharacters(printed) > maxLength) {
            return LogAndRefuse(
                "E_EXCEEDSMAXIMUMPRINTER",
                "This would exceed the maximum allowed number of characters for printer "
                "string %d.",
                maxLength);
        }
        printed.clear();
    }
    return DB_STS_SUCCESS;
}

static EDBSTS ValidateFieldTemplate(const CDbDatum& a_setting, const std::string& a_fieldTemplate)
{
    std::vector<std::string> others;
    int total = DbCountCharacters(a_fieldTemplate);
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        if (id != a_setting.GetId()) {
            others.emplace_back(DbGetMachineText(id));
            total += DbCountCharacters(others.back());
        }
    }
    const auto hasOther = [&](char a_level) {
        return std::ranges::any_of(
            others, [=](const std::string& a_other) { return a_other.starts_with(a_level); });
    };
    constexpr int dots = 3;
    const int maxLength = static_cast<int>(a_setting.GetSizetMaxString());
    const int mostOfAll =
        static_cast<int>(
            CDbDatum::DbDatumFindQuick(0, DB_ID_IMAGEADDRESS, DB_BIN_MACHINE).GetSizetMaxString()) -
        dots;
    const char* const text = a_fieldTemplate.c_str();
    if (DbCountCharacters(a_fieldTemplate) > maxLength) {
        return LogAndRefuse("E_TOOLARGE9", "The field limit is %d characters (%s)", maxLength,
                            text);
    }
    if (total > mostOfAll) {
        return LogAndRefuse("E_TOOLARGE27", "The total limit is %d characters", mostOfAll);
    }
    for (const char kind : a_fieldTemplate) {
        if (std::string_view("F123").find(kind) == std::string_view::npos) {
            return LogAndRefuse("E_ONLY123F", "1, 2, 3 or F are the only valid entries (%s)", text);
        }
        if (kind != a_fieldTemplate[0]) {
            return LogAndRefuse("E_NOMIXING", "1, 2, 3, F cannot be mixed in the same field (%s)",
                                text);
        }
    }
    const bool isLosing2 =
        a_fieldTemplate.empty() && *a_setting.GetPreviousString() == '2' && hasOther('3');
    if (isLosing2 || (a_fieldTemplate.starts_with('3') && !hasOther('2'))) {
        return LogAndRefuse("E_MUSTHAVE3", "To have a level 3 there must be a level 2");
    }
    if (!a_fieldTemplate.empty() && a_fieldTemplate[0] != 'F' && hasOther(a_fieldTemplate[0])) {
        return LogAndRefuse("E_ONLYONE123",
                            "Can only have one instance of a level in the Image Address");
    }
    return ValidatePrintedLength(a_setting.GetId(), a_fieldTemplate);
}

EDBSTS CDbIa::Validate(CDbDatum& a_setting, EDBID_WINDOW, const char* a_text)
{
    const bool isField = IsField(a_setting.GetId());
    if (!isField && a_setting.GetId() != DB_ID_IMAGEADDRESS) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_setting.GetId());
        return DB_STS_FAILED;
    }
    const bool isProfile = CDbDatum::TestDbState(DB_STATE_PROFILE);
    if (IsValidationOff() && !(isField && isProfile)) {
        return DB_STS_SUCCESS;
    }
    if (isField && !a_setting.IsModifiable()) {
        return DB_STS_NOTMODIFIABLE;
    }
    if (a_text == nullptr) {
        return DB_STS_BADVALUE;
    }
    return isProfile ? DB_STS_SUCCESS
           : isField ? ValidateFieldTemplate(a_setting, a_text)
                     : ValidateAddress(a_text);
}

// ---- Levels and patch readers

static EDBSTS ValidateLevel(const CDbDatum& a_setting, int a_value)
{
    const bool isStart = a_setting.GetId() == DB_ID_BATCHSTARTFUNCTION;
    const int level = isStart ? a_value - DB_ID_BATCHSTARTFUNCTION_ENUM_LEVEL1 + 1 : a_value;
    if (level < 2 || CDbIa::IsLevelCounted(level)) {
        return DB_STS_SUCCESS;
    }
    if (isStart) {
        OS_LOG_ERROR("Fail validation to set BatchEndFunction/BatchStartFunction = %d but no "
                     "defined fields in ImageAddress_A,B,C or D",
                     a_value);
        return DB_STS_BADVALUE;
    }
    const std::string name =
        a_setting.GetId() == DB_ID_BATCHLEVEL
            ? "BatchLevel"
            : "LevelToFollow" + std::to_string(a_setting.GetId() - DB_ID_LEVELTOFOLLOW1 + 1);
    return LogAndRefuse(
        "E_LEVELTOFOLLOW",
        "Fail validation to set %s = %d but no defined fields in ImageAddress_A,B,C or D",
        name.c_str(), a_value);
}

// At least one of the heads that detect patch sheets must remain on.
static EDBSTS ValidatePatchHead(const CDbDatum& a_setting, EDBID_WINDOW a_window, int a_value)
{
    if (a_value == DB_ID_PATCHHEAD1_ENUM_TRUE) {
        return DB_STS_SUCCESS;
    }
    for (const EDBID id :
         {DB_ID_PATCHHEAD1, DB_ID_PATCHHEAD2, DB_ID_PATCHHEAD3, DB_ID_PATCHHEAD4}) {
        if (id != a_setting.GetId() && DbGetSetting(id, a_setting.GetBin(), a_window).GetNumber() ==
                                           DB_ID_PATCHHEAD1_ENUM_TRUE) {
            return DB_STS_SUCCESS;
        }
    }
    return DB_STS_BADVALUE;
}

EDBSTS CDbIa::Validate(CDbDatum& a_setting, EDBID_WINDOW a_window, int a_value)
{
    const int id = a_setting.GetId();
    const bool isHead = id >= DB_ID_PATCHHEAD1 && id <= DB_ID_PATCHHEAD4;
    const bool isLevel = id == DB_ID_BATCHLEVEL || id == DB_ID_BATCHSTARTFUNCTION ||
                         (id >= DB_ID_LEVELTOFOLLOW1 && id <= DB_ID_LEVELTOFOLLOW3);
    if (!isHead && !isLevel) {
        OS_LOG_ERROR("Unrecognized edbid...%d", id);
        return DB_STS_FAILED;
    }
    if (isLevel && IsValidationOff()) {
        return DB_STS_SUCCESS;
    }
    const EDBSTS status = static_cast<CDbEnum&>(a_setting).CDbEnum::Validate(a_window, a_value);
    return status != DB_STS_SUCCESS ? status
           : isHead                 ? ValidatePatchHead(a_setting, a_window, a_value)
                                    : ValidateLevel(a_setting, a_value);
}
