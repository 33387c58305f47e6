// Passes the <arguments> text of the OS services to the programs that this process starts, and to
// the libraries that it loads. Programs get the text in their environment. Libraries read it from
// the environment of this process.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <set>
#include <signal.h>
#include <string_view>
#include <strings.h>
#include <unistd.h>
#include <utility>

#include "os/base/os_mutex.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_environment.h"
#include "os/start/os_servicesstate.h"

namespace {

constexpr const char* s_argumentsVariable = "TAV_OSSERVICESARGUMENTS";
constexpr const char* s_argumentsVariableUnicode = "TAV_OSSERVICESARGUMENTSUNICODE";
constexpr const char* s_disablingVariable = "TAV_OSSERVICESARGUMENTSDISABLED";

OsMutex s_lock; // protects GetArgumentsText() and GetPublishedThreads()

std::string& GetArgumentsText() OS_REQUIRES(s_lock)
{
    static std::string text;
    return text;
}

// Locked from the time when the <arguments> text is written to the environment until the library
// that reads it has been loaded. The same thread can acquire the lock again, because the library
// may itself load libraries or start programs while it is being loaded.
OsMutex s_publishLock;
thread_local int t_publishCount = 0; // how often this thread has acquired s_publishLock

// Returns the name of the environment variable in which the thread a_thread passes the <arguments>
// text to a library that it loads. The variable a_variable contains the same text, but another
// copy of this library in the process may overwrite it.
std::string GetThreadVariableName(const char* a_variable, pid_t a_thread)
{
    char name[96];
    std::snprintf(name, sizeof name, "%s_%llx_%llx", a_variable,
                  static_cast<unsigned long long>(getpid()),
                  static_cast<unsigned long long>(a_thread));
    return name;
}

// The threads for which PublishInEnvironment has set environment variables.
// RemoveVariablesOfEndedThreads uses this list to delete the variables of threads that have ended.
std::set<pid_t>& GetPublishedThreads() OS_REQUIRES(s_lock)
{
    static std::set<pid_t> threads;
    return threads;
}

void RemoveThreadVariables(pid_t a_thread) OS_REQUIRES(s_lock)
{
    OsRemoveEnvVariable(GetThreadVariableName(s_argumentsVariable, a_thread).c_str());
    OsRemoveEnvVariable(GetThreadVariableName(s_argumentsVariableUnicode, a_thread).c_str());
}

// PublishInEnvironment sets environment variables for each thread that calls it. This function
// deletes the variables of threads that have ended.
void RemoveVariablesOfEndedThreads() OS_REQUIRES(s_lock)
{
    std::erase_if(GetPublishedThreads(), [](pid_t a_thread) OS_REQUIRES(s_lock) {
        const bool hasEnded = tgkill(getpid(), a_thread, 0) != 0;
        if (hasEnded) {
            RemoveThreadVariables(a_thread);
        }
        return hasEnded;
    });
}

void RemoveCommonVariables() OS_REQUIRES(s_lock)
{
    OsRemoveEnvVariable(s_argumentsVariable);
    OsRemoveEnvVariable(s_argumentsVariableUnicode);
}

void RemoveAllArgumentsVariables() OS_REQUIRES(s_lock)
{
    for (const OsCfgEnvRow* row = COsCfg::GetEnvList(); row != nullptr && row->name != nullptr;
         ++row) {
        if (strncasecmp(row->name, s_argumentsVariable, std::strlen(s_argumentsVariable)) == 0) {
            OsRemoveEnvVariable(row->name);
        }
    }
}

bool IsArgumentsVariable(std::string_view a_entry)
{
    return OsIsEnvVariableNamed(a_entry, s_argumentsVariable) ||
           OsIsEnvVariableNamed(a_entry, s_argumentsVariableUnicode) ||
           a_entry.starts_with("TAV_OSSERVICESARGUMENTS_") ||
           a_entry.starts_with("TAV_OSSERVICESARGUMENTSUNICODE_");
}

} // namespace

OsServicesState& OsGetServicesState()
{
    static OsServicesState state;
    return state;
}

std::string OsServicesGetArguments()
{
    const OsGuard guard(s_lock);
    return GetArgumentsText();
}

void OsServicesStoreArguments(std::string a_argumentsXml)
{
    const OsGuard guard(s_lock);
    GetArgumentsText() = std::move(a_argumentsXml);
}

bool OsServicesAreArgumentsFromParent(const std::string& a_argumentsXml)
{
    // This file contains the environment with which the process was started.
    std::ifstream file("/proc/self/environ", std::ios::binary);
    const std::string environment((std::istreambuf_iterator<char>(file)), {});
    return environment.find(a_argumentsXml) != std::string::npos;
}

static void PublishInEnvironment(const std::string& a_text)
{
    const OsGuard guard(s_lock);
    RemoveVariablesOfEndedThreads();
    GetPublishedThreads().insert(gettid());
    for (const std::string& name :
         {GetThreadVariableName(s_argumentsVariableUnicode, gettid()),
          GetThreadVariableName(s_argumentsVariable, gettid()),
          std::string(s_argumentsVariableUnicode), std::string(s_argumentsVariable)}) {
        std::ignore = COsCfg::SetEnv(name.c_str(), a_text.c_str()); // SetEnv logs errors
    }
}

// The compiler doesn't check the locking here, because a thread acquires the lock in one call and
// releases it in another.
void COsCfg::OsCfgServicesArgumentsSetAndLock(bool a_lock) OS_UNCHECKED_LOCKING
{
    if (!a_lock) {
        if (t_publishCount > 0 && --t_publishCount == 0) {
            s_publishLock.unlock();
        }
        return;
    }
    if (t_publishCount++ == 0) {
        s_publishLock.lock();
    }
    const auto publish = [] {
        const std::string text = OsServicesGetArguments();
        OS_LOG_DEBUG("TAV_OSSERVICESARGUMENTS set...<%s>", text.c_str());
        if (!text.empty()) {
            PublishInEnvironment(text);
        }
    };
    OsCatchExceptions(publish, 0); // no exception may reach the caller, who still has to unlock
}

void COsCfg::OsCfgServicesArgumentsGet(char* a_buffer, size_t a_bytes, bool a_any)
try {
    if (a_any || std::strcmp(OsStrOrDefault(getenv(s_disablingVariable)), "1") == 0) {
        const OsGuard guard(s_lock);
        OsRemoveEnvVariable(s_disablingVariable);
        RemoveThreadVariables(gettid());
        RemoveCommonVariables();
    }

    std::string text;
    std::string variable = s_argumentsVariable;
    for (const std::string& name :
         {GetThreadVariableName(s_argumentsVariableUnicode, gettid()),
          GetThreadVariableName(s_argumentsVariable, gettid()),
          std::string(s_argumentsVariableUnicode), std::string(s_argumentsVariable)}) {
        const char* value = getenv(name.c_str());
        if (value != nullptr && std::strstr(value, "<arguments>") != nullptr &&
            std::strstr(value, "</arguments>") != nullptr) {
            text = value;
            variable = name;
            break;
        }
    }
    OsGetServicesState().argumentsVariable = variable;
    if (a_buffer == nullptr || a_bytes == 0) {
        OsServicesStoreArguments(std::move(text));
    } else {
        // If the text doesn't fit, a_buffer receives an empty string.
        std::ignore = OsStrCopyToBuffer(a_buffer, a_bytes, text);
    }
}
OS_CATCH()

void COsCfg::OsCfgServicesArgumentsClear(int a_flags)
try {
    const OsGuard guard(s_lock);
    if ((a_flags & OS_CFGCLEAR_TEXT) != 0) {
        GetArgumentsText().clear();
    }
    if ((a_flags & OS_CFGCLEAR_VARIABLES) != 0) {
        RemoveVariablesOfEndedThreads();
        GetPublishedThreads().insert(gettid());
        for (const pid_t thread : std::exchange(GetPublishedThreads(), {})) {
            RemoveThreadVariables(thread);
        }
        if (OsGetServicesState().hasNoParentArguments || (a_flags & OS_CFGCLEAR_INHERITED) != 0) {
            RemoveCommonVariables();
        }
    }
    if ((a_flags & OS_CFGCLEAR_ALL) != 0) {
        RemoveAllArgumentsVariables();
    }
}
OS_CATCH()

std::vector<std::string> COsCfg::ChildEnvironment(const std::vector<std::string>& a_extra)
{
    const auto isReplaced = [&](const char* a_entry) {
        return std::ranges::any_of(a_extra, [&](const std::string& a_new) {
            return OsIsEnvVariableNamed(a_entry,
                                        std::string_view(a_new).substr(0, a_new.find('=')));
        });
    };
    const OsGuard guard(s_lock);
    std::vector<std::string> result;
    for (const char* const entry : OsGetEnvironment()) {
        const bool isEmpty = std::string_view(entry).ends_with('=');
        if (!isReplaced(entry) &&
            !(IsArgumentsVariable(entry) && (isEmpty || !GetArgumentsText().empty()))) {
            result.emplace_back(entry);
        }
    }
    if (!GetArgumentsText().empty()) {
        result.push_back(std::string(s_argumentsVariable) + "=" + GetArgumentsText());
        result.push_back(std::string(s_argumentsVariableUnicode) + "=" + GetArgumentsText());
    }
    result.insert(result.end(), a_extra.begin(), a_extra.end());
    return result;
}
