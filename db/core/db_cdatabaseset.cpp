// Setting, forcing and resetting values: check, store, let the others react.

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbenum.h"
#include "db/core/db_cdbrange.h"
#include "db/core/db_cdbstring.h"
#include "os/base/os_coslog.h"

static EDBSTS CheckNumber(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_SEVERE("Bad a_hdbdatum...");
        return DB_STS_FAILED;
    }
    if (a_datum->GetDataType() != DB_DATATYPE_LONG) {
        OS_LOG_SEVERE("Bad container...");
        return DB_STS_BADCONTAINER;
    }
    return DB_STS_SUCCESS;
}

static CDbString* ToString(CDbDatum* a_datum)
{
    if (a_datum == nullptr || a_datum->GetDataType() != DB_DATATYPE_STRING) {
        OS_LOG_ERROR("Invalid HDBDATUM...");
        return nullptr;
    }
    return static_cast<CDbString*>(a_datum);
}

static bool IsSelectionList(const CDbDatum& a_datum)
{
    return a_datum.GetContainerType() == DB_CONTAINERTYPE_ENUM &&
           static_cast<const CDbEnum&>(a_datum.Twin()).IsSelectionList();
}

// Two time-outs take the nearest value that they can, and still say that it wasn't the wanted one.
static bool Snap(const CDbDatum& a_datum, int* a_value)
{
    if (a_datum.GetId() != DB_ID_ENERGYSTAR && a_datum.GetId() != DB_ID_POWEROFFTIMEOUT) {
        return false;
    }
    const auto& range = static_cast<const CDbRange&>(a_datum.Twin());
    if (*a_value > range.GetMax()) {
        *a_value = range.GetMax();
        OS_LOG_ERROR("SetCurrentLong - '%s' - Snapped Range value down to Maximum: %d...",
                     a_datum.GetName(), *a_value);
    } else if (*a_value < range.GetMin()) {
        *a_value = range.GetMin();
        OS_LOG_ERROR("SetCurrentLong - '%s' - Snapped Range value up to Minimum: %d...",
                     a_datum.GetName(), *a_value);
    }
    return true;
}

EDBSTS CDatabase::SetCurrentLong(CDbDatum* a_datum, int a_value, bool a_isOwnOnly)
{
    EDBSTS status = CheckNumber(a_datum);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    const OsGuard guard(g_dbLock);
    if (a_datum->GetCurrentLong() == a_value && !a_isOwnOnly && !m_isAlwaysSetting &&
        !IsSelectionList(*a_datum)) {
        OS_LOG_DEBUG(">>> CDatabase::SetCurrentLong(%s)...%d (no change, skipping)",
                     a_datum->GetName(), a_value);
        return DB_STS_SUCCESS;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::SetCurrentLong(%s)...%d %d", a_datum->GetName(),
           a_value, a_isOwnOnly);
    status = a_datum->Twin().Validate(a_datum->GetWindow(), a_value);
    if (status != DB_STS_SUCCESS && !Snap(*a_datum, &a_value)) {
        return status;
    }
    a_datum->SetCurrentLong(a_value);
    if (a_isOwnOnly) {
        const CDbPass pass(*a_datum);
        a_datum->Twin().React(*a_datum);
    } else {
        FixCurrentAll(a_datum);
    }
    return status;
}

EDBSTS CDatabase::SetCurrentLongFromId(int a_id, int a_value, bool a_isOwnOnly)
{
    return SetCurrentLong(Find(a_id), a_value, a_isOwnOnly);
}

EDBSTS CDatabase::SetCurrentLongFromIdBin(int a_id, int a_bin, int a_value)
{
    return SetCurrentLong(FindInBin(a_bin, a_id), a_value);
}

EDBSTS CDatabase::ForceCurrentLong(CDbDatum* a_datum, int a_value)
{
    EDBSTS status = CheckNumber(a_datum);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::ForceCurrentLong(%s)", a_datum->GetName());
    const OsGuard guard(g_dbLock);
    status = a_datum->Twin().Validate(a_datum->GetWindow(), a_value);
    if (status == DB_STS_SUCCESS || status == DB_STS_NOTMODIFIABLE) {
        a_datum->SetCurrentLong(a_value);
        FixCurrentAll(a_datum);
    }
    return status;
}

EDBSTS CDatabase::ForceCurrentLongFromId(int a_id, int a_value)
{
    return ForceCurrentLong(Find(a_id), a_value);
}

EDBSTS CDatabase::SetCurrentLongIgnoreAccess(CDbDatum* a_datum, int a_value)
{
    const EDBSTS status = CheckNumber(a_datum);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    const OsGuard guard(g_dbLock);
    const bool isUnchanged = a_datum->GetCurrentLong() == a_value &&
                             !TestDbState(DB_STATE_COMMAND) && !TestDbState(DB_STATE_UI);
    return isUnchanged ? DB_STS_SUCCESS : ForceCurrentLong(a_datum, a_value);
}

EDBSTS CDatabase::ValidateLongFromId(int a_id, int a_value)
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const datum = Find(a_id);
    const EDBSTS status = CheckNumber(datum);
    return status != DB_STS_SUCCESS || datum->GetCurrentLong() == a_value
               ? status
               : datum->Twin().Validate(datum->GetWindow(), a_value);
}

// A text that may not be changed stays, which counts as success.
EDBSTS CDatabase::SetCurrentString(CDbDatum* a_datum, const char* a_text)
{
    const OsGuard guard(g_dbLock);
    CDbString* const datum = ToString(a_datum);
    if (datum == nullptr) {
        return DB_STS_FAILED;
    }
    EDBSTS status = datum->Validate(datum->GetWindow(), a_text);
    if (status == DB_STS_NOTMODIFIABLE) {
        const std::string kept = datum->GetCurrentStringNoCallback();
        if (a_text != nullptr && kept != a_text) {
            OS_LOG_DEBUG("Proposed string value ('%s') denied. Using original value ('%s')...",
                         a_text, kept.c_str());
        }
        status = datum->SetCurrentString(kept.c_str());
    } else if (status == DB_STS_SUCCESS) {
        status = datum->SetCurrentString(a_text);
    }
    if (status == DB_STS_SUCCESS) {
        FixCurrentAll(datum);
    }
    return status;
}

EDBSTS CDatabase::ForceCurrentString(CDbDatum* a_datum, const char* a_text)
{
    const OsGuard guard(g_dbLock);
    CDbString* const datum = ToString(a_datum);
    if (datum == nullptr) {
        return DB_STS_FAILED;
    }
    EDBSTS status = datum->Validate(datum->GetWindow(), a_text);
    if (status == DB_STS_SUCCESS || status == DB_STS_NOTMODIFIABLE) {
        status = datum->SetCurrentString(a_text);
    }
    if (status == DB_STS_SUCCESS) {
        FixCurrentAll(datum);
    }
    return status;
}

// The device's reports come this way: what may be changed is no question for them.
EDBSTS CDatabase::StoreString(int a_id, const char* a_text,
                              EDBSTS (CDbDatum::*a_store)(const char*))
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const datum = Find(a_id);
    if (datum == nullptr) {
        OS_LOG_ERROR("Unsupported id...%d", a_id);
        return DB_STS_FAILED;
    }
    const EDBSTS status = (datum->*a_store)(a_text);
    if (status == DB_STS_SUCCESS) {
        FixCurrentAll(datum);
    }
    return status;
}

EDBSTS CDatabase::SetCurrentStringFromId(int a_id, const char* a_text)
{
    return StoreString(a_id, a_text, &CDbDatum::SetCurrentString);
}

EDBSTS CDatabase::ForceCurrentStringFromId(int a_id, const char* a_text)
{
    return StoreString(a_id, a_text, &CDbDatum::ForceCurrentString);
}

EDBSTS CDatabase::ResetCurrent(CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Invalid hdbdatum...");
        return DB_STS_FAILED;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::ResetCurrent(%s)", a_datum->GetName());
    const OsGuard guard(g_dbLock);
    a_datum->Reset();
    FixCurrentAll(a_datum);
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::ResetCurrentFromId(int a_id)
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const datum = Find(a_id);
    if (datum == nullptr) {
        OS_LOG_ERROR("Unsupported id...%d", a_id);
        return DB_STS_FAILED;
    }
    return ResetCurrent(datum);
}

void CDatabase::FixDefaultReset(CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL");
        return;
    }
    const OsGuard guard(g_dbLock);
    a_datum->FixDefaultReset();
}

EDBSTS CDatabase::SetAccess(CDbDatum* a_datum, EDBACCESS a_access)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return DB_STS_BADARGUMENT;
    }
    a_datum->SetAccess(a_access);
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::SetAccessFromId(int a_id, EDBACCESS a_access)
{
    if (!DbIsId(a_id)) {
        OS_LOG_ERROR("Bad a_edbid...%d", a_id);
        return DB_STS_FAILED;
    }
    const OsGuard guard(g_dbLock);
    const EDBBIN camera = GetBinFromWindowBin(GetWindowBin());
    for (const EDBBIN bin : {DB_BIN_MACHINE, camera}) {
        if (CDbDatum* const datum = CDbDatum::DbDatumFind(GetWindow(), a_id, bin)) {
            return SetAccess(datum, a_access);
        }
    }
    OS_LOG(OS_LOGFLAG_FIND, "edbid not found...%d camera:%d", a_id, camera);
    return DB_STS_FAILED;
}

EDBACCESS CDatabase::GetAccess(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return DB_ACCESS_UNDEFINED;
    }
    const OsGuard guard(g_dbLock);
    return a_datum->GetAccess();
}

EDBACCESS CDatabase::GetAccessFromId(int a_id, int a_bin)
{
    if (a_id == DB_ID_UNDEFINED) {
        return DB_ACCESS_UNDEFINED;
    }
    const CDbDatum* const datum = a_bin == DB_BIN_LAST ? Find(a_id) : FindInBin(a_bin, a_id);
    return datum == nullptr ? DB_ACCESS_UNDEFINED : GetAccess(datum);
}

// What the model doesn't have needs no callback, which is no failure.
EDBSTS CDatabase::RegisterCallback(EDBCALLBACK a_kind, int a_id, int a_bin,
                                   DbCallbackFunction a_function, void* a_context)
{
    const OsGuard guard(g_dbLock);
    if (!IsIdSupported(a_id)) {
        OS_LOG_DEBUG("Skipping RegisterCallback, %d not supported...", a_id);
        return DB_STS_SUCCESS;
    }
    if (DbIsRearBin(a_bin) && !ConfigExists("duplex", DB_CONFIGTARGET_COMMON)) {
        OS_LOG_DEBUG("Skipping RegisterCallback, %d asked for a rear on a simplex device", a_id);
        return DB_STS_SUCCESS;
    }
    // Without a bin it is the machine's.
    CDbDatum* const datum = FindInBin(a_bin == DB_BIN_SEARCH ? DB_BIN_MACHINE : a_bin, a_id);
    if (datum == nullptr) {
        OS_LOG_ERROR("bad a_edbbin or a_edbid...%d %d", a_bin, a_id);
        return DB_STS_BADARGUMENT;
    }
    return datum->RegisterCallback(a_kind, a_function, a_context);
}
