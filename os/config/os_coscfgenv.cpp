// The functions of COsCfg for environment variables.

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <strings.h>
#include <unistd.h>
#include <vector>

#include "os/base/os_object.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_coscfgimpl.h"
#include "os/config/os_environment.h"

// An empty variable counts as not set, so a_default replaces it. After OS_STS_BADARGUMENT the
// buffer is untouched; after OS_STS_NOROOM it holds the truncated text.
EOSSTS COsCfg::GetEnv(const char* a_name, const char* a_default, size_t a_bytes, char* a_value,
                      bool)
{
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szEnvName is null");
        return OS_STS_BADARGUMENT;
    }
    if (*a_name == '\0') {
        OS_LOG_ERROR("a_szEnvName is empty");
        return OS_STS_BADARGUMENT;
    }
    if (a_value == nullptr) {
        OS_LOG_ERROR("a_szValue is null...<%s>", a_name);
        return OS_STS_BADARGUMENT;
    }
    if (a_bytes < 2) {
        OS_LOG_ERROR("a_sizetBytes <= 1...<%s> %d", a_name, static_cast<int>(a_bytes));
        return OS_STS_BADARGUMENT;
    }

    const int size = static_cast<int>(a_bytes);
    const char* value = getenv(a_name);
    if (value != nullptr && *value != '\0') {
        // The result of snprintf is the length of the whole text without its terminator, so a
        // length equal to size is already too long: 16 characters in a 16-byte buffer give 16, and
        // only 15 are stored.
        const int length = std::snprintf(a_value, a_bytes, "%s", value);
        if (length >= size) {
            OS_LOG_ERROR("GetEnv error...<%s> %d %d", a_name, length, size);
            return OS_STS_NOROOM;
        }
        return OS_STS_SUCCESS;
    }
    if (std::snprintf(a_value, a_bytes, "%s", OsStrOrDefault(a_default)) >= size) {
        OS_LOG_ERROR("GetEnv error...<%s> <%s> %d", a_name, a_default, size);
        return OS_STS_NOROOM;
    }
    return OS_STS_SUCCESS;
}

long COsCfg::GetEnvLong(const char* a_name, long a_default)
{
    if (a_name == nullptr) {
        OS_LOG_SEVERE("a_szEnvName is null...");
        return 0;
    }
    // Room for 31 characters. GetEnv fails for a longer text, and the caller gets a_default rather
    // than a number parsed from a truncated text.
    char value[32];
    return GetEnv(a_name, nullptr, sizeof value, value) == OS_STS_SUCCESS
               ? OsParseCfgLong(value, a_default)
               : a_default;
}

bool COsCfg::GetEnvBool(const char* a_name, bool a_default)
{
    if (a_name == nullptr) {
        OS_LOG_SEVERE("a_szEnvName is null...");
        return false;
    }
    char value[16];
    // Passing the default as text sends an unset or empty variable through the same comparisons as
    // a set one.
    if (GetEnv(a_name, a_default ? "true" : "false", sizeof value, value) != OS_STS_SUCCESS) {
        return a_default;
    }
    if (strcasecmp(value, "true") == 0 || std::strcmp(value, "1") == 0) {
        return true;
    }
    if (strcasecmp(value, "false") == 0 || std::strcmp(value, "0") == 0) {
        return false;
    }
    OS_LOG_SEVERE("unrecognized value...<%s>, returning default...%d", value, a_default);
    return a_default;
}

int COsCfg::ExistEnv(const char* a_name)
{
    if (a_name == nullptr) {
        OS_LOG_SEVERE("a_szEnvName is null...");
        return 1;
    }
    // Unlike GetEnv, this counts a variable with an empty value as set.
    return getenv(a_name) == nullptr ? 1 : 0;
}

EOSSTS COsCfg::SetEnv(const char* a_name, const char* a_value)
try {
    if (a_name == nullptr || *a_name == '\0') {
        OS_LOG_ERROR("SetEnv bad arg...");
        return OS_STS_BADARGUMENT;
    }
    // Only null deletes the variable. An empty string is a value like others and continues below.
    if (a_value == nullptr) {
        OsRemoveEnvVariable(a_name);
        return OS_STS_SUCCESS;
    }
    const char* current = getenv(a_name);
    if (current != nullptr && std::strcmp(current, a_value) == 0) {
        // Don't write the same value again, because other threads may be reading the environment.
        return OS_STS_SUCCESS;
    }
    if (!OsSetEnvVariable(a_name, a_value)) {
        OS_LOG_ERROR("SetEnv error...<%s> <%s>", a_name, a_value);
        return OS_STS_NOROOM;
    }
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_NOROOM)

EOSSTS COsCfg::SetEnvUtf8ToUnicode(const char* a_name, const char* a_value)
{
    return SetEnv(a_name, a_value);
}

const OsCfgEnvRow* COsCfg::GetEnvList()
try {
    // The rows point into these copies, not into the environment, so a caller can delete variables
    // while it walks the list, as RemoveEveryVariable does.
    static thread_local std::vector<std::string> texts; // each has the form "NAME\0value"
    static thread_local std::vector<OsCfgEnvRow> rows;
    const std::vector<const char*> environment = OsGetEnvironment();
    if (environment.empty()) {
        return nullptr;
    }
    texts.clear();
    rows.clear();
    for (const char* const entry : environment) {
        if (*entry != '=') {
            texts.emplace_back(entry);
        }
    }
    // Pointers are taken only once texts is complete. Adding an entry could reallocate the vector
    // and move short strings, whose characters lie inside the string object.
    for (std::string& text : texts) {
        const size_t equals = text.find('=');
        if (equals == std::string::npos) {
            rows.push_back({text.c_str(), ""});
        } else {
            // Splits at the first equals sign: "A=b=c" becomes the name "A" and the value "b=c".
            text[equals] = '\0';
            rows.push_back({text.c_str(), text.c_str() + equals + 1});
        }
    }
    rows.push_back({nullptr, nullptr});
    return rows.data();
}
OS_CATCH(nullptr)

bool COsCfg::IsService(bool)
{
    // Evaluated on the first call only, so later changes to TERM don't alter the answer.
    static const bool isService = [] {
        const char* terminal = getenv("TERM");
        return terminal == nullptr || *terminal == '\0';
    }();
    return isService;
}

OsEnvironmentScope::OsEnvironmentScope(const char* a_name, const std::string& a_value)
    : m_name(a_name)
{
    // Copies the old value, because changing the variable can invalidate the pointer from getenv.
    // If the variable isn't set, m_oldValue stays empty, which differs from holding an empty
    // string.
    if (const char* const before = getenv(m_name)) {
        m_oldValue = before;
    }
    std::ignore = COsCfg::SetEnv(m_name, a_value.c_str()); // SetEnv logs errors
}

OsEnvironmentScope::~OsEnvironmentScope()
{
    // Deletes a variable that didn't exist before. Nested scopes for the same name must end in
    // reverse order to bring back the first value.
    std::ignore = COsCfg::SetEnv(m_name, m_oldValue ? m_oldValue->c_str() : nullptr);
}
