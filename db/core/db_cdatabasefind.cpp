// From ids, cameras and names to capabilities.

#include <algorithm>
#include <strings.h>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbtable.h"
#include "os/base/os_coslog.h"

static bool IsId(int a_id)
{
    if (!DbIsId(a_id)) {
        OS_LOG_ERROR("Bad a_edbid...%d", a_id);
    }
    return DbIsId(a_id);
}

static CDbDatum* IfSupported(CDbDatum* a_datum)
{
    return a_datum != nullptr && a_datum->IsSupported() ? a_datum : nullptr;
}

// The machine's own, else the camera's.
static CDbDatum* FindEither(int a_window, int a_id, int a_bin)
{
    CDbDatum* const machine = IfSupported(CDbDatum::DbDatumFind(a_window, a_id, DB_BIN_MACHINE));
    CDbDatum* const found =
        machine != nullptr ? machine : IfSupported(CDbDatum::DbDatumFind(a_window, a_id, a_bin));
    if (found == nullptr) {
        OS_LOG(OS_LOGFLAG_FIND, "edbid not found...%d camera:%d", a_id, a_bin);
    }
    return found;
}

CDbDatum* CDatabase::Find(int a_id)
{
    const OsGuard guard(g_dbLock);
    return IsId(a_id) ? FindEither(GetWindow(), a_id, GetBinFromWindowBin(GetWindowBin()))
                      : nullptr;
}

CDbDatum* CDatabase::FindInBin(int a_bin, int a_id)
{
    if (a_bin < DB_BIN_MACHINE || a_bin >= DB_BIN_LAST) {
        OS_LOG_ERROR("Bad a_edbbin...%d %d", a_bin, a_id);
        return nullptr;
    }
    if (!IsId(a_id)) {
        return nullptr;
    }
    const OsGuard guard(g_dbLock);
    CDbDatum* const found = IfSupported(CDbDatum::DbDatumFind(GetWindow(), a_id, a_bin));
    if (found == nullptr) {
        OS_LOG(OS_LOGFLAG_FIND, "edbid not found...%d camera:%d", a_id, a_bin);
    }
    return found;
}

CDbDatum* CDatabase::FindMachineOrBin(int a_bin, int a_id)
{
    if (!DbIsCameraBin(a_bin)) {
        OS_LOG_ERROR("Bad a_edbbin...%d %d", a_bin, a_id);
        return nullptr;
    }
    const OsGuard guard(g_dbLock);
    return IsId(a_id) ? FindEither(GetWindow(), a_id, a_bin) : nullptr;
}

// Programs ask for XRESOLUTION as well as for imageresolutionx. One word, "printer", is both: the
// name counts first.
CDbDatum* CDatabase::FindFromName(int a_bin, const char* a_name)
{
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szName is NULL...");
        return nullptr;
    }
    const OsGuard guard(g_dbLock);
    int id = DB_ID_UNDEFINED + 1;
    while (id < DB_ID_LAST &&
           strcasecmp(CDbDatum::DbDatumFindQuick(0, id, DB_BIN_SEARCH).GetName(), a_name) != 0) {
        ++id;
    }
    if (id == DB_ID_LAST) {
        const DbLookup2* const record = m_lookup->FindLexicon(a_name);
        if (record == nullptr) {
            return nullptr;
        }
        id = record->id;
    }
    return a_bin == DB_BIN_SEARCH ? CDbDatum::DbDatumFind(0, id, a_bin)
                                  : FindEither(GetWindow(), id, a_bin);
}

CDbDatum* CDatabase::FindDirect(int a_bin, int a_id)
{
    if (a_bin < DB_BIN_MACHINE || a_bin >= DB_BIN_LAST) {
        OS_LOG_ERROR("Bad a_edbbin...%d", a_bin);
        return nullptr;
    }
    return IsId(a_id) ? CDbDatum::DbDatumFind(0, a_id, a_bin) : nullptr;
}

CDbDatum* CDatabase::IsAnyWasModified(int a_id)
{
    CDbDatum* const modified = CDbDatum::GetModified();
    return modified != nullptr && modified->GetId() == a_id && DbIsCameraBin(modified->GetBin()) &&
                   FindInBin(modified->GetBin(), a_id) == modified
               ? modified
               : nullptr;
}

static bool IsSupportedFrom(int a_id, int a_firstBin, int a_lastBin, auto a_isWanted)
{
    const OsGuard guard(g_dbLock);
    for (int bin = a_firstBin; bin <= a_lastBin; ++bin) {
        const CDbDatum* const datum = g_dbTable.Get(0, a_id, bin);
        if (datum != nullptr && datum->IsSupported() && a_isWanted(datum->GetAccess())) {
            return true;
        }
    }
    return false;
}

static constexpr auto s_anyAccess = [](EDBACCESS) { return true; };

bool CDatabase::IsIdSupported(int a_id)
{
    return IsSupportedFrom(a_id, DB_BIN_MACHINE, DB_BIN_COLOR_REAR, s_anyAccess);
}

bool CDatabase::IsIdSupportedAndNotHidden(int a_id)
{
    return IsSupportedFrom(a_id, DB_BIN_MACHINE, DB_BIN_COLOR_REAR, [](EDBACCESS a_access) {
        return a_access != DB_ACCESS_DISABLED && a_access != DB_ACCESS_HIDDEN;
    });
}

bool CDatabase::IsIdColor(int a_id)
{
    return IsSupportedFrom(a_id, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, s_anyAccess);
}

bool CDatabase::IsIdBitonal(int a_id)
{
    return IsSupportedFrom(a_id, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, s_anyAccess);
}

static bool IsDatum(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
    }
    return a_datum != nullptr;
}

EDBID CDatabase::GetId(const CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? a_datum->GetId() : DB_ID_UNDEFINED;
}

EDBBIN CDatabase::GetBin(const CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? a_datum->GetBin() : DB_BIN_SEARCH;
}

EDBDATATYPE CDatabase::GetDataType(const CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? a_datum->GetDataType() : EDBDATATYPE{};
}

EDBCONTAINERTYPE CDatabase::GetContainerType(const CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? a_datum->GetContainerType() : EDBCONTAINERTYPE{};
}

EDBCONTAINERTYPE CDatabase::GetContainerTypeFromId(int a_id)
{
    const CDbDatum* const datum = a_id == DB_ID_UNDEFINED ? nullptr : Find(a_id);
    return datum == nullptr ? EDBCONTAINERTYPE{} : datum->GetContainerType();
}

const char* CDatabase::GetName(const CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? a_datum->GetName() : nullptr;
}

const char* CDatabase::GetAccessTag(EDBACCESS a_access)
{
    static constexpr const char* s_words[] = {"undefined", "disabled",  "hidden",
                                              "readonly",  "readwrite", "disabled",
                                              "hidden",    "hidden",    "enabled"};
    if (static_cast<size_t>(a_access) < std::size(s_words)) {
        return s_words[a_access];
    }
    OS_LOG_ERROR("Unrecognized access...%d", a_access);
    return s_words[0];
}

const char* CDatabase::GetContextTag(EDBBIN a_bin)
{
    static constexpr const char* s_words[] = {"bitonalfront", "bitonalrear", "colorfront",
                                              "colorrear"};
    if (DbIsCameraBin(a_bin)) {
        return s_words[a_bin - DB_BIN_BITONAL_FRONT];
    }
    OS_LOG_ERROR("Unrecognized bin...%d", a_bin);
    return "badcamera";
}

bool CDatabase::IsSameList(std::span<const int> a_first, std::span<const int> a_second)
{
    const auto isIn = [](std::span<const int> a_list) {
        return [=](int a_value) { return std::ranges::find(a_list, a_value) != a_list.end(); };
    };
    return a_first.size() == a_second.size() && std::ranges::all_of(a_first, isIn(a_second)) &&
           std::ranges::all_of(a_second, isIn(a_first));
}

int CDatabase::StringContains(std::string_view a_text, char a_character)
{
    return static_cast<int>(std::ranges::count(a_text, a_character));
}

bool CDatabase::IsValueMatch(CDbDatum* a_first, CDbDatum* a_second)
{
    if (!IsDatum(a_first) || !IsDatum(a_second) ||
        a_first->GetDataType() != a_second->GetDataType()) {
        return false;
    }
    return a_first->GetDataType() == DB_DATATYPE_LONG
               ? GetCurrentLong(a_first) == GetCurrentLong(a_second)
               : GetCurrentString(a_first) == GetCurrentString(a_second);
}

DbLookup2* CDatabase::LookupGet(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return nullptr;
    }
    return a_datum->GetLookup();
}

DbLookup2* CDatabase::LookupEdbid(int a_id) { return m_lookup->FindEdbid(a_id); }

DbLookup2* CDatabase::LookupLexicon(const char* a_word) { return m_lookup->FindLexicon(a_word); }

DbLookup2* CDatabase::LookupDriverLexicon(const char* a_word)
{
    return m_lookup->FindDriverLexicon(a_word);
}

DbLookupEnum* CDatabase::LookupDbEnum(DbLookup2* a_record, int a_value)
{
    return CDbLookup::FindDbEnum(a_record, a_value);
}

DbLookupEnum* CDatabase::LookupDbEnumIndex(DbLookup2* a_record, int a_index)
{
    return CDbLookup::FindDbEnumIndex(a_record, a_index);
}

DbLookupEnum* CDatabase::LookupLexiconEnum(DbLookup2* a_record, const char* a_word)
{
    return CDbLookup::FindLexiconEnum(a_record, a_word);
}

void CDatabase::LookupDump(const char* a_name)
{
    const OsGuard guard(g_dbLock);
    m_lookup->Dump(a_name);
}
