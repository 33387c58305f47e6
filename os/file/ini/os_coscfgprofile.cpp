// The functions of COsCfg that read and change keys in INI files: in a file that the caller names,
// in const.ini, and in registry.ini.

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

OsIniCache s_cache;

// Returns true if a_text contains no line break. A name or value with a line break would be split
// into two lines.
bool HasNoLineBreak(const char* a_text) { return std::strpbrk(a_text, "\r\n") == nullptr; }

EOSSTS Change(const char* a_file, const char* a_section, const char* a_key,
              std::optional<std::string> a_value)
{
    if (a_section == nullptr || a_key == nullptr || *a_key == '\0' || !HasNoLineBreak(a_section) ||
        !HasNoLineBreak(a_key) || (a_value && !OsIniText::IsValidKey(a_key))) {
        OS_LOG_SEVERE("bad key...<%s>", OsStrOrDefault(a_key));
        return OS_STS_FAILED;
    }
    return s_cache.Change(OsStrOrDefault(a_file), {a_section, a_key, std::move(a_value)});
}

} // namespace

// a_lock is ignored. The function always acquires the lock of the cache, because no caller can
// already hold it.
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
    const std::optional<std::string> value = s_cache.Get(OsStrOrDefault(a_file), a_section, a_key);
    return value ? OsStrCopyToBuffer(a_out, a_size, *value) : OS_STS_FAILED;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsCfg::ProfileSet(const char* a_file, const char* a_section, const char* a_key,
                          const char* a_value)
try {
    if (a_value == nullptr || !HasNoLineBreak(a_value)) {
        OS_LOG_SEVERE("bad value...<%s>", OsStrOrDefault(a_key));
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
    return s_cache.Flush(OsStrOrDefault(a_file));
}
OS_CATCH(OS_STS_FAILED)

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

// Creates the file a_userPath as a copy of the file a_sharedPath. Locks the folder, because another
// process may be creating the same file.
static EOSSTS CreateUserConstIni(const char* a_userPath, const char* a_sharedPath)
{
    const OsIniFolderLock lock(a_userPath);
    if (!lock || COsFile::Exists(a_userPath)) {
        return lock ? OS_STS_SUCCESS : OS_STS_FAILED;
    }
    const std::optional<std::string> content =
        OsReadIniFile(a_sharedPath, OsIniText::ms_maxFileSize);
    if (!content && COsFile::Exists(a_sharedPath)) {
        return OS_STS_FAILED;
    }
    const std::string text = content.value_or("");
    if (text.size() > OsIniText::ms_maxFileSize) {
        OS_LOG_SEVERE("profile is too large to be changed...<%s>", a_sharedPath);
        return OS_STS_FAILED;
    }
    const EOSSTS status = COsFile::ReplaceFile(a_userPath, text.data(), text.size());
    return status == OS_STS_SUCCESS ? status : OS_STS_FAILED;
}

EOSSTS COsCfg::ConstIniSet(const char* a_section, const char* a_key, const char* a_value)
{
    const char* const own = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI);
    if (own == nullptr) {
        return OS_STS_FAILED;
    }
    if (!COsFile::Exists(own) &&
        CreateUserConstIni(own, GetText(OS_CFGTAG_CONST_INI_SHARED)) != OS_STS_SUCCESS) {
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
    const bool hasFile = COsFile::Exists(own) || s_cache.HasUnwrittenChanges(own);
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
    std::string key = OsStrOrDefault(a_key);
    std::replace_if(
        key.begin(), key.end(), [](unsigned char a_each) { return !std::isalnum(a_each); }, '_');
    return ProfileGet(file.c_str(), sections[a_kind - 1], key.c_str(), a_out, a_size);
}
