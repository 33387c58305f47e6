// Cuts the lists of capabilities to what the model supports.

#include <algorithm>
#include <string>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbenum.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

// The lookup record of a list that is to be changed; null, with a line in the log, for any other.
static DbLookup2* LookupOf(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_SEVERE("a_hdbdatum is NULL");
        return nullptr;
    }
    if (a_datum->GetLookup() == nullptr) {
        OS_LOG_SEVERE("pdblookup2 is NULL (%d)", a_datum->GetId());
    }
    return a_datum->GetLookup();
}

// Under which name the model lists a capability's values.
static std::string KeyOf(const DbLookup2& a_lookup, const char* a_prefix)
{
    const std::string name =
        *a_lookup.driverLexicon == '\0' ? a_lookup.lexicon : a_lookup.driverLexicon;
    return a_prefix == nullptr ? name : std::string(a_prefix) + "_" + name;
}

void CDatabase::BuildDefaultEnumFromDbConfig(CDbDatum* a_datum, const char* a_prefix,
                                             bool a_isWithoutNone)
{
    const OsGuard guard(g_dbLock);
    DbLookup2* const lookup = LookupOf(a_datum);
    if (lookup == nullptr) {
        return;
    }
    std::ignore = EnumDeleteAllDefaultItems(a_datum);
    const std::string key = KeyOf(*lookup, a_prefix);
    // The flatbed has to support the same.
    const bool hasFlatbed = ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_COMMON);
    for (const char* word = ConfigEnumGetFirst(key.c_str(), DB_CONFIGTARGET_ADF); word != nullptr;
         word = ConfigEnumGetNext(key.c_str(), word, DB_CONFIGTARGET_ADF)) {
        const DbLookupEnum* const value = CDbLookup::FindLexiconEnum(lookup, word);
        const bool isWanted =
            value != nullptr && !(a_isWithoutNone && std::string_view(word) == "none") &&
            (!hasFlatbed || ConfigEnumExists(key.c_str(), word, DB_CONFIGTARGET_FLATBED));
        if (isWanted) {
            std::ignore = EnumAddDefaultItem(a_datum, value->value); // it is new
        }
    }
    if (EnumGetDefaultItemCount(a_datum) == 0) {
        std::ignore = SetAccess(a_datum, DB_ACCESS_UNDEFINED);
        return;
    }
    FixDefaultReset(a_datum);
    std::ignore = SetAccess(a_datum, DB_ACCESS_READWRITE);
    const int first = EnumGetItem(a_datum, 0);
    if (!EnumHasCurrentItem(a_datum, a_datum->GetDefaultLong())) {
        a_datum->SetCurrentLong(first);
    }
    if (!EnumHasDefaultItem(a_datum, a_datum->GetDefaultLong())) {
        a_datum->Twin().SetDefaultLong(first);
    }
}

void CDatabase::FixDefaultEnumFromDbConfig(CDbDatum* a_datum, EDBCONFIGTARGET a_target,
                                           const char* a_prefix)
{
    const OsGuard guard(g_dbLock);
    DbLookup2* const lookup = LookupOf(a_datum);
    if (lookup == nullptr) {
        return;
    }
    const bool isRearBackground =
        a_datum->GetId() == DB_ID_BACKGROUND && DbIsRearBin(a_datum->GetBin());
    const std::string key = isRearBackground ? "backgroundrear" : KeyOf(*lookup, a_prefix);
    std::vector<int> unsupported;
    for (int index = 0; index < EnumGetDefaultItemCount(a_datum); ++index) {
        const int item = EnumGetDefaultItem(a_datum, index);
        const DbLookupEnum* const value = CDbLookup::FindDbEnum(lookup, item);
        if (value == nullptr) {
            OS_LOG_SEVERE("pdblookupenum is NULL for the Id = %d; Value = %d", a_datum->GetId(),
                          item);
            return;
        }
        if (!ConfigEnumExists(key.c_str(), value->lexicon, a_target)) {
            unsupported.push_back(item);
        }
    }
    for (const int item : unsupported) {
        std::ignore = EnumDeleteDefaultItem(a_datum, item); // it is there
    }
    FixDefaultReset(a_datum);
}

EDBSTS CDatabase::BuildOrderedListFromDbConfig(CDbDatum* a_datum, int a_first, int a_last,
                                               const char* a_key, EDBCONFIGTARGET a_target)
{
    const OsGuard guard(g_dbLock);
    DbLookup2* const lookup = LookupOf(a_datum);
    if (lookup == nullptr) {
        return DB_STS_FAILED;
    }
    const int current = GetCurrentLong(a_datum);
    std::ignore = EnumDeleteAllDefaultItems(a_datum);
    for (int item = a_first; item <= a_last; ++item) {
        const DbLookupEnum* const value = CDbLookup::FindDbEnum(lookup, item);
        if (value != nullptr && ConfigEnumExists(a_key, value->lexicon, a_target)) {
            std::ignore = EnumAddDefaultItem(a_datum, item); // it is new
        }
    }
    FixDefaultReset(a_datum);
    if (EnumGetItemCount(a_datum) > 0) {
        a_datum->SetCurrentLong(EnumHasCurrentItem(a_datum, current) ? current
                                                                     : EnumGetItem(a_datum, 0));
    }
    return DB_STS_SUCCESS;
}

// The colors that are dropped out come from the device, and are listed anew with each language.
void CDatabase::ReloadEcdo()
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const language = Find(DB_ID_LANGUAGE);
    if (language == nullptr || !IsIdSupported(DB_ID_ECDO)) {
        return;
    }
    const CDbPass pass(*language);
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (CDbDatum* const ecdo = FindInBin(bin, DB_ID_ECDO)) {
            ecdo->React(*language);
        }
    }
}

bool CDatabase::IsEcdoMultipleColor(int a_value)
{
    const OsGuard guard(g_dbLock);
    const auto record = std::ranges::find(m_ecdo, a_value, &DbEcdo::value);
    return record != m_ecdo.end() && record->algorithm == "mmcdo";
}
