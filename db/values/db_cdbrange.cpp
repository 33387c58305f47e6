// CDbRange: numbers within limits.

#include "db/values/db_cdbrange.h"

#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

void CDbRange::InitRangeLong(EDBACCESS a_access, EDBDEVICEDATA a_devices, int a_value,
                             const DbLimits& a_limits)
{
    Init(a_access, a_devices, a_value);
    m_limits = m_defaultLimits = a_limits;
}

// Returns what is wrong with a value and its limits, or null if they are valid.
static const char* FindLimitsError(int a_value, const DbLimits& a_limits)
{
    const int64_t span = int64_t(a_limits.max) - a_limits.min;
    return span < 0                            ? "min is greater than max..."
           : span != 0 && span < a_limits.step ? "step size is too large..."
           : a_value < a_limits.min            ? "current is less than minimum..."
           : a_value > a_limits.max            ? "current is greater than maximum..."
                                               : nullptr;
}

static DbLimits CorrectStep(DbLimits a_limits)
{
    if (a_limits.min == a_limits.max) {
        a_limits.step = 0;
    } else if (a_limits.step == 0) {
        a_limits.step = 1;
    }
    return a_limits;
}

EDBSTS CDbRange::SetCurrent(int a_value, int a_min, int a_max, int a_step, CDbDatum* a_windowObject)
{
    const DbLimits limits = {a_min, a_max, a_step};
    const char* const fault =
        a_min <= a_max && a_min < m_defaultLimits.min   ? "min is less than default minimum..."
        : a_min <= a_max && a_max > m_defaultLimits.max ? "max is greater than default maximum..."
                                                        : FindLimitsError(a_value, limits);
    if (fault != nullptr) {
        OS_LOG_ERROR("%s", fault);
        return DB_STS_BADARGUMENT;
    }
    (a_windowObject == nullptr ? this : a_windowObject)->StoreValue(a_value);
    m_limits = CorrectStep(limits);
    SetChangeMarks(DB_NOTIFY_CONSTRAINT);
    return DB_STS_SUCCESS;
}

void CDbRange::SetDefault(int a_value, int a_min, int a_max, int a_step)
{
    const DbLimits limits = {a_min, a_max, a_step};
    if (const char* const fault = FindLimitsError(a_value, limits)) {
        OS_LOG_ERROR("%s", fault);
        return;
    }
    SetDefaultLong(a_value);
    m_defaultLimits = CorrectStep(limits);
}

EDBSTS CDbRange::Validate(EDBID_WINDOW, int a_value)
{
    if (!IsModifiable()) {
        return DB_STS_NOTMODIFIABLE;
    }
    if (a_value == m_limits.min || a_value == m_limits.max) {
        return DB_STS_SUCCESS;
    }
    const bool isOnStep = m_limits.step != 0 && a_value > m_limits.min && a_value < m_limits.max &&
                          (int64_t(a_value) - m_limits.min) % m_limits.step == 0;
    return isOnStep ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}

void CDbRange::Remember(DbSnapshotKind a_purpose)
{
    CDbDatum::Remember(a_purpose);
    m_limitsSnapshots[a_purpose] = m_limits;
}

void CDbRange::Restore(DbSnapshotKind a_purpose)
{
    if (m_limits != m_limitsSnapshots[a_purpose]) {
        m_limits = m_limitsSnapshots[a_purpose];
        SetChangeMarks(DB_NOTIFY_CONSTRAINT);
    }
    CDbDatum::Restore(a_purpose);
}

void CDbRange::Reset()
{
    StoreValue(GetDefaultLong());
    m_limits = m_defaultLimits;
    SetChangeMarks(DB_NOTIFY_CONSTRAINT);
}

void CDbRange::FixDefaultReset()
{
    FixDefaultResetLong(GetDefaultLong());
    m_limits = m_defaultLimits;
}

void CDbRange::MakeXml(int a_value, EDBDEVICEDATA a_devices)
{
    if (GetLookupRecord() == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL...");
    } else if (IsUsedByAnyDevice(a_devices)) {
        g_dbSettingTable.document->AddArgument(GetLookupRecord()->lexicon, a_value);
    }
}
