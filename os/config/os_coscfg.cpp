// Stores the configuration values and finds them by their numbers or names.

#include "os/config/os_coscfg.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <strings.h>
#include <utility>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfgimpl.h"

namespace {

constexpr OsCfgNamedId s_sections[] = {
    {"dsIdentity", OS_CFGSECTION_DSIDENTITY}, {"Brand", OS_CFGSECTION_BRAND},
    {"Simulation", OS_CFGSECTION_SIMULATION}, {"SupportedSizes", OS_CFGSECTION_SUPPORTEDSIZES},
    {"TAV_ALL.DS", OS_CFGSECTION_TAVALL},     {nullptr, 0},
};

constexpr OsCfgNamedId s_tags[] = {
#define OS_CFGTAG(a_section, a_number, a_tag, a_name, a_value) {a_name, a_number},
#include "os/base/os_coscfgtags.inc"
#undef OS_CFGTAG
    {nullptr, 0},
};

struct Default {
    unsigned section;
    unsigned tag;
    const char* value;
};

constexpr Default s_defaults[] = {
#define OS_CFGTAG(a_section, a_number, a_tag, a_name, a_value)                                     \
    {OS_CFGSECTION_##a_section, a_number, a_value},
#include "os/base/os_coscfgtags.inc"
#undef OS_CFGTAG
};

// Returns the number that belongs to a name, or 0 if the list doesn't contain the name.
unsigned FindIdByName(const OsCfgNamedId* a_list, const char* a_name)
{
    for (; a_list->name != nullptr; ++a_list) {
        if (strcasecmp(a_list->name, a_name) == 0) {
            return a_list->id;
        }
    }
    return 0;
}

} // namespace

long OsParseCfgLong(const char* a_text, long a_fallback)
{
    if (*a_text == '\0') {
        return a_fallback;
    }
    // Read a 64-bit number, so that a mask such as 0xFFFFFFFF also gets the right bits if long has
    // only 32 bits.
    char* end = nullptr;
    const long long number = std::strtoll(a_text, &end, 0);
    // Versions can contain 08 and 09, which aren't valid octal numbers. Read them as decimal
    // numbers.
    const bool isDecimal = *end >= '0' && *end <= '9';
    return static_cast<long>(isDecimal ? std::strtoll(a_text, nullptr, 10) : number);
}

COsCfgImpl::COsCfgImpl(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_configKeysXml,
                       const OsCfgVersion* a_version, bool a_forceSetAccess,
                       const char* a_application)
    : m_uniqueName(OsStrOrDefault(a_uniqueName)), m_entity(a_entity),
      m_forceSetAccess(a_forceSetAccess), m_application(OsStrOrDefault(a_application))
{
    if (a_version != nullptr) {
        m_version = *a_version;
    }
    if (a_configKeysXml != nullptr) {
        ParseCustomKeys(a_configKeysXml);
    }
}

// Returns the table element for a value, or null if the section or key doesn't exist.
const char** COsCfgImpl::Find(unsigned a_section, unsigned a_tag)
{
    if (a_section >= ms_customKeyBase && a_tag >= ms_customKeyBase) {
        const unsigned section = a_section - ms_customKeyBase;
        const unsigned tag = a_tag - ms_customKeyBase;
        return section < m_customKeys.sectionCount && tag < m_customKeys.tagCount
                   ? &m_customKeys.values[section * m_customKeys.tagCount + tag]
                   : nullptr;
    }
    return a_section >= 1 && a_section < ms_sectionCount && a_tag >= 1 && a_tag < ms_tagCount
               ? &m_values[a_section][a_tag]
               : nullptr;
}

const char* COsCfgImpl::Get(unsigned a_section, unsigned a_tag)
{
    const char** place = Find(a_section, a_tag);
    const char* const value = place == nullptr ? "" : OsStrOrDefault(Read(*place));
    return value == ms_unknownDesktop ? GetDesktopFolder() : value;
}

const char* COsCfgImpl::GetValueByName(const char* a_section, const char* a_key)
{
    if (a_section == nullptr || a_key == nullptr) {
        return "";
    }
    if (m_customKeys.values != nullptr) {
        const unsigned section = FindIdByName(m_customKeys.sections, a_section);
        const unsigned tag = FindIdByName(m_customKeys.tags, a_key);
        if (section != 0 && tag != 0) {
            return Get(section, tag);
        }
    }
    return Get(FindIdByName(s_sections, a_section), FindIdByName(s_tags, a_key));
}

void COsCfgImpl::ForEachValue(const ValueCallback& a_callback)
{
    const auto visit = [&](const OsCfgNamedId* a_sections, const OsCfgNamedId* a_tags) {
        for (; a_sections->name != nullptr; ++a_sections) {
            for (const OsCfgNamedId* tag = a_tags; tag->name != nullptr; ++tag) {
                const char** place = Find(a_sections->id, tag->id);
                if (place != nullptr && Read(*place) != nullptr) {
                    a_callback(a_sections->name, tag->name, Get(a_sections->id, tag->id));
                }
            }
        }
    };
    visit(s_sections, s_tags);
    if (m_customKeys.values != nullptr) {
        visit(m_customKeys.sections, m_customKeys.tags);
    }
}

// Stores a value from an INI file. The key can be defined by the library (s_tags), by the program
// (m_customKeys), or by both.
void COsCfgImpl::SetValueFromFile(const std::string& a_section, const std::string& a_key,
                                  const char* a_value)
{
    const unsigned tag = m_isLoaded ? 0 : FindIdByName(s_tags, a_key.c_str());
    // Ignore folders, except for the desktop. Otherwise other users could choose files that this
    // process reads before RestoreFolderValues is called.
    const bool isFolder = m_folders.contains(static_cast<EOSCFGTAG>(tag));
    if (tag != 0 && (!isFolder || tag == OS_CFGTAG_DESKTOP_DIRECTORY)) {
        // An unknown section isn't an error: its keys are ignored.
        std::ignore = Set(FindIdByName(s_sections, a_section.c_str()), tag, a_value);
    }
    if (m_customKeys.values == nullptr) {
        return;
    }
    const unsigned callerSection = FindIdByName(m_customKeys.sections, a_section.c_str());
    const unsigned callerTag = FindIdByName(m_customKeys.tags, a_key.c_str());
    if (callerSection != 0 && callerTag != 0) {
        const char** place = Find(callerSection, callerTag);
        m_replacedValues.push_back({place, *place});
        Write(*place, a_value);
    }
}

COsCfgImpl::~COsCfgImpl()
{
    RestoreValuesReplacedByConstIni(); // the caller's values may point to strings in m_strings
    // Don't free the strings yet, because another thread may still be reading one of them.
    static std::forward_list<std::string> s_last;
    s_last = std::move(m_strings);
}

EOSSTS COsCfgImpl::Set(unsigned a_section, unsigned a_tag, const char* a_value)
{
    const char** place = Find(a_section, a_tag);
    if (place == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    Write(*place, a_value);
    return OS_STS_SUCCESS;
}

const char* COsCfgImpl::StoreString(std::string a_text)
{
    return m_strings.emplace_front(std::move(a_text)).c_str();
}

void COsCfgImpl::CopyAndSetValue(EOSCFGSECTION a_section, EOSCFGTAG a_tag, std::string a_value)
{
    Write(m_values[a_section][a_tag], StoreString(std::move(a_value)));
}

void COsCfgImpl::Clear()
{
    for (auto& section : m_values) {
        for (const char*& value : section) {
            Write(value, nullptr);
        }
    }
}

void COsCfgImpl::SetDefaults()
{
    Clear();
    for (const Default& row : s_defaults) {
        Write(m_values[row.section][row.tag], row.value);
    }
}

COsCfg::COsCfg(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_configKeysXml,
               const OsCfgVersion* a_version, bool a_forceSetAccess, const char* a_application)
{
    m_impl = OS_NEW(COsCfgImpl, a_uniqueName, a_entity, a_configKeysXml, a_version,
                    a_forceSetAccess, a_application);
    g_poscfg = this; // set this before Load, whose functions use g_poscfg
    Load();
    errno = 0;
}

COsCfg::~COsCfg()
{
    if (g_poscfg == this) {
        g_poscfg = nullptr;
    }
}

const char* COsCfg::Get(unsigned a_section, unsigned a_tag) const
{
    return OsCallImpl(m_impl, &COsCfgImpl::Get, a_section, a_tag);
}

const char* COsCfg::Get(const char* a_section, const char* a_tag) const
{
    return OsCallImpl(m_impl, &COsCfgImpl::GetValueByName, a_section, a_tag);
}

EOSSTS COsCfg::Set(unsigned a_section, unsigned a_tag, const char* a_value)
{
    return OsCallImpl(m_impl, &COsCfgImpl::Set, a_section, a_tag, a_value);
}

void COsCfg::AddCallerTable(const char* a_configKeysXml)
{
    OsCallImpl(m_impl, &COsCfgImpl::AddCustomKeysAndReadValues, a_configKeysXml);
}

void COsCfg::Load() { OsCallImpl(m_impl, &COsCfgImpl::Load); }

const char* COsCfg::GetText(unsigned a_section, unsigned a_tag)
{
    const OsGlobal<COsCfg>::Reference config(g_poscfg);
    return config ? OsStrOrDefault(config->Get(a_section, a_tag)) : "";
}

std::string OsGetCfgText(EOSCFGTAG a_tag)
{
    // `config` prevents other threads from deleting the configuration while the string from GetText
    // is used.
    const OsGlobal<COsCfg>::Reference config(g_poscfg);
    return COsCfg::GetText(a_tag);
}
long OsGetCfgLong(EOSCFGTAG a_tag, long a_fallback) { return COsCfg::GetLong(a_tag, a_fallback); }
long OsGetEnvLong(const char* a_name, long a_fallback)
{
    return COsCfg::GetEnvLong(a_name, a_fallback);
}

long COsCfg::GetLong(unsigned a_section, unsigned a_tag, long a_fallback)
{
    // `config` prevents other threads from deleting the configuration while the string from GetText
    // is used.
    const OsGlobal<COsCfg>::Reference config(g_poscfg);
    return OsParseCfgLong(GetText(a_section, a_tag), a_fallback);
}

void COsCfg::SetModelName(const char* a_name)
{
    constexpr size_t maxLength = 511;
    OsCallImpl(m_impl, &COsCfgImpl::CopyAndSetValue, OS_CFGSECTION_DSIDENTITY,
               OS_CFGTAG_MODEL_DIRECTORY, std::string(OsStrOrDefault(a_name), 0, maxLength));
}

const char* COsCfg::InfoGetString(EOSCFGINFO a_item, int a_index, bool) const
{
    return m_impl == nullptr ? "(nodata)" : m_impl->GetMachineInfo().GetString(a_item, a_index);
}

long long COsCfg::InfoGetLongLong(EOSCFGINFO a_item, int a_index, bool) const
{
    return m_impl == nullptr ? 0 : m_impl->GetMachineInfo().GetNumber(a_item, a_index);
}

long COsCfg::InfoGetLong(EOSCFGINFO a_item, int a_index, bool a_reserved) const
{
    return static_cast<long>(InfoGetLongLong(a_item, a_index, a_reserved));
}

bool COsCfg::InfoGetBool(EOSCFGINFO a_item, int a_index, bool a_reserved) const
{
    return InfoGetLongLong(a_item, a_index, a_reserved) != 0;
}

bool OsIsRunningInScannerService()
{
    return std::strstr(COsCfg::GetText(OS_CFGTAG_APPLICATION), "vuscannerservice") != nullptr ||
           COsCfg::GetEnvLong("TAV_RAVTSTASVUSCANNERSERVICE", 0) != 0;
}

char** COsCfg::GetThrowAwayPointer()
{
    static thread_local char* pointer = nullptr;
    return &pointer;
}
