// CDatabase: determines which values a setting offers on the current scanner model.

#include <algorithm>
#include <string>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

static DbLookup2* GetLookupRecordOrLog(const CDbEnum& a_enum)
{
    if (a_enum.GetLookupRecord() == nullptr) {
        OS_LOG_SEVERE("pdblookup2 is NULL (%d)", a_enum.GetId());
    }
    return a_enum.GetLookupRecord();
}

// Returns the name of the list in which the model specifies the values of a setting.
static std::string GetModelListName(const DbLookup2& a_lookup, const char* a_prefix)
{
    const std::string name =
        *a_lookup.driverLexicon == '\0' ? a_lookup.lexicon : a_lookup.driverLexicon;
    return a_prefix == nullptr ? name : std::string(a_prefix) + "_" + name;
}

void CDatabase::BuildDefaultEnumFromDbConfig(CDbEnum& a_enum, const char* a_prefix,
                                             bool a_isNoneSkipped)
{
    const OsGuard guard(g_dbLock);
    DbLookup2* const lookup = GetLookupRecordOrLog(a_enum);
    if (lookup == nullptr) {
        return;
    }
    a_enum.DeleteAllDefaultItems();
    const std::string key = GetModelListName(*lookup, a_prefix);
    // If the flatbed has its own device library, only offer values that both the feeder and the
    // flatbed support.
    const bool hasFlatbed = Config().Exists("modeldirectoryflatbed");
    for (const char* word = Config().EnumGetFirst(key, DB_CONFIGTARGET_ADF); word != nullptr;
         word = Config().EnumGetNext(key, word, DB_CONFIGTARGET_ADF)) {
        const DbValueNames* const value = CDbLookup::FindLexiconEnum(lookup, word);
        const bool isWanted =
            value != nullptr && !(a_isNoneSkipped && std::string_view(word) == "none") &&
            (!hasFlatbed || Config().EnumExists(key, word, DB_CONFIGTARGET_FLATBED));
        if (isWanted) {
            a_enum.AddDefaultItem(value->value);
        }
    }
    if (a_enum.GetDefaultItemCount() == 0) {
        a_enum.SetAccess(DB_ACCESS_UNDEFINED);
        return;
    }
    a_enum.FixDefaultReset();
    a_enum.SetAccess(DB_ACCESS_READWRITE);
    const int first = a_enum.GetCurrentItem(0);
    if (!a_enum.HasCurrentItem(a_enum.GetDefaultLong())) {
        a_enum.StoreValue(first);
    }
    if (!a_enum.HasDefaultItem(a_enum.GetDefaultLong())) {
        a_enum.SetDefaultLong(first);
    }
}

void CDatabase::FixDefaultEnumFromDbConfig(CDbEnum& a_enum, EDBCONFIGTARGET a_device,
                                           const char* a_prefix)
{
    const OsGuard guard(g_dbLock);
    DbLookup2* const lookup = GetLookupRecordOrLog(a_enum);
    if (lookup == nullptr) {
        return;
    }
    const bool isRearBackground =
        a_enum.GetId() == DB_ID_BACKGROUND && DbIsRearBin(a_enum.GetBin());
    const std::string key =
        isRearBackground ? "backgroundrear" : GetModelListName(*lookup, a_prefix);
    std::vector<int> unsupported;
    for (const int item : a_enum.DefaultList()) {
        const DbValueNames* const value = CDbLookup::FindDbEnum(lookup, item);
        if (value == nullptr) {
            OS_LOG_SEVERE("pdblookupenum is NULL for the Id = %d; Value = %d", a_enum.GetId(),
                          item);
            return;
        }
        if (!Config().EnumExists(key, value->lexicon, a_device)) {
            unsupported.push_back(item);
        }
    }
    for (const int item : unsupported) {
        a_enum.DeleteDefaultItem(item);
    }
    a_enum.FixDefaultReset();
}

void CDatabase::BuildOrderedListFromDbConfig(CDbEnum& a_enum, int a_first, int a_last,
                                             const char* a_listName, EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    DbLookup2* const lookup = GetLookupRecordOrLog(a_enum);
    if (lookup == nullptr) {
        return;
    }
    const int current = a_enum.GetCurrentLong();
    a_enum.DeleteAllDefaultItems();
    for (int item = a_first; item <= a_last; ++item) {
        const DbValueNames* const value = CDbLookup::FindDbEnum(lookup, item);
        if (value != nullptr && Config().EnumExists(a_listName, value->lexicon, a_device)) {
            a_enum.AddDefaultItem(item);
        }
    }
    a_enum.FixDefaultReset();
    if (a_enum.GetCurrentItemCount() > 0) {
        a_enum.StoreValue(a_enum.HasCurrentItem(current) ? current : a_enum.GetCurrentItem(0));
    }
}

std::vector<int> CDatabase::GetModelValues(const CDbEnum& a_enum, const char* a_listName,
                                           EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    std::vector<int> values;
    DbLookup2* const lookup = GetLookupRecordOrLog(a_enum);
    for (const char* word = Config().EnumGetFirst(a_listName, a_device);
         lookup != nullptr && word != nullptr;
         word = Config().EnumGetNext(a_listName, word, a_device)) {
        if (const DbValueNames* const value = CDbLookup::FindLexiconEnum(lookup, word)) {
            values.push_back(value->value);
        }
    }
    return values;
}

// The settings for dropout colors load the colors again when the language changes, because their
// labels depend on it. This function triggers the same reaction.
void CDatabase::ReloadEcdo()
{
    const OsGuard guard(g_dbLock);
    const DbSetting language = DbGetSetting(DB_ID_LANGUAGE);
    if (!language || !IsIdSupported(DB_ID_ECDO)) {
        return;
    }
    const CDbReactionPass pass(*language);
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (const DbSetting ecdo = DbGetSetting(DB_ID_ECDO, bin)) {
            ecdo->ReactToChange(*language);
        }
    }
}

bool CDatabase::IsEcdoMultipleColor(int a_value)
{
    const OsGuard guard(g_dbLock);
    const auto record = std::ranges::find(m_ecdo, a_value, &DbEcdo::value);
    return record != m_ecdo.end() && record->algorithm == "mmcdo";
}
