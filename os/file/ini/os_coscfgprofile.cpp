// The functions of COsCfg that read and change keys in INI files: in any file, in the constants
// files and in registry.ini.

#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>
#include <string>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/ini/os_coscfgprofilecache.h"
#include "os/file/os_cosfile.h"

namespace {

OsProfileCache s_cache;

// Returns true if a_text contains no line break. A name or value with a line break would be split
// into two lines.
bool IsLine(const char* a_text) { return std::strpbrk(a_text, "\r\n") == nullptr; }

EOSSTS Change(const char* a_file, const char* a_section, const char* a_key,
              std::optional<std::string> a_value)
{
    if (a_section == nullptr || a_key == nullptr || *a_key == '\0' || !IsLine(a_section) ||
        !IsLine(a_key) || (a_value && !OsIniText::CanHold(a_key))) {
        OS_LOG_SEVERE("bad key...<%s>", OsStrOr(a_key));
        return OS_STS_FAILED;
    }
    return s_cache.Change(OsStrOr(a_file), {a_section, a_key, std::move(a_value)});
}

} // namespace

// a_lock is ignored: the cache always acquires its lock, which no caller can already hold.
EOSSTS COsCfg::ProfileGet(const char* a_file, const char* a_section, const char* a_key, char* a_out,
                          size_t a_size, [[maybe_unused]] bool a_lock)
try {
    if (a_out == nullptr || a_size == 0) {
        return OS_STS_FAILED;
    }
    *a_out = '\0';
    if (a_section == nullptr || a_key == nullptr) {
        return OS_STS_FAILED;
    }
    const std::optional<std::string> value = s_cache.Get(OsStrOr(a_file), a_section, a_key);
    return value ? OsStrGive(a_out, a_size, *value) : OS_STS_FAILED;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsCfg::ProfileSet(const char* a_file, const char* a_section, const char* a_key,
                          const char* a_value)
try {
    if (a_value == nullptr || !IsLine(a_value)) {
        OS_LOG_SEVERE("bad value...<%s>", OsStrOr(a_key));
        return OS_STS_FAILED;
    }
    return Change(a_file, a_section, a_key, a_value);
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsCfg::ProfileDelete(const char* a_file, const char* a_section, const char* a_key)
try {
    return Change(a_file, a_section, a_key, std::nullopt);
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsCfg::ProfileFlush(const char* a_file)
try {
    return s_cache.Flush(OsStrOr(a_file));
}
OS_CATCH(OS_STS_FAILED)

// Reads the user's own constants file if it exists, otherwise the file that all users share.
EOSSTS COsCfg::ConstIniGet(const char* a_section, const char* a_key, char* a_out, size_t a_size)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    const bool hasOwn = COsFile::Exists(own);
    return ProfileGet(hasOwn ? own : GetText(OS_CFGTAG_CONST_INI_SHARED), a_section, a_key, a_out,
                      a_size);
}

// Creates the user's own constants file as a copy of the shared file. Holds the lock because
// another process may be creating the same file.
static EOSSTS CreateOwn(const char* a_own, const char* a_shared)
{
    const OsProfileLock lock(a_own);
    if (!lock || COsFile::Exists(a_own)) {
        return lock ? OS_STS_SUCCESS : OS_STS_FAILED;
    }
    const std::optional<std::string> content = OsIniRead(a_shared, OsIniText::ms_most);
    if (!content && COsFile::Exists(a_shared)) {
        return OS_STS_FAILED;
    }
    const std::string text = content.value_or("");
    if (text.size() > OsIniText::ms_most) {
        OS_LOG_SEVERE("profile is too large to be changed...<%s>", a_shared);
        return OS_STS_FAILED;
    }
    const EOSSTS status = COsFile::ReplaceFile(a_own, text.data(), text.size());
    return status == OS_STS_SUCCESS ? status : OS_STS_FAILED;
}

EOSSTS COsCfg::ConstIniSet(const char* a_section, const char* a_key, const char* a_value)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    if (!COsFile::Exists(own) &&
        CreateOwn(own, GetText(OS_CFGTAG_CONST_INI_SHARED)) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    return ProfileSet(own, a_section, a_key, a_value);
}

EOSSTS COsCfg::ConstIniFlush()
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    const bool hasFile = COsFile::Exists(own) || s_cache.IsChanged(own);
    return hasFile ? ProfileFlush(own) : OS_STS_SUCCESS;
}

EOSSTS COsCfg::GetRegistry(int a_kind, const char* a_key, char* a_out, size_t a_size,
                           [[maybe_unused]] int a_reserved)
{
    static constexpr const char* sections[] = {"machine", "user"};
    const char* const folder = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SYSTEM_DIRECTORY);
    if (folder == nullptr) {
        return OS_STS_FAILED;
    }
    const std::string file =
        std::string(folder) + '/' + GetText(OS_CFGTAG_MODEL_DIRECTORY) + "/registry.ini";
    if (!COsFile::Exists(file.c_str())) {
        return OS_STS_FAILED;
    }
    if (a_kind < 1 || a_kind > 2) {
        OS_LOG_SEVERE("bad a_eoscfgregistry...%d", a_kind);
        return OS_STS_BADARGUMENT;
    }
    std::string key = OsStrOr(a_key);
    std::replace_if(
        key.begin(), key.end(), [](unsigned char a_each) { return !std::isalnum(a_each); }, '_');
    return ProfileGet(file.c_str(), sections[a_kind - 1], key.c_str(), a_out, a_size);
}
