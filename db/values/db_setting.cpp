// DbSetting: finds, reads and changes settings.

#include "db/values/db_setting.h"

#include "db/values/db_bins.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

// ---- Find

DbSetting::DbSetting(CDbDatum* a_datum)
    : m_datum(a_datum != nullptr && a_datum->IsSupported() ? a_datum : nullptr)
{
}

CDbDatum& DbSetting::operator*() const
{
    return m_datum == nullptr ? CDbDatum::DbDatumFindQuick(0, DB_ID_UNDEFINED, 0) : *m_datum;
}

static int Current(EDBID a_id)
{
    return CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE).GetCurrentLongNoCallback();
}

DbSetting DbAt(int a_id, int a_bin, int a_window)
{
    if (!DbIsId(a_id)) {
        OS_LOG_ERROR("Bad a_edbid...%d", a_id);
        return {};
    }
    const OsGuard guard(g_dbLock);
    // Machine settings don't depend on a camera or a window, so both arguments are ignored.
    CDbDatum* datum = g_dbTable.Get(0, a_id, DB_BIN_MACHINE);
    if (datum == nullptr) {
        a_bin = a_bin == g_dbCurrent ? DbBinOf(Current(DB_ID_WINDOWBIN)) : a_bin;
        a_window = a_window == g_dbCurrent ? Current(DB_ID_WINDOW) : a_window;
        datum = CDbDatum::DbDatumFind(a_window, a_id, a_bin);
    }
    const DbSetting found(datum);
    if (!found) {
        OS_LOG(OS_LOGFLAG_FIND, "edbid not found...%d camera:%d", a_id, a_bin);
    }
    return found;
}

// ---- Read

EDBACCESS DbSetting::Access() const
{
    const OsGuard guard(g_dbLock);
    return (*this)->GetAccess();
}

int DbSetting::Number(DbOf a_which) const
{
    if (m_datum == nullptr) {
        return 0;
    }
    const OsGuard guard(g_dbLock);
    return a_which == DbOf::NOW    ? m_datum->GetCurrentLong()
           : a_which == DbOf::KEPT ? m_datum->GetCurrentLongNoCallback()
                                   : m_datum->GetDefaultLong();
}

std::string DbSetting::Text(DbOf a_which) const
{
    if (m_datum == nullptr) {
        return {};
    }
    const OsGuard guard(g_dbLock);
    return OsStrOr(a_which == DbOf::NOW    ? m_datum->GetCurrentString()
                   : a_which == DbOf::KEPT ? m_datum->GetCurrentStringNoCallback()
                                           : m_datum->GetDefaultString());
}

// Returns the setting object of the base window, which contains the lists and limits of all
// windows. Returns null if the setting has another type.
template <class Container>
static Container* As(CDbDatum* a_datum, EDBCONTAINERTYPE a_type)
{
    return a_datum != nullptr && a_datum->GetContainerType() == a_type
               ? static_cast<Container*>(&a_datum->Twin())
               : nullptr;
}
static CDbEnum* AsEnum(CDbDatum* a_datum) { return As<CDbEnum>(a_datum, DB_CONTAINERTYPE_ENUM); }
static CDbRange* AsRange(CDbDatum* a_datum)
{
    return As<CDbRange>(a_datum, DB_CONTAINERTYPE_RANGE);
}

std::span<const int> DbSetting::List(DbOf a_which) const
{
    const CDbEnum* const datum = AsEnum(m_datum);
    return datum == nullptr           ? std::span<const int>()
           : a_which == DbOf::DEFAULT ? datum->DefaultList()
                                      : datum->CurrentList();
}

bool DbSetting::Offers(int a_value, DbOf a_which) const
{
    const OsGuard guard(g_dbLock);
    const CDbEnum* const datum = AsEnum(m_datum);
    return datum != nullptr && (a_which == DbOf::DEFAULT ? datum->HasDefaultItem(a_value)
                                                         : datum->HasCurrentItem(a_value));
}

bool DbSetting::IsSelection() const
{
    const OsGuard guard(g_dbLock);
    const CDbEnum* const datum = AsEnum(m_datum);
    return datum != nullptr && datum->IsSelectionList();
}

DbLimits DbSetting::Limits(DbOf a_which) const
{
    const OsGuard guard(g_dbLock);
    const CDbRange* const datum = AsRange(m_datum);
    return datum == nullptr           ? DbLimits()
           : a_which == DbOf::DEFAULT ? datum->GetDefaultLimits()
                                      : datum->GetLimits();
}

const DbLookupEnum* DbSetting::Word(int a_value) const
{
    return m_datum == nullptr ? nullptr : CDbLookup::FindDbEnum(m_datum->GetLookup(), a_value);
}

const DbLookupEnum* DbSetting::Word(const std::string& a_word) const
{
    return m_datum == nullptr ? nullptr : CDbLookup::FindLexiconEnum(m_datum->GetLookup(), a_word);
}

// ---- Change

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

static CDbString* AsString(CDbDatum* a_datum)
{
    if (a_datum == nullptr || a_datum->GetDataType() != DB_DATATYPE_STRING) {
        OS_LOG_ERROR("Invalid HDBDATUM...");
        return nullptr;
    }
    return static_cast<CDbString*>(a_datum);
}

// Moves an invalid value of the two power-saving timeouts to the nearest limit. Returns true for
// these settings. The caller then stores the value, but still returns the error.
static bool Snap(CDbDatum& a_datum, int* a_value)
{
    if (a_datum.GetId() != DB_ID_ENERGYSTAR && a_datum.GetId() != DB_ID_POWEROFFTIMEOUT) {
        return false;
    }
    const DbLimits limits = AsRange(&a_datum)->GetLimits();
    if (*a_value > limits.max) {
        *a_value = limits.max;
        OS_LOG_ERROR("SetCurrentLong - '%s' - Snapped Range value down to Maximum: %d...",
                     a_datum.GetName(), *a_value);
    } else if (*a_value < limits.min) {
        *a_value = limits.min;
        OS_LOG_ERROR("SetCurrentLong - '%s' - Snapped Range value up to Minimum: %d...",
                     a_datum.GetName(), *a_value);
    }
    return true;
}

EDBSTS DbSetting::Set(int a_value) const
{
    EDBSTS status = CheckNumber(m_datum);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    const OsGuard guard(g_dbLock);
    const CDbEnum* const list = AsEnum(m_datum);
    if (m_datum->GetCurrentLong() == a_value && !g_dbTable.isAlwaysSetting &&
        (list == nullptr || !list->IsSelectionList())) {
        OS_LOG_DEBUG(">>> CDatabase::SetCurrentLong(%s)...%d (no change, skipping)",
                     m_datum->GetName(), a_value);
        return DB_STS_SUCCESS;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::SetCurrentLong(%s)...%d %d", m_datum->GetName(),
           a_value, false);
    status = m_datum->Twin().Validate(m_datum->GetWindow(), a_value);
    if (status == DB_STS_NOTMODIFIABLE || (status != DB_STS_SUCCESS && !Snap(*m_datum, &a_value))) {
        return status;
    }
    m_datum->Put(a_value);
    g_dbTable.FixCurrentAll(m_datum);
    return status;
}

void DbSetting::Force(int a_value) const
{
    if (CheckNumber(m_datum) != DB_STS_SUCCESS) {
        return;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::ForceCurrentLong(%s)", m_datum->GetName());
    const OsGuard guard(g_dbLock);
    const EDBSTS status = m_datum->Twin().Validate(m_datum->GetWindow(), a_value);
    if (status == DB_STS_SUCCESS || status == DB_STS_NOTMODIFIABLE) {
        m_datum->Put(a_value);
        g_dbTable.FixCurrentAll(m_datum);
    }
}

EDBSTS DbSetting::Set(const std::string& a_text) const
{
    const OsGuard guard(g_dbLock);
    CDbString* const datum = AsString(m_datum);
    if (datum == nullptr) {
        return DB_STS_FAILED;
    }
    const std::string text = datum->Fit(a_text);
    const EDBSTS status = datum->Validate(datum->GetWindow(), text.c_str());
    if (status == DB_STS_NOTMODIFIABLE) {
        const std::string kept = datum->GetCurrentStringNoCallback();
        if (kept != text) {
            OS_LOG_DEBUG("Proposed string value ('%s') denied. Using original value ('%s')...",
                         text.c_str(), kept.c_str());
        }
        return Force(kept);
    }
    return status == DB_STS_SUCCESS ? Force(text) : status;
}

EDBSTS DbSetting::Force(const std::string& a_text) const
{
    const OsGuard guard(g_dbLock);
    CDbString* const datum = AsString(m_datum);
    const EDBSTS status =
        datum == nullptr ? DB_STS_FAILED : datum->SetCurrentString(a_text.c_str());
    if (status == DB_STS_SUCCESS) {
        g_dbTable.FixCurrentAll(datum);
    }
    return status;
}

EDBSTS DbSetting::SetList(const std::vector<int>& a_values) const
{
    const OsGuard guard(g_dbLock);
    CDbEnum* const datum = AsEnum(m_datum);
    if (datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is not an enumeration...");
        return DB_STS_BADCONTAINER;
    }
    datum->DeleteAllCurrentItems();
    for (const int value : a_values) {
        datum->AddCurrentItem(value);
    }
    return DB_STS_SUCCESS;
}

EDBSTS DbSetting::SetLimits(int a_value, const DbLimits& a_limits) const
{
    const OsGuard guard(g_dbLock);
    CDbRange* const datum = AsRange(m_datum);
    if (datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum not a range...%d", m_datum == nullptr ? 0 : m_datum->GetId());
        return DB_STS_BADARGUMENT;
    }
    const EDBSTS status = datum->SetCurrent(a_value, a_limits.min, a_limits.max, a_limits.step);
    if (status == DB_STS_SUCCESS) {
        g_dbTable.FixCurrentAll(m_datum);
    }
    return status;
}

EDBSTS DbSetting::Reset() const
{
    if (m_datum == nullptr) {
        OS_LOG_ERROR("Invalid hdbdatum...");
        return DB_STS_FAILED;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::ResetCurrent(%s)", m_datum->GetName());
    const OsGuard guard(g_dbLock);
    m_datum->Reset();
    g_dbTable.FixCurrentAll(m_datum);
    return DB_STS_SUCCESS;
}
