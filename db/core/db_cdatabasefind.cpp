// CDatabase: finds settings, and checks which of them the model supports.

#include <strings.h>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"

// Compares a_name with the names of all settings first, and only then with their names in tasks for
// the device library. This order matters, because "printer" is the name of one setting, and another
// setting is called "printer" in tasks.
DbSetting CDatabase::FindFromName(int a_bin, const char* a_name)
{
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szName is NULL...");
        return {};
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
            return {};
        }
        id = record->id;
    }
    return DbGetSetting(id, a_bin);
}

static bool IsSupportedByAnyCamera(int a_id, int a_firstBin, int a_lastBin, auto a_isAccessAccepted)
{
    const OsGuard guard(g_dbLock);
    for (int bin = a_firstBin; bin <= a_lastBin; ++bin) {
        const CDbDatum* const datum = g_dbSettingTable.Get(0, a_id, bin);
        if (datum != nullptr && datum->IsSupported() && a_isAccessAccepted(datum->GetAccess())) {
            return true;
        }
    }
    return false;
}

static constexpr auto s_anyAccess = [](EDBACCESS) { return true; };

bool CDatabase::IsIdSupported(int a_id)
{
    return IsSupportedByAnyCamera(a_id, DB_BIN_MACHINE, DB_BIN_COLOR_REAR, s_anyAccess);
}

bool CDatabase::IsIdSupportedAndNotHidden(int a_id)
{
    return IsSupportedByAnyCamera(a_id, DB_BIN_MACHINE, DB_BIN_COLOR_REAR, [](EDBACCESS a_access) {
        return a_access != DB_ACCESS_DISABLED && a_access != DB_ACCESS_HIDDEN;
    });
}

bool CDatabase::IsIdColor(int a_id)
{
    return IsSupportedByAnyCamera(a_id, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, s_anyAccess);
}

bool CDatabase::IsIdBitonal(int a_id)
{
    return IsSupportedByAnyCamera(a_id, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, s_anyAccess);
}

EDBID_WINDOW CDatabase::GetWindow()
{
    return static_cast<EDBID_WINDOW>(DbGetSetting(DB_ID_WINDOW).GetNumber());
}

EDBID_WINDOWBIN CDatabase::GetWindowBin()
{
    return static_cast<EDBID_WINDOWBIN>(DbGetSetting(DB_ID_WINDOWBIN).GetNumber());
}

int CDatabase::GetWindowMax() const
{
    const OsGuard guard(g_dbLock);
    return g_dbSettingTable.windowCount;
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

DbLookup2* CDatabase::LookupEdbid(int a_id) { return m_lookup->FindEdbid(a_id); }

DbLookup2* CDatabase::LookupLexicon(const char* a_keyword)
{
    return m_lookup->FindLexicon(a_keyword);
}

DbLookup2* CDatabase::LookupDriverLexicon(const char* a_keyword)
{
    return m_lookup->FindDriverLexicon(a_keyword);
}

void CDatabase::LookupDump(const char* a_fileName)
{
    const OsGuard guard(g_dbLock);
    m_lookup->Dump(a_fileName);
}

void CDatabase::RegisterCallback(EDBCALLBACK a_occasion, int a_id, int a_bin,
                                 DbDeviceCallback* a_callback)
{
    const OsGuard guard(g_dbLock);
    if (!IsIdSupported(a_id)) {
        OS_LOG_DEBUG("Skipping RegisterCallback, %d not supported...", a_id);
        return;
    }
    if (DbIsRearBin(a_bin) && !Config().Exists("duplex")) {
        OS_LOG_DEBUG("Skipping RegisterCallback, %d asked for a rear on a simplex device", a_id);
        return;
    }
    // Callers can also use DB_BIN_SEARCH for a machine setting.
    const DbSetting setting = DbGetSetting(a_id, a_bin == DB_BIN_SEARCH ? DB_BIN_MACHINE : a_bin);
    if (!setting) {
        OS_LOG_ERROR("bad a_edbbin or a_edbid...%d %d", a_bin, a_id);
        return;
    }
    setting->RegisterCallback(a_occasion, a_callback);
}
