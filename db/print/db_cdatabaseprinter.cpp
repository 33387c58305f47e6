// CDatabase: checks whether texts are printed, and adapts the codes of the printed text to the
// indexing format.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/values/db_values.h"

// ---- Printing and stamping

static bool IsPrintingSettingOn(EDBID a_id)
{
    constexpr int on = DB_ID_PRINTERENABLED_ENUM_TRUE; // the same number for all these settings
    return CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE).GetAccess() == DB_ACCESS_READWRITE &&
           DbGetSetting(a_id).GetNumber() == on;
}

bool CDatabase::IsPhysicalPrintingEnabled()
{
    const OsGuard guard(g_dbLock);
    return IsPrintingSettingOn(DB_ID_PRINTERENABLED) && Config().Exists("printer");
}

bool CDatabase::IsDigitalPrintingEnabled()
{
    const OsGuard guard(g_dbLock);
    return (IsPrintingSettingOn(DB_ID_PRINTONIMAGEFRONT) ||
            IsPrintingSettingOn(DB_ID_PRINTONIMAGEREAR)) &&
           Config().Exists("printonimage");
}

bool CDatabase::IsDigitalStampingEnabled()
{
    const OsGuard guard(g_dbLock);
    return DbGetSetting(DB_ID_STAMPTEXT).GetNumber() == DB_ID_STAMPTEXT_ENUM_ON ||
           DbGetSetting(DB_ID_STAMPGRAPHIC).GetNumber() == DB_ID_STAMPGRAPHIC_ENUM_ON;
}

int CDatabase::GetStampCounter()
{
    const OsGuard guard(g_dbLock);
    return DbGetSetting(IsIdSupported(DB_ID_STAMPCOUNT) ? DB_ID_STAMPCOUNT : DB_ID_PRINTERINDEX)
        .GetNumber();
}

bool CDatabase::KeepStampingPreviewImageRear()
{
    const OsGuard guard(g_dbLock);
    return DbGetSetting(DB_ID_STAMPSIDE).GetNumber() == DB_ID_STAMPSIDE_ENUM_REAR &&
           m_scanSource != DB_SCANSOURCE_FLATBED && IsDigitalStampingEnabled() &&
           (DbIsCameraOn(0, DB_BIN_COLOR_REAR) || DbIsCameraOn(0, DB_BIN_BITONAL_REAR));
}

// ---- Codes that print the number of the document or the sheet

static constexpr char s_document = 'E';
static constexpr char s_sheet = 'F';
static constexpr char s_nothing = 'Z';
static constexpr std::string_view s_bothIndexes = "E F"; // the codes for the document and the sheet

static std::string PadCodes(std::string_view a_codes, size_t a_length)
{
    std::string codes(a_codes.substr(0, a_length));
    codes.resize(a_length, s_nothing);
    return codes;
}

// Returns true if the codes print nothing except the number of the document, or the numbers of the
// document and the sheet. Also returns true if they print nothing at all.
static bool HasOnlyIndexCodes(const std::string& a_codes)
{
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"", "E", s_bothIndexes},
        [&](std::string_view a_shape) { return a_codes == PadCodes(a_shape, a_codes.size()); });
}

static std::string RemoveCodes(std::string a_codes, std::string_view a_removed)
{
    const size_t length = a_codes.size();
    std::erase_if(a_codes, [=](char a_code) { return a_removed.find(a_code) != a_removed.npos; });
    return PadCodes(a_codes, length);
}

// Replaces a_replacedCode with s_bothIndexes. Removes codes Z to keep the length: if a_replacedCode
// is E, "EAZZZ" becomes "E FAZ". If there are too few codes Z, only s_bothIndexes remains.
static std::string ReplaceCodeByBothIndexes(const std::string& a_codes, char a_replacedCode,
                                            bool a_isFirstOnly)
{
    std::string codes;
    bool isDone = false;
    for (const char code : a_codes) {
        const bool isReplaced = code == a_replacedCode && !(isDone && a_isFirstOnly);
        codes += isReplaced ? s_bothIndexes : std::string_view(&code, 1);
        isDone = isDone || isReplaced;
    }
    while (isDone && codes.size() > a_codes.size()) {
        const size_t last = codes.rfind(s_nothing);
        isDone = last != codes.npos;
        codes.erase(isDone ? last : 0, 1);
    }
    return isDone ? codes : PadCodes(s_bothIndexes, a_codes.size());
}

static std::string AdaptCodesToIndexingFormat(const std::string& a_codes, int a_indexingFormat)
{
    const bool hasDocument = a_codes.find(s_document) != a_codes.npos;
    const bool hasSheet = a_codes.find(s_sheet) != a_codes.npos;
    const bool isOnlyIndex = HasOnlyIndexCodes(a_codes);
    switch (a_indexingFormat) {
    case DB_ID_INDEXINGFORMAT_ENUM_NONE:
    case DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS:
        return isOnlyIndex ? PadCodes("", a_codes.size()) : RemoveCodes(a_codes, "EF");
    case DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE:
    case DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP: {
        if (hasDocument && !isOnlyIndex) {
            return RemoveCodes(a_codes, "F");
        }
        std::string codes = a_codes;
        if (hasSheet && !isOnlyIndex) {
            std::ranges::replace(codes, s_sheet, s_document);
            return codes;
        }
        const size_t free = codes.find(s_nothing);
        if (isOnlyIndex || free == codes.npos) {
            return PadCodes("E", codes.size());
        }
        codes[free] = s_document;
        return codes;
    }
    case DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE:
        return isOnlyIndex               ? PadCodes(s_bothIndexes, a_codes.size())
               : hasDocument && hasSheet ? a_codes
               : hasDocument             ? ReplaceCodeByBothIndexes(a_codes, s_document, false)
               : hasSheet                ? ReplaceCodeByBothIndexes(a_codes, s_sheet, false)
                                         : ReplaceCodeByBothIndexes(a_codes, s_nothing, true);
    default:
        return a_codes;
    }
}

// Returns the position of the codes for the line that can contain the numbers of the document and
// the sheet. On models with image addresses, this is the last of four lines.
static size_t GetPositionOfIndexCodes(CDatabase& a_database, size_t a_codesLength)
{
    return a_database.IsIdSupported(DB_ID_IMAGEADDRESS) ? a_codesLength / 4 * 3 : 0;
}

static size_t GetMaxCodesLength()
{
    return CDbDatum::DbDatumFindQuick(0, DB_ID_PRINTERWRITESEQUENCESTRING, DB_BIN_MACHINE)
        .GetSizetMaxString();
}

// Returns the value of PRINTERWRITESEQUENCESTRING. On models with image addresses, the value can
// consist of four texts. If it contains only the last text, returns three blank texts and then this
// text.
static std::string GetPrinterCodes(CDatabase& a_database)
{
    const std::string codes = DbGetMachineText(DB_ID_PRINTERWRITESEQUENCESTRING);
    const size_t length = GetMaxCodesLength();
    const size_t place = GetPositionOfIndexCodes(a_database, length);
    const bool isForAll =
        codes.size() <= length - place && DbGetMachineValue(DB_ID_PRINTERIMAGEADDRESSLEVEL) ==
                                              DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_ALLLEVELS;
    return isForAll ? PadCodes(PadCodes("", place) + codes, length) : codes;
}

void CDatabase::UpdatePrintString(int a_indexingFormat)
{
    const OsGuard guard(g_dbLock);
    const std::string before = PadCodes(GetPrinterCodes(*this), GetMaxCodesLength());
    const size_t place = GetPositionOfIndexCodes(*this, before.size());
    const std::string codes = before.substr(0, place) +
                              AdaptCodesToIndexingFormat(before.substr(place), a_indexingFormat);
    if (codes != before) {
        // This can't fail, because the new string isn't too long.
        std::ignore = DbGetSetting(DB_ID_PRINTERWRITESEQUENCESTRING).SetFromScanner(codes);
    }
}

static bool IsOnlyIndexPrinted(CDatabase& a_database)
{
    if (std::string_view(DbGetMachineText(DB_ID_PRINTERWRITESEQUENCESTRING)).empty()) {
        return false; // the user hasn't written the text yet
    }
    const std::string codes = GetPrinterCodes(a_database);
    return codes.size() == GetMaxCodesLength() &&
           HasOnlyIndexCodes(codes.substr(GetPositionOfIndexCodes(a_database, codes.size())));
}

static bool RequiresPrintedIndex(int a_indexingFormat)
{
    return a_indexingFormat == DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE ||
           a_indexingFormat == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE ||
           a_indexingFormat == DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP;
}

static bool HasNoPrintedIndex(int a_indexingFormat)
{
    return a_indexingFormat == DB_ID_INDEXINGFORMAT_ENUM_NONE ||
           a_indexingFormat == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS;
}

void CDatabase::TurnPrintingOnOff(CDbDatum* a_setting, int a_indexingFormat)
{
    const OsGuard guard(g_dbLock);
    if (a_setting == nullptr || a_setting->GetAccess() != DB_ACCESS_READWRITE) {
        return;
    }
    const EDBID id = a_setting->GetId();
    const bool isPhysical = id == DB_ID_PRINTERENABLED;
    const auto isThere = [&] { return Config().Exists(isPhysical ? "printer" : "printonimage"); };
    if (RequiresPrintedIndex(a_indexingFormat)) {
        const bool canTurnOn = isPhysical || id == DB_ID_PRINTONIMAGEFRONT;
        if (canTurnOn && !IsPhysicalPrintingEnabled() && !IsDigitalPrintingEnabled() && isThere()) {
            a_setting->StoreValue(DB_ID_PRINTERENABLED_ENUM_TRUE);
        }
    } else if (HasNoPrintedIndex(a_indexingFormat) && IsPrintingSettingOn(id) &&
               IsOnlyIndexPrinted(*this) && isThere()) {
        a_setting->StoreValue(DB_ID_PRINTERENABLED_ENUM_FALSE);
    }
}
