// CDbDatum: the values of setting objects, and the marks and callbacks for their changes.

#include "db/values/db_cdbdatum.h"

#include <atomic>
#include <cstring>

#include "db/values/db_bins.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/document/os_cosxmltask.h"

CDbDatum::CDbDatum(EDBID_WINDOW a_window, CDbDatum& a_baseWindowObject)
    : m_id(a_baseWindowObject.m_id), m_bin(a_baseWindowObject.m_bin), m_window(a_window),
      m_baseWindowObject(&a_baseWindowObject), m_container(a_baseWindowObject.m_container),
      m_name(a_baseWindowObject.m_name)
{
    g_dbSettingTable.Enter(this);
}

void CDbDatum::RegisterInSettingTable(EDBID a_id, EDBBIN a_bin, const char* a_name)
{
    m_id = a_id;
    m_bin = a_bin;
    m_name = a_name;
    g_dbSettingTable.Enter(this);
}

EDBDATATYPE CDbDatum::GetDataType() const
{
    return m_strings == nullptr ? DB_DATATYPE_LONG : DB_DATATYPE_STRING;
}

void CDbDatum::Init(EDBACCESS a_access, EDBDEVICEDATA a_devices, int a_value)
{
    m_access = a_access;
    m_deviceData = a_devices;
    m_current = m_previous = m_profile = m_default = a_value;
}

CDbDatum* CDbDatum::DbDatumFind(int a_window, int a_id, int a_bin)
{
    CDbDatum* const datum = g_dbSettingTable.Get(a_window, a_id, a_bin);
    return datum == nullptr ? g_dbSettingTable.Get(0, a_id, a_bin) : datum;
}

CDbDatum& CDbDatum::DbDatumFindQuick(int a_window, int a_id, int a_bin)
{
    static CDbDatum s_nothing{EDBCONTAINERTYPE{}};
    CDbDatum* const datum = g_dbSettingTable.Get(a_window, a_id, a_bin);
    return datum == nullptr ? s_nothing : *datum;
}

CDbDatum* CDbDatum::DbDatumFindFirst()
{
    return g_dbSettingTable.FindFirstSupportedFrom(1, DB_BIN_MACHINE);
}

CDbDatum* CDbDatum::DbDatumFindNext(const CDbDatum* a_setting)
{
    return a_setting->m_window != 0
               ? nullptr
               : g_dbSettingTable.FindFirstSupportedFrom(a_setting->m_id, a_setting->m_bin + 1);
}

// Returns the name of an access for the log. Replies to tasks use fewer names (see
// CDatabase::GetAccessTag).
static const char* GetAccessName(EDBACCESS a_access)
{
    static constexpr const char* s_names[] = {
        "undefined",         "disabled",        "hidden",         "readonly", "readwrite",
        "readwritedisabled", "readwritehidden", "readonlyhidden", "enabled"};
    return static_cast<size_t>(a_access) < std::size(s_names) ? s_names[a_access] : "unknown";
}

EDBACCESS CDbDatum::ReplaceAccessAndGetOld(EDBACCESS a_newAccess)
{
    const OsGuard guard(g_dbLock);
    const EDBACCESS before = m_access;
    if (CDbReactionPass* const pass = g_dbLock.GetThreadState().reactionPass) {
        pass->AddDependentsToPending(*this, before != DB_ACCESS_UNDEFINED &&
                                                a_newAccess != DB_ACCESS_UNDEFINED);
    }
    if (a_newAccess == DB_ACCESS_UNDEFINED) {
        SetChangeMarks(DB_NOTIFY_ALL, false);
    } else {
        // A setting that only now becomes supported must not be marked as changed. SetChangeMarks
        // ignores unsupported settings, so call it before the access changes.
        SetChangeMarks(DB_NOTIFY_ACCESS);
    }
    m_access = a_newAccess;
    OS_LOG_DEBUG("=== %s(%d,%d) access:%s was:%s by:%s", m_name, m_window, m_bin,
                 GetAccessName(a_newAccess), GetAccessName(before),
                 GetModified() == nullptr ? "none" : GetModified()->m_name);
    return before;
}

bool CDbDatum::IsModifiable() const
{
    switch (m_access) {
    case DB_ACCESS_READWRITE:
    case DB_ACCESS_READWRITEDISABLED:
    case DB_ACCESS_READWRITEHIDDEN:
    case DB_ACCESS_ENABLED:
        return true;
    case DB_ACCESS_DISABLED:
    case DB_ACCESS_READONLY:
    case DB_ACCESS_READONLYHIDDEN:
        return TestDbState(DB_STATE_PROFILE);
    default:
        return false;
    }
}

static bool AreUnchangedValuesStored()
{
    return CDbDatum::TestDbState(DB_STATE_COMMAND) || CDbDatum::TestDbState(DB_STATE_UI);
}

int CDbDatum::GetCurrentLong()
{
    if (m_strings != nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_LONG...", m_id);
    }
    if (m_callbacks[DB_CALLBACK_GETLONG] != nullptr && !TestDbState(DB_STATE_FIXCURRENT)) {
        const OsGuard guard(g_dbLock);
        ExchangeValueWithDevice(DB_CALLBACK_GETLONG);
    }
    return m_current;
}

// Returns true if the scanner has reported the value that is being stored. Restore must not undo
// such a change. (During a reset to the built-in values, both states are active.)
static bool IsValueFromScanner()
{
    return CDbDatum::TestDbState(DB_STATE_DEVICEEXCHANGE) &&
           !CDbDatum::TestDbState(DB_STATE_PROFILE);
}

void CDbDatum::StoreValue(int a_value)
{
    const OsGuard guard(g_dbLock);
    if (m_id != DB_ID_UNDEFINED && (a_value != m_current || AreUnchangedValuesStored())) {
        ForceCurrentLong(a_value);
    }
}

void CDbDatum::ForceCurrentLong(int a_value)
{
    const OsGuard guard(g_dbLock);
    if (m_strings != nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_LONG...", m_id);
        return;
    }
    SetChangeMarks(DB_NOTIFY_VALUE);
    CopyCurrentLong(a_value);
    MarkIfProfileDiffers();
    if (IsValueFromScanner() && a_value != m_previous) {
        m_valueSnapshots.SetAll(a_value);
    }
    ExchangeValueWithDevice(DB_CALLBACK_SETLONG);
    if (DbIsCameraBin(m_bin)) {
        MarkIfCamerasDiffer();
    }
    if (m_id == DB_ID_CAMERAENABLE && m_window != 0) {
        MarkAllSettingsIfCamerasDiffer();
    }
    OS_LOG_DEBUG("=== %s(%d,%d):%d was:%d", m_name, m_window, m_bin, m_current, m_previous);
}

void CDbDatum::CopyCurrentLong(int a_value)
{
    const OsGuard guard(g_dbLock);
    m_previous = m_current;
    m_current = a_value;
}

void CDbDatum::FixDefaultResetLong(int a_value)
{
    const OsGuard guard(g_dbLock);
    CopyCurrentLong(a_value);
    ExchangeValueWithDevice(DB_CALLBACK_SETLONG);
}

const char* CDbDatum::GetStringMember(std::string DbStringValues::*a_member) const
{
    if (m_strings == nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_STRING...", m_id);
        return nullptr;
    }
    return (m_strings->*a_member).c_str();
}

const char* CDbDatum::GetCurrentString()
{
    if (m_callbacks[DB_CALLBACK_GETSTRING] != nullptr && !TestDbState(DB_STATE_FIXCURRENT)) {
        const OsGuard guard(g_dbLock);
        ExchangeValueWithDevice(DB_CALLBACK_GETSTRING);
    }
    return GetStringMember(&DbStringValues::current);
}

int DbCountCharacters(const std::string& a_text)
{
    const int characters = COsString::SUtf8Len(a_text.c_str());
    return characters == 0 ? static_cast<int>(a_text.size()) : characters;
}

EDBSTS CDbDatum::ValidateString(const char* a_text, const char* a_argumentName) const
{
    if (m_strings == nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_STRING...", m_id);
        return DB_STS_BADARGUMENT;
    }
    if (a_text == nullptr) {
        OS_LOG_ERROR("%s is NULL...%d", a_argumentName, m_id);
        return DB_STS_BADARGUMENT;
    }
    const size_t bytes = std::strlen(a_text);
    if (bytes > DbStringValues::ms_maxBytes ||
        (bytes > m_strings->maxLength && // a text can't have more characters than bytes
         static_cast<size_t>(DbCountCharacters(a_text)) > m_strings->maxLength)) {
        OS_LOG_ERROR("%s is too large...%d <%s>", a_argumentName, m_id, a_text);
        return DB_STS_BADVALUE;
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbDatum::SetCurrentString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS status = ValidateString(a_text, "a_szCurrent");
    return status == DB_STS_SUCCESS && (a_text != m_strings->current || AreUnchangedValuesStored())
               ? ForceCurrentString(a_text)
               : status;
}

EDBSTS CDbDatum::ForceCurrentString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS status = ValidateString(a_text, "a_szCurrent");
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    SetChangeMarks(DB_NOTIFY_VALUE);
    CopyCurrentString(a_text);
    MarkIfProfileDiffers();
    if (IsValueFromScanner() && m_strings->current != m_strings->previous) {
        m_strings->restore.SetAll(m_strings->current);
    }
    ExchangeValueWithDevice(DB_CALLBACK_SETSTRING);
    if (DbIsCameraBin(m_bin)) {
        MarkIfCamerasDiffer();
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbDatum::SetDefaultString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS status = ValidateString(a_text, "a_szDefault");
    if (status == DB_STS_SUCCESS) {
        m_strings->defaultValue = a_text;
    }
    return status;
}

// a_text may point to the current string.
void CDbDatum::CopyCurrentString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    m_strings->previous.assign(a_text);
    m_strings->previous.swap(m_strings->current);
}

void CDbDatum::RememberAsProfileValue()
{
    const OsGuard guard(g_dbLock);
    if (m_strings == nullptr) {
        m_profile = GetCurrentLong();
    } else {
        m_strings->profile = m_strings->current;
    }
}

// Only used for the objects of windows 1 to 10. These windows are unused by default, so
// CAMERAENABLE is reset to "off". Other settings get their default value.
void CDbDatum::Reset()
{
    StoreValue(m_id == DB_ID_CAMERAENABLE ? int(DB_ID_CAMERAENABLE_ENUM_FALSE) : GetDefaultLong());
}

void CDbDatum::SetSizetMaxString(size_t a_characters)
{
    const OsGuard guard(g_dbLock);
    m_strings->maxLength = a_characters;
}

void CDbDatum::Remember(DbSnapshotKind a_purpose)
{
    const OsGuard guard(g_dbLock);
    m_accessSnapshots[a_purpose] = m_access;
    if (m_strings == nullptr) {
        m_valueSnapshots[a_purpose] = m_current;
    } else {
        m_strings->restore[a_purpose] = m_strings->current;
    }
}

void CDbDatum::Restore(DbSnapshotKind a_purpose)
{
    const OsGuard guard(g_dbLock);
    // If two settings disable each other, only their access shows which one was set first. So
    // restore the access before the values.
    if (m_accessSnapshots[a_purpose] != DB_ACCESS_UNDEFINED) {
        SetAccess(m_accessSnapshots[a_purpose]);
    }
    // Only store values that have changed. In DB_STATE_UI, the others would be sent to the scanner,
    // too. This would set back the numbers of documents and sheets, which the scanner counts.
    if (m_strings == nullptr) {
        if (m_valueSnapshots[a_purpose] != m_current) {
            StoreValue(m_valueSnapshots[a_purpose]);
        }
    } else if (m_strings->restore[a_purpose] != m_strings->current) {
        // This can't fail, because the string was valid before.
        std::ignore = SetCurrentString(m_strings->restore[a_purpose].c_str());
    }
    // During commands, also update DB_NOTIFY_PROFILES if the value hasn't changed, as StoreValue
    // does. A copy from another camera may have set the value back without updating this mark.
    if (AreUnchangedValuesStored()) {
        MarkIfProfileDiffers();
    }
}

void CDbDatum::RegisterCallback(EDBCALLBACK a_occasion, DbDeviceCallback* a_callback)
{
    if (a_occasion < DB_CALLBACK_GETLONG || a_occasion >= DB_CALLBACK_LAST) {
        OS_LOG_ERROR("bad a_edbcallback...%d", a_occasion);
        return;
    }
    const OsGuard guard(g_dbLock);
    m_callbacks[a_occasion] = a_callback;
}

void CDbDatum::ExchangeValueWithDevice(EDBCALLBACK a_occasion)
{
    if (DbDeviceCallback* const device = m_callbacks[a_occasion]) {
        const CDbUnlockScope out;
        device->Exchange(*this);
    }
}

void CDbDatum::Load()
{
    const OsGuard guard(g_dbLock);
    ExchangeValueWithDevice(DB_CALLBACK_LOAD);
}

void CDbDatum::SetChangeMarks(unsigned a_changes, bool a_isMarked)
{
    constexpr unsigned seen = DB_NOTIFY_VALUE | DB_NOTIFY_CONSTRAINT;
    CDbReactionPass* const pass = g_dbLock.GetThreadState().reactionPass;
    if (pass != nullptr && (a_changes & seen) != 0) {
        pass->AddDependentsToPending(*this);
    }
    if (a_isMarked) {
        g_dbSettingTable.notify.Set(a_changes, this);
    } else {
        g_dbSettingTable.notify.Reset(a_changes, this);
    }
}

void CDbDatum::MarkIfProfileDiffers()
{
    if (m_lookup != nullptr && m_lookup->IsInAnyGroup(g_dbProfileGroups) &&
        *m_lookup->driverLexicon != '\0' && m_id != DB_ID_WINDOWBIN) {
        SetChangeMarks(DB_NOTIFY_PROFILES, m_strings == nullptr
                                               ? m_current != m_profile
                                               : m_strings->current != m_strings->profile);
    }
}

bool CDbDatum::IsValueDifferentFrom(const CDbDatum* a_otherCamera) const
{
    if (a_otherCamera == nullptr || !a_otherCamera->IsSupported()) {
        return false;
    }
    return m_strings == nullptr
               ? a_otherCamera->m_baseWindowObject->Compare(a_otherCamera->m_current, m_current)
               : a_otherCamera->m_strings->current != m_strings->current;
}

// Updates two marks of the setting:
// - DB_NOTIFY_SIDES: the value differs between sides or windows
// - DB_NOTIFY_IMAGES: the value differs between image types or windows
void CDbDatum::MarkIfCamerasDiffer()
{
    if (!DbIsWindowUsed(m_window)) {
        return;
    }
    const int windows =
        g_dbSettingTable.HasValuesPerWindow(m_id) ? g_dbSettingTable.windowCount : 1;
    const auto differs = [this](int a_window, EDBBIN a_bin) {
        return IsValueDifferentFrom(g_dbSettingTable.Get(a_window, m_id, a_bin));
    };
    bool isOtherSide = false;
    bool isOtherImage = false;
    for (int window = 0; window < windows && !(isOtherSide && isOtherImage); ++window) {
        if (DbIsWindowUsed(window)) {
            const bool isOther = window != m_window && differs(window, m_bin);
            isOtherSide = isOtherSide || isOther || differs(window, DbGetCameraOnOtherSide(m_bin));
            isOtherImage =
                isOtherImage || isOther || differs(window, DbGetCameraForOtherImageType(m_bin));
        }
    }
    SetChangeMarks(DB_NOTIFY_SIDES, isOtherSide);
    SetChangeMarks(DB_NOTIFY_IMAGES, isOtherImage);
}

// Called after a camera was turned on or off in one of the windows 1 to 10. Calls
// MarkIfCamerasDiffer for all settings of this camera that have separate values for each window.
void CDbDatum::MarkAllSettingsIfCamerasDiffer() const
{
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        CDbDatum* const datum =
            g_dbSettingTable.HasValuesPerWindow(id) ? g_dbSettingTable.Get(0, id, m_bin) : nullptr;
        if (datum != nullptr && datum->IsSupported()) {
            datum->MarkIfCamerasDiffer();
        }
    }
}

void CDbDatum::SetUnsupportedIfCameraIsMissing()
{
    if (!g_dbSettingTable.availableCameras[m_bin]) {
        SetAccess(DB_ACCESS_UNDEFINED);
    }
}

bool CDbDatum::IsUsedByAnyDevice(EDBDEVICEDATA a_devices) const
{
    constexpr int imaging = 0x78;
    constexpr int devices = 0x55;
    const int mine = GetDeviceData();
    return ((mine & imaging) != 0 && (a_devices & imaging) != 0) ||
           ((mine & devices) != 0 && (a_devices & devices) != 0);
}

void CDbDatum::AddElementToSetupTask(const char* a_text, EDBDEVICEDATA a_devices,
                                     const char* a_elementName)
{
    if (a_elementName == nullptr && m_lookup == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL...");
    } else if (IsUsedByAnyDevice(a_devices)) {
        g_dbSettingTable.document->AddArgumentCheck(
            a_elementName == nullptr ? m_lookup->lexicon : a_elementName, a_text);
    }
}

// ---- States

static constexpr unsigned Bits(auto... a_states) { return ((1u << a_states) | ...); }

// The states that apply to all threads. Each other state only applies to the thread that has set
// it.
static constexpr unsigned s_scannerStates =
    Bits(DB_STATE_FLATBEDSCAN, DB_STATE_DIAGNOSTICS, DB_STATE_COLORLEARNING, DB_STATE_ECDOLEARNING,
         DB_STATE_PREVIEWRESCAN);

DbThreadState& DbGetThreadState()
{
    static thread_local DbThreadState s_thread;
    return s_thread;
}

static bool IsValidState(EDBSTATE a_state)
{
    const bool isOne = a_state > 0 && a_state < DB_STATE_LAST;
    if (!isOne) {
        OS_LOG_ERROR("Unrecognized a_edbstate...%d", a_state);
    }
    return isOne;
}

void CDbDatum::SetDbState(EDBSTATE a_state)
{
    if (!IsValidState(a_state)) {
        return;
    }
    if ((s_scannerStates >> a_state & 1) != 0) {
        ms_scannerStates |= Bits(a_state);
    } else {
        g_dbLock.GetThreadState().states |= Bits(a_state);
    }
}

void CDbDatum::ClearDbState(EDBSTATE a_state)
{
    if (!IsValidState(a_state)) {
        return;
    }
    if ((s_scannerStates >> a_state & 1) != 0) {
        ms_scannerStates &= ~Bits(a_state);
    } else {
        g_dbLock.GetThreadState().states &= ~Bits(a_state);
    }
}
