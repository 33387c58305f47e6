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

CDbDatum::CDbDatum(EDBID_WINDOW a_window, CDbDatum& a_twin)
    : m_id(a_twin.m_id), m_bin(a_twin.m_bin), m_window(a_window), m_twin(&a_twin),
      m_container(a_twin.m_container), m_name(a_twin.m_name)
{
    g_dbTable.Enter(this);
}

void CDbDatum::Identify(EDBID a_id, EDBBIN a_bin, const char* a_name)
{
    m_id = a_id;
    m_bin = a_bin;
    m_name = a_name;
    g_dbTable.Enter(this);
}

EDBDATATYPE CDbDatum::GetDataType() const
{
    return m_texts == nullptr ? DB_DATATYPE_LONG : DB_DATATYPE_STRING;
}

void CDbDatum::Init(EDBACCESS a_access, EDBDEVICEDATA a_deviceData, int a_value)
{
    m_access = a_access;
    m_deviceData = a_deviceData;
    m_current = m_previous = m_profile = m_default = a_value;
}

CDbDatum* CDbDatum::DbDatumFind(int a_window, int a_id, int a_bin)
{
    CDbDatum* const datum = g_dbTable.Get(a_window, a_id, a_bin);
    return datum == nullptr ? g_dbTable.Get(0, a_id, a_bin) : datum;
}

CDbDatum& CDbDatum::DbDatumFindQuick(int a_window, int a_id, int a_bin)
{
    static CDbDatum s_nothing{EDBCONTAINERTYPE{}};
    CDbDatum* const datum = g_dbTable.Get(a_window, a_id, a_bin);
    return datum == nullptr ? s_nothing : *datum;
}

CDbDatum* CDbDatum::DbDatumFindFirst() { return g_dbTable.NextSupported(1, DB_BIN_MACHINE); }

CDbDatum* CDbDatum::DbDatumFindNext(const CDbDatum* a_datum)
{
    return a_datum->m_window != 0 ? nullptr
                                  : g_dbTable.NextSupported(a_datum->m_id, a_datum->m_bin + 1);
}

// Returns the name of an access for the log. Replies to tasks use fewer names (see
// CDatabase::GetAccessTag).
static const char* NameOf(EDBACCESS a_access)
{
    static constexpr const char* s_names[] = {
        "undefined",         "disabled",        "hidden",         "readonly", "readwrite",
        "readwritedisabled", "readwritehidden", "readonlyhidden", "enabled"};
    return static_cast<size_t>(a_access) < std::size(s_names) ? s_names[a_access] : "unknown";
}

EDBACCESS CDbDatum::ChangeAccess(EDBACCESS a_access)
{
    const OsGuard guard(g_dbLock);
    const EDBACCESS before = m_access;
    if (CDbPass* const pass = g_dbLock.Thread().pass) {
        pass->Follows(*this, before != DB_ACCESS_UNDEFINED && a_access != DB_ACCESS_UNDEFINED);
    }
    if (a_access == DB_ACCESS_UNDEFINED) {
        Mark(DB_NOTIFY_ALL, false);
    } else {
        // Mark the setting before its access changes, so that a setting that only now becomes
        // available isn't marked.
        Mark(DB_NOTIFY_ACCESS);
    }
    m_access = a_access;
    OS_LOG_DEBUG("=== %s(%d,%d) access:%s was:%s by:%s", m_name, m_window, m_bin, NameOf(a_access),
                 NameOf(before), GetModified() == nullptr ? "none" : GetModified()->m_name);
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

static bool IsStoringUnchanged()
{
    return CDbDatum::TestDbState(DB_STATE_COMMAND) || CDbDatum::TestDbState(DB_STATE_UI);
}

int CDbDatum::GetCurrentLong()
{
    if (m_texts != nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_LONG...", m_id);
    }
    if (m_callbacks[DB_CALLBACK_GETLONG] != nullptr && !TestDbState(DB_STATE_FIXCURRENT)) {
        const OsGuard guard(g_dbLock);
        Call(DB_CALLBACK_GETLONG);
    }
    return m_current;
}

void CDbDatum::Put(int a_value)
{
    const OsGuard guard(g_dbLock);
    if (m_id != DB_ID_UNDEFINED && (a_value != m_current || IsStoringUnchanged())) {
        ForceCurrentLong(a_value);
    }
}

void CDbDatum::ForceCurrentLong(int a_value)
{
    const OsGuard guard(g_dbLock);
    if (m_texts != nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_LONG...", m_id);
        return;
    }
    Mark(DB_NOTIFY_VALUE);
    if (m_lookup != nullptr && m_lookup->IsInGroup(g_dbProfileGroups) && m_id != DB_ID_WINDOWBIN) {
        Mark(DB_NOTIFY_PROFILES, a_value != m_profile);
    }
    CopyCurrentLong(a_value);
    // A value from the scanner replaces the remembered values, unless the scanner only reports what
    // it was sent.
    if (TestDbState(DB_STATE_DEVICEEXCHANGE) && a_value != m_previous) {
        m_restore.SetAll(a_value);
    }
    Call(DB_CALLBACK_SETLONG);
    if (DbIsCameraBin(m_bin)) {
        MarkDifferences();
    }
    if (m_id == DB_ID_CAMERAENABLE && m_window != 0) {
        MarkWindows();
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
    Call(DB_CALLBACK_SETLONG);
}

const char* CDbDatum::Text(std::string DbTexts::*a_which) const
{
    if (m_texts == nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_STRING...", m_id);
        return nullptr;
    }
    return (m_texts->*a_which).c_str();
}

const char* CDbDatum::GetCurrentString()
{
    if (m_callbacks[DB_CALLBACK_GETSTRING] != nullptr && !TestDbState(DB_STATE_FIXCURRENT)) {
        const OsGuard guard(g_dbLock);
        Call(DB_CALLBACK_GETSTRING);
    }
    return Text(&DbTexts::current);
}

int DbLengthOf(const std::string& a_text)
{
    const int characters = COsString::SUtf8Len(a_text.c_str());
    return characters == 0 ? static_cast<int>(a_text.size()) : characters;
}

EDBSTS CDbDatum::CheckText(const char* a_text, const char* a_name) const
{
    if (m_texts == nullptr) {
        OS_LOG_ERROR("%d is not a DB_DATATYPE_STRING...", m_id);
        return DB_STS_BADARGUMENT;
    }
    if (a_text == nullptr) {
        OS_LOG_ERROR("%s is NULL...%d", a_name, m_id);
        return DB_STS_BADARGUMENT;
    }
    const size_t bytes = std::strlen(a_text);
    if (bytes > DbTexts::ms_longest ||
        (bytes > m_texts->maxLength && // a text can't have more characters than bytes
         static_cast<size_t>(DbLengthOf(a_text)) > m_texts->maxLength)) {
        OS_LOG_ERROR("%s is too large...%d <%s>", a_name, m_id, a_text);
        return DB_STS_BADVALUE;
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbDatum::SetCurrentString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS status = CheckText(a_text, "a_szCurrent");
    return status == DB_STS_SUCCESS && (a_text != m_texts->current || IsStoringUnchanged())
               ? ForceCurrentString(a_text)
               : status;
}

EDBSTS CDbDatum::ForceCurrentString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS status = CheckText(a_text, "a_szCurrent");
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    Mark(DB_NOTIFY_VALUE);
    if (m_lookup != nullptr && m_lookup->IsInGroup(g_dbProfileGroups)) {
        Mark(DB_NOTIFY_PROFILES, a_text != m_texts->profile);
    }
    CopyCurrentString(a_text);
    if (TestDbState(DB_STATE_DEVICEEXCHANGE) && m_texts->current != m_texts->previous) {
        m_texts->restore.SetAll(m_texts->current);
    }
    Call(DB_CALLBACK_SETSTRING);
    if (DbIsCameraBin(m_bin)) {
        MarkDifferences();
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbDatum::SetDefaultString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS status = CheckText(a_text, "a_szDefault");
    if (status == DB_STS_SUCCESS) {
        m_texts->defaults = a_text;
    }
    return status;
}

// a_text may point to the current string.
void CDbDatum::CopyCurrentString(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    m_texts->previous.assign(a_text);
    m_texts->previous.swap(m_texts->current);
}

void CDbDatum::UpdateProfile()
{
    const OsGuard guard(g_dbLock);
    if (m_texts == nullptr) {
        m_profile = GetCurrentLong();
    } else {
        m_texts->profile = m_texts->current;
    }
}

// Only used for windows 1 to 10. The cameras of these windows are off by default.
void CDbDatum::Reset()
{
    Put(m_id == DB_ID_CAMERAENABLE ? int(DB_ID_CAMERAENABLE_ENUM_FALSE) : GetDefaultLong());
}

void CDbDatum::SetSizetMaxString(size_t a_characters)
{
    const OsGuard guard(g_dbLock);
    m_texts->maxLength = a_characters;
}

void CDbDatum::Remember(DbMemory a_for)
{
    const OsGuard guard(g_dbLock);
    m_restoreAccess[a_for] = m_access;
    if (m_texts == nullptr) {
        m_restore[a_for] = m_current;
    } else {
        m_texts->restore[a_for] = m_texts->current;
    }
}

void CDbDatum::Restore(DbMemory a_for)
{
    const OsGuard guard(g_dbLock);
    // If two settings disable each other, only their access shows which one was set first. So
    // restore the access before the values.
    if (m_restoreAccess[a_for] != DB_ACCESS_UNDEFINED) {
        SetAccess(m_restoreAccess[a_for]);
    }
    if (m_texts == nullptr) {
        Put(m_restore[a_for]);
    } else {
        std::ignore = SetCurrentString(m_texts->restore[a_for].c_str()); // it was valid before
    }
}

void CDbDatum::RegisterCallback(EDBCALLBACK a_kind, DbDevice* a_device)
{
    if (a_kind < DB_CALLBACK_GETLONG || a_kind >= DB_CALLBACK_LAST) {
        OS_LOG_ERROR("bad a_edbcallback...%d", a_kind);
        return;
    }
    const OsGuard guard(g_dbLock);
    m_callbacks[a_kind] = a_device;
}

void CDbDatum::Call(EDBCALLBACK a_kind)
{
    if (DbDevice* const device = m_callbacks[a_kind]) {
        const CDbCallOut out;
        device->Exchange(*this);
    }
}

void CDbDatum::Load()
{
    const OsGuard guard(g_dbLock);
    Call(DB_CALLBACK_LOAD);
}

void CDbDatum::Mark(unsigned a_kinds, bool a_isOn)
{
    constexpr unsigned seen = DB_NOTIFY_VALUE | DB_NOTIFY_CONSTRAINT;
    CDbPass* const pass = g_dbLock.Thread().pass;
    if (pass != nullptr && (a_kinds & seen) != 0) {
        pass->Follows(*this);
    }
    if (a_isOn) {
        g_dbTable.notify.Set(a_kinds, this);
    } else {
        g_dbTable.notify.Reset(a_kinds, this);
    }
}

bool CDbDatum::DiffersFrom(const CDbDatum* a_other) const
{
    if (a_other == nullptr || !a_other->IsSupported()) {
        return false;
    }
    return m_texts == nullptr ? a_other->m_twin->Compare(a_other->m_current, m_current)
                              : a_other->m_texts->current != m_texts->current;
}

// Updates the marks that tell whether the setting differs between sides and between image types.
// The same camera in another window is also compared.
void CDbDatum::MarkDifferences()
{
    if (!DbIsWindowUsed(m_window)) {
        return;
    }
    const int windows = g_dbTable.IsInWindows(m_id) ? g_dbTable.windowCount : 1;
    const auto differs = [this](int a_window, EDBBIN a_bin) {
        return DiffersFrom(g_dbTable.Get(a_window, m_id, a_bin));
    };
    bool isOtherSide = false;
    bool isOtherImage = false;
    for (int window = 0; window < windows && !(isOtherSide && isOtherImage); ++window) {
        if (DbIsWindowUsed(window)) {
            const bool isOther = window != m_window && differs(window, m_bin);
            isOtherSide = isOtherSide || isOther || differs(window, DbOtherSide(m_bin));
            isOtherImage = isOtherImage || isOther || differs(window, DbSameSide(m_bin));
        }
    }
    Mark(DB_NOTIFY_SIDES, isOtherSide);
    Mark(DB_NOTIFY_IMAGES, isOtherImage);
}

// Called after a camera was turned on or off in a window. Updates the marks for differences of all
// settings of this camera.
void CDbDatum::MarkWindows() const
{
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        CDbDatum* const datum = g_dbTable.IsInWindows(id) ? g_dbTable.Get(0, id, m_bin) : nullptr;
        if (datum != nullptr && datum->IsSupported()) {
            datum->MarkDifferences();
        }
    }
}

void CDbDatum::FixDefaultBin()
{
    if (!g_dbTable.bins[m_bin]) {
        SetAccess(DB_ACCESS_UNDEFINED);
    }
}

bool CDbDatum::IsSentTo(EDBDEVICEDATA a_mask) const
{
    constexpr int imaging = 0x78;
    constexpr int devices = 0x55;
    const int mine = GetDeviceData();
    return ((mine & imaging) != 0 && (a_mask & imaging) != 0) ||
           ((mine & devices) != 0 && (a_mask & devices) != 0);
}

void CDbDatum::MakeXmlText(const char* a_text, EDBDEVICEDATA a_mask, const char* a_element)
{
    if (a_element == nullptr && m_lookup == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL...");
    } else if (IsSentTo(a_mask)) {
        g_dbTable.document->AddArgumentCheck(a_element == nullptr ? m_lookup->lexicon : a_element,
                                             a_text);
    }
}

// ---- States

static constexpr unsigned Bits(auto... a_states) { return ((1u << a_states) | ...); }

// The states that belong to the scanner. All others belong to a thread.
static constexpr unsigned s_scannerStates =
    Bits(DB_STATE_FLATBEDSCAN, DB_STATE_DIAGNOSTICS, DB_STATE_COLORLEARNING, DB_STATE_ECDOLEARNING,
         DB_STATE_PREVIEWRESCAN);

DbThread& DbFindThread()
{
    static thread_local DbThread s_thread;
    return s_thread;
}

static bool IsState(EDBSTATE a_state)
{
    const bool isOne = a_state > 0 && a_state < DB_STATE_LAST;
    if (!isOne) {
        OS_LOG_ERROR("Unrecognized a_edbstate...%d", a_state);
    }
    return isOne;
}

void CDbDatum::SetDbState(EDBSTATE a_state)
{
    if (!IsState(a_state)) {
        return;
    }
    if ((s_scannerStates >> a_state & 1) != 0) {
        ms_scanner |= Bits(a_state);
    } else {
        g_dbLock.Thread().states |= Bits(a_state);
    }
}

void CDbDatum::ClearDbState(EDBSTATE a_state)
{
    if (!IsState(a_state)) {
        return;
    }
    if ((s_scannerStates >> a_state & 1) != 0) {
        ms_scanner &= ~Bits(a_state);
    } else {
        g_dbLock.Thread().states &= ~Bits(a_state);
    }
}
