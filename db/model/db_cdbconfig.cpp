// CDbConfig: stores the keys that describe the scanner.

#include "db/model/db_cdbconfig.h"

#include <charconv>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

static constexpr std::string_view s_member = "_enum_";
static constexpr std::string_view s_min = "_rangemin";
static constexpr std::string_view s_max = "_rangemax";

static constexpr std::string_view GetDeviceSuffix(EDBCONFIGTARGET a_device)
{
    return a_device == DB_CONFIGTARGET_ADF       ? "_adf"
           : a_device == DB_CONFIGTARGET_FLATBED ? "_flatbed"
                                                 : "";
}

// The full name of a key, which is built without allocating memory.
class CDbConfig::Key {
public:
    static constexpr size_t ms_maxLength = 63; // in bytes; longer keys can't be stored

    Key(std::string_view a_name, EDBCONFIGTARGET a_device, std::string_view a_suffix = {})
        : m_missing(a_name.empty() ? "a_szId" : nullptr)
    {
        Append(a_name);
        Append(GetDeviceSuffix(a_device));
        Append(a_suffix);
    }
    // Creates the name of the key for a_member, a member of the list a_name.
    Key(std::string_view a_name, EDBCONFIGTARGET a_device, std::string_view a_suffix,
        std::string_view a_member)
        : Key(a_name, a_device, a_suffix)
    {
        Append(a_member);
        if (m_missing == nullptr && a_member.empty()) {
            m_missing = "a_szEnum";
        }
    }

    std::string_view GetName() const { return {m_text, m_length}; }
    const char* C() const { return m_text; }

    // Returns false and logs an error if the key was created with an empty a_name or an empty
    // a_member.
    bool IsComplete() const
    {
        if (m_missing != nullptr) {
            OS_LOG_ERROR("cfg>>> %s is null or empty...", m_missing);
        }
        return m_missing == nullptr;
    }

private:
    void Append(std::string_view a_part)
    {
        const size_t count = a_part.copy(m_text + m_length, sizeof m_text - 1 - m_length);
        m_length += count;
        m_text[m_length] = 0;
    }

    char m_text[256];
    size_t m_length = 0;
    const char* m_missing;
};

// Adds a key and returns its entry. An existing entry isn't changed. Returns null if the key is
// invalid.
CDbConfig::Entry* CDbConfig::FindOrAddEntry(const Key& a_key)
{
    if (!a_key.IsComplete()) {
        return nullptr;
    }
    const auto place = m_entries.lower_bound(a_key.GetName());
    if (place != m_entries.end() && place->first == a_key.GetName()) {
        return &place->second;
    }
    if (a_key.GetName().size() > Key::ms_maxLength) {
        OS_LOG_SEVERE("cfg>>> unable to add item...<%s>", a_key.C());
        return nullptr;
    }
    OS_LOG_DEBUG("cfg>>> add    %s", a_key.C());
    return &m_entries.emplace_hint(place, a_key.GetName(), Entry())->second;
}

void CDbConfig::DeleteEntry(const Key& a_key)
{
    if (!a_key.IsComplete()) {
        return;
    }
    OS_LOG_DEBUG("cfg>>> del    %s", a_key.C());
    const auto place = m_entries.find(a_key.GetName());
    if (place != m_entries.end()) {
        m_entries.erase(place);
    }
}

bool CDbConfig::CanSearchFor(const Key& a_key) const
{
    if (!a_key.IsComplete()) {
        return false;
    }
    if (m_entries.empty()) {
        OS_LOG_ERROR("cfg>>> attempting to get information from an empty list...%s", a_key.C());
    }
    return !m_entries.empty();
}

bool CDbConfig::ContainsKey(const Key& a_key) const
{
    if (!CanSearchFor(a_key)) {
        return false;
    }
    const bool isKnown = m_entries.contains(a_key.GetName());
    OS_LOG_DEBUG("cfg>>> tst    %-64s %s", a_key.C(), isKnown ? "(found)" : "(not found)");
    return isKnown;
}

// Returns the entry of a key, or null. A missing key is logged as an error, because callers use
// Exists if a key may be missing.
const CDbConfig::Entry* CDbConfig::Read(const char* a_logPrefix, const Key& a_key) const
{
    if (!CanSearchFor(a_key)) {
        return nullptr;
    }
    const auto place = m_entries.find(a_key.GetName());
    if (place == m_entries.end()) {
        OS_LOG_SEVERE("cfg>>> %s %s", a_logPrefix, a_key.C());
        return nullptr;
    }
    const Entry& entry = place->second;
    OS_LOG_DEBUG("cfg>>> %s %-64s %12d %s", a_logPrefix, a_key.C(), static_cast<int>(entry.number),
                 OsStrOrDefault(entry.text, "(null)"));
    return &entry;
}

void CDbConfig::Add(std::string_view a_key, EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    FindOrAddEntry({a_key, a_device});
}

void CDbConfig::Delete(std::string_view a_key, EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    DeleteEntry({a_key, a_device});
}

bool CDbConfig::Exists(std::string_view a_key, EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    return ContainsKey({a_key, a_device});
}

const char* CDbConfig::GetString(std::string_view a_key, EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    const Entry* entry = Read("getstr", {a_key, a_device});
    return entry == nullptr ? nullptr : entry->text;
}

uint64_t CDbConfig::GetNumber(std::string_view a_key, EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    const Entry* entry = Read("getnum", {a_key, a_device});
    return entry == nullptr ? UINT64_MAX : entry->number;
}

void CDbConfig::SetString(std::string_view a_key, std::string_view a_text, EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    if (Entry* entry = FindOrAddEntry({a_key, a_device})) {
        entry->text = m_storedStrings.emplace(a_text).first->c_str();
        entry->number = 0;
        std::from_chars(a_text.data(), a_text.data() + a_text.size(), entry->number);
    }
}

void CDbConfig::SetNumber(std::string_view a_key, uint64_t a_value, EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    if (Entry* entry = FindOrAddEntry({a_key, a_device})) {
        entry->number = a_value;
    }
}

void CDbConfig::EnumAdd(std::string_view a_listName, std::string_view a_member,
                        EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    FindOrAddEntry({a_listName, a_device, s_member, a_member});
}

void CDbConfig::EnumDelete(std::string_view a_listName, std::string_view a_member,
                           EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    DeleteEntry({a_listName, a_device, s_member, a_member});
}

bool CDbConfig::EnumExists(std::string_view a_listName, std::string_view a_member,
                           EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    return ContainsKey({a_listName, a_device, s_member, a_member});
}

const char* CDbConfig::GetListMemberName(Entries::const_iterator a_position,
                                         const Key& a_listKey) const
{
    const bool isMember =
        a_position != m_entries.end() && a_position->first.starts_with(a_listKey.GetName());
    return isMember ? a_position->first.c_str() + a_listKey.GetName().size() : nullptr;
}

const char* CDbConfig::EnumGetFirst(std::string_view a_listName, EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    const Key list(a_listName, a_device, s_member);
    return CanSearchFor(list) ? GetListMemberName(m_entries.lower_bound(list.GetName()), list)
                              : nullptr;
}

const char* CDbConfig::EnumGetNext(std::string_view a_listName, std::string_view a_previous,
                                   EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    const Key previous(a_listName, a_device, s_member, a_previous);
    const auto place =
        CanSearchFor(previous) ? m_entries.find(previous.GetName()) : m_entries.end();
    return place == m_entries.end()
               ? nullptr
               : GetListMemberName(std::next(place), {a_listName, a_device, s_member});
}

bool CDbConfig::MightExcludeValuesOf(std::string_view a_settingKeyword) const
{
    const OsGuard guard(g_dbLock);
    const Key key("app_", DB_CONFIGTARGET_COMMON, a_settingKeyword);
    return GetListMemberName(m_entries.lower_bound(key.GetName()), key) != nullptr;
}

uint64_t CDbConfig::RangeGetMin(std::string_view a_rangeName, EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    const Entry* entry = Read("getmin", {a_rangeName, a_device, s_min});
    return entry == nullptr ? 0 : entry->number;
}

uint64_t CDbConfig::RangeGetMax(std::string_view a_rangeName, EDBCONFIGTARGET a_device) const
{
    const OsGuard guard(g_dbLock);
    const Entry* entry = Read("getmax", {a_rangeName, a_device, s_max});
    return entry == nullptr ? 0 : entry->number;
}

void CDbConfig::RangeSetMin(std::string_view a_rangeName, uint64_t a_value,
                            EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    if (Entry* entry = FindOrAddEntry({a_rangeName, a_device, s_min})) {
        entry->number = a_value;
    }
}

void CDbConfig::RangeSetMax(std::string_view a_rangeName, uint64_t a_value,
                            EDBCONFIGTARGET a_device)
{
    const OsGuard guard(g_dbLock);
    if (Entry* entry = FindOrAddEntry({a_rangeName, a_device, s_max})) {
        entry->number = a_value;
    }
}

const char* CDbConfig::UseLanguage(const char* a_language, bool a_isForDeviceLibrary,
                                   EDBID_FIRMWARE a_device) const
{
    const OsGuard guard(g_dbLock);
    static constexpr const char* english = "en_usa";
    static constexpr std::string_view usual = "en_usa ch_chn ch_twn cs_cze de_deu es_esp fr_fra "
                                              "it_ita jp_jpn ko_kor nl_nld pt_bra ru_rus tr_tur";

    const std::string_view list = a_isForDeviceLibrary ? "language" : "mirellanguage";
    const bool isFeeder = a_device == DB_ID_FIRMWARE_ENUM_ADF;
    const EDBCONFIGTARGET target = isFeeder ? DB_CONFIGTARGET_ADF : DB_CONFIGTARGET_FLATBED;
    if (EnumExists(list, english, target)) {
        return EnumExists(list, a_language, target) ? a_language : english;
    }
    // There is no list of languages until the inquiries have been merged, so search the text of the
    // inquiry.
    const std::string& report = (isFeeder ? m_feederInquiries : m_flatbedInquiries).opening;
    const std::string_view known = report.empty() ? usual : report;
    return known.find(a_language) != known.npos ? a_language : english;
}

void CDbConfig::Dump() const
{
    const OsGuard guard(g_dbLock);
    if (!OsLogIsEnabled(OS_LOGFLAG_DEBUG)) {
        return;
    }
    OS_LOG_DEBUG("cfg>>> Dumping CDbConfig...");
    int index = 0;
    for (const auto& [key, entry] : m_entries) {
        OS_LOG_DEBUG("cfg>>> %03d %-64s %12d %s", index++, key.c_str(),
                     static_cast<int>(entry.number), OsStrOrDefault(entry.text, "(null)"));
    }
}
