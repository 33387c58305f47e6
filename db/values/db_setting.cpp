// DbSetting: finds, reads and changes settings.

#include "db/values/db_setting.h"

#include "db/values/db_bins.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

// ---- Find

DbSetting::DbSetting(CDbDatum* a_setting)
    : m_object(a_setting != nullptr && a_setting->IsSupported() ? a_setting : nullptr)
{
}

CDbDatum& DbSetting::operator*() const
{
    return m_object == nullptr ? CDbDatum::DbDatumFindQuick(0, DB_ID_UNDEFINED, 0) : *m_object;
}

static int GetCurrentNumber(EDBID a_id)
{
    return CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE).GetCurrentLongNoCallback();
}

DbSetting DbGetSetting(int a_id, int a_bin, int a_window)
{
    if (!DbIsSettingId(a_id)) {
        OS_LOG_ERROR("Bad a_edbid...%d", a_id);
        return {};
    }
    const OsGuard guard(g_dbLock);
    // For machine settings, ignore a_bin and a_window.
    CDbDatum* datum = g_dbSettingTable.Get(0, a_id, DB_BIN_MACHINE);
    if (datum == nullptr) {
        a_bin = a_bin == g_dbCurrentCameraOrWindow ? DbGetBin(GetCurrentNumber(DB_ID_WINDOWBIN))
                                                   : a_bin;
        a_window =
            a_window == g_dbCurrentCameraOrWindow ? GetCurrentNumber(DB_ID_WINDOW) : a_window;
        datum = CDbDatum::DbDatumFind(a_window, a_id, a_bin);
    }
    const DbSetting found(datum);
    if (!found) {
        OS_LOG(OS_LOGFLAG_FIND, "edbid not found...%d camera:%d", a_id, a_bin);
    }
    return found;
}

// ---- Read

EDBACCESS DbSetting::GetAccess() const
{
    const OsGuard guard(g_dbLock);
    return (*this)->GetAccess();
}

int DbSetting::GetNumber(DbValueKind a_kind) const
{
    if (m_object == nullptr) {
        return 0;
    }
    const OsGuard guard(g_dbLock);
    return a_kind == DbValueKind::CURRENT  ? m_object->GetCurrentLong()
           : a_kind == DbValueKind::STORED ? m_object->GetCurrentLongNoCallback()
                                           : m_object->GetDefaultLong();
}

std::string DbSetting::GetString(DbValueKind a_kind) const
{
    if (m_object == nullptr) {
        return {};
    }
    const OsGuard guard(g_dbLock);
    return OsStrOrDefault(a_kind == DbValueKind::CURRENT  ? m_object->GetCurrentString()
                          : a_kind == DbValueKind::STORED ? m_object->GetCurrentStringNoCallback()
                                                          : m_object->GetDefaultString());
}

// Returns the setting object of the base window, which contains the lists and limits of all
// windows. Returns null if the setting has another type.
template <class Container>
static Container* CastToContainer(CDbDatum* a_setting, EDBCONTAINERTYPE a_type)
{
    return a_setting != nullptr && a_setting->GetContainerType() == a_type
               ? static_cast<Container*>(&a_setting->GetBaseWindowObject())
               : nullptr;
}
static CDbEnum* CastToEnum(CDbDatum* a_setting)
{
    return CastToContainer<CDbEnum>(a_setting, DB_CONTAINERTYPE_ENUM);
}
static CDbRange* CastToRange(CDbDatum* a_setting)
{
    return CastToContainer<CDbRange>(a_setting, DB_CONTAINERTYPE_RANGE);
}

std::span<const int> DbSetting::GetValueList(DbValueKind a_kind) const
{
    const CDbEnum* const datum = CastToEnum(m_object);
    return datum == nullptr                 ? std::span<const int>()
           : a_kind == DbValueKind::DEFAULT ? datum->DefaultList()
                                            : datum->CurrentList();
}

bool DbSetting::ListContains(int a_value, DbValueKind a_kind) const
{
    const OsGuard guard(g_dbLock);
    const CDbEnum* const datum = CastToEnum(m_object);
    return datum != nullptr && (a_kind == DbValueKind::DEFAULT ? datum->HasDefaultItem(a_value)
                                                               : datum->HasCurrentItem(a_value));
}

bool DbSetting::IsSelectionList() const
{
    const OsGuard guard(g_dbLock);
    const CDbEnum* const datum = CastToEnum(m_object);
    return datum != nullptr && datum->IsSelectionList();
}

DbLimits DbSetting::GetLimits(DbValueKind a_kind) const
{
    const OsGuard guard(g_dbLock);
    const CDbRange* const datum = CastToRange(m_object);
    return datum == nullptr                 ? DbLimits()
           : a_kind == DbValueKind::DEFAULT ? datum->GetDefaultLimits()
                                            : datum->GetLimits();
}

const DbValueNames* DbSetting::FindValueNames(int a_value) const
{
    return m_object == nullptr ? nullptr
                               : CDbLookup::FindDbEnum(m_object->GetLookupRecord(), a_value);
}

const DbValueNames* DbSetting::FindValueNames(const std::string& a_keyword) const
{
    return m_object == nullptr ? nullptr
                               : CDbLookup::FindLexiconEnum(m_object->GetLookupRecord(), a_keyword);
}

// ---- Change

static EDBSTS CheckIsNumber(const CDbDatum* a_setting)
{
    if (a_setting == nullptr) {
        OS_LOG_SEVERE("Bad a_hdbdatum...");
        return DB_STS_FAILED;
    }
    if (a_setting->GetDataType() != DB_DATATYPE_LONG) {
        OS_LOG_SEVERE("Bad container...");
        return DB_STS_BADCONTAINER;
    }
    return DB_STS_SUCCESS;
}

static CDbString* CastToString(CDbDatum* a_setting)
{
    if (a_setting == nullptr || a_setting->GetDataType() != DB_DATATYPE_STRING) {
        OS_LOG_ERROR("Invalid HDBDATUM...");
        return nullptr;
    }
    return static_cast<CDbString*>(a_setting);
}

// If a_setting is one of the two power-saving timeouts, moves *a_value into its limits and returns
// true. The caller then stores the limited value, but still reports that the original value was
// invalid.
static bool LimitIfPowerTimeout(CDbDatum& a_setting, int* a_value)
{
    if (a_setting.GetId() != DB_ID_ENERGYSTAR && a_setting.GetId() != DB_ID_POWEROFFTIMEOUT) {
        return false;
    }
    const DbLimits limits = CastToRange(&a_setting)->GetLimits();
    if (*a_value > limits.max) {
        *a_value = limits.max;
        OS_LOG_ERROR("SetCurrentLong - '%s' - Snapped Range value down to Maximum: %d...",
                     a_setting.GetName(), *a_value);
    } else if (*a_value < limits.min) {
        *a_value = limits.min;
        OS_LOG_ERROR("SetCurrentLong - '%s' - Snapped Range value up to Minimum: %d...",
                     a_setting.GetName(), *a_value);
    }
    return true;
}

EDBSTS DbSetting::Set(int a_value) const
{
    EDBSTS status = CheckIsNumber(m_object);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    const OsGuard guard(g_dbLock);
    const CDbEnum* const list = CastToEnum(m_object);
    if (m_object->GetCurrentLong() == a_value && !g_dbSettingTable.storesUnchangedValues &&
        (list == nullptr || !list->IsSelectionList())) {
        OS_LOG_DEBUG(">>> CDatabase::SetCurrentLong(%s)...%d (no change, skipping)",
                     m_object->GetName(), a_value);
        return DB_STS_SUCCESS;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::SetCurrentLong(%s)...%d %d", m_object->GetName(),
           a_value, false);
    status = m_object->GetBaseWindowObject().Validate(m_object->GetWindow(), a_value);
    if (status == DB_STS_NOTMODIFIABLE ||
        (status != DB_STS_SUCCESS && !LimitIfPowerTimeout(*m_object, &a_value))) {
        return status;
    }
    m_object->StoreValue(a_value);
    g_dbSettingTable.FixCurrentAll(m_object);
    return status;
}

void DbSetting::SetFromScanner(int a_value) const
{
    if (CheckIsNumber(m_object) != DB_STS_SUCCESS) {
        return;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::ForceCurrentLong(%s)", m_object->GetName());
    const OsGuard guard(g_dbLock);
    const EDBSTS status = m_object->GetBaseWindowObject().Validate(m_object->GetWindow(), a_value);
    if (status == DB_STS_SUCCESS || status == DB_STS_NOTMODIFIABLE) {
        m_object->StoreValue(a_value);
        g_dbSettingTable.FixCurrentAll(m_object);
    }
}

EDBSTS DbSetting::Set(const std::string& a_text) const
{
    const OsGuard guard(g_dbLock);
    CDbString* const datum = CastToString(m_object);
    if (datum == nullptr) {
        return DB_STS_FAILED;
    }
    const std::string text = datum->NormalizeValue(a_text);
    const EDBSTS status = datum->Validate(datum->GetWindow(), text.c_str());
    if (status == DB_STS_NOTMODIFIABLE) {
        const std::string kept = datum->GetCurrentStringNoCallback();
        if (kept != text) {
            OS_LOG_DEBUG("Proposed string value ('%s') denied. Using original value ('%s')...",
                         text.c_str(), kept.c_str());
        }
        return SetFromScanner(kept);
    }
    return status == DB_STS_SUCCESS ? SetFromScanner(text) : status;
}

EDBSTS DbSetting::SetFromScanner(const std::string& a_text) const
{
    const OsGuard guard(g_dbLock);
    CDbString* const datum = CastToString(m_object);
    const EDBSTS status =
        datum == nullptr ? DB_STS_FAILED : datum->SetCurrentString(a_text.c_str());
    if (status == DB_STS_SUCCESS) {
        g_dbSettingTable.FixCurrentAll(datum);
    }
    return status;
}

EDBSTS DbSetting::SetList(const std::vector<int>& a_values) const
{
    const OsGuard guard(g_dbLock);
    CDbEnum* const datum = CastToEnum(m_object);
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

EDBSTS DbSetting::SetValueAndLimits(int a_value, const DbLimits& a_limits) const
{
    const OsGuard guard(g_dbLock);
    CDbRange* const datum = CastToRange(m_object);
    if (datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum not a range...%d", m_object == nullptr ? 0 : m_object->GetId());
        return DB_STS_BADARGUMENT;
    }
    const EDBSTS status =
        datum->SetCurrent(a_value, a_limits.min, a_limits.max, a_limits.step, m_object);
    if (status == DB_STS_SUCCESS) {
        g_dbSettingTable.FixCurrentAll(m_object);
    }
    return status;
}

EDBSTS DbSetting::Reset() const
{
    if (m_object == nullptr) {
        OS_LOG_ERROR("Invalid hdbdatum...");
        return DB_STS_FAILED;
    }
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::ResetCurrent(%s)", m_object->GetName());
    const OsGuard guard(g_dbLock);
    m_object->Reset();
    g_dbSettingTable.FixCurrentAll(m_object);
    return DB_STS_SUCCESS;
}
