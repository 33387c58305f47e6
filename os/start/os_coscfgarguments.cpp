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

constexpr const char* s_variable = "TAV_OSSERVICESARGUMENTS";
constexpr const char* s_variableUnicode = "TAV_OSSERVICESARGUMENTSUNICODE";
constexpr const char* s_variableDisabled = "TAV_OSSERVICESARGUMENTSDISABLED";

OsMutex s_lock; // protects Text() and Threads()

std::string& Text() OS_REQUIRES(s_lock)
{
    static std::string text;
    return text;
}

// Locked while arguments are published for a library: from the time when they are written to the
// environment until the library has been loaded, which may take long. The thread that holds the
// lock can acquire it again, because the library may itself load libraries or start programs while
// it is being loaded.
OsMutex s_publishing;
thread_local int t_publishing = 0; // how often this thread has acquired s_publishing

// Returns the name of an environment variable for the arguments that only one thread uses.
//
// A process can contain several copies of this library, which share the environment, but not
// s_publishing. The copies can therefore overwrite each other's arguments in the variables for all
// threads. Only the variable of the thread that loads a library is certain to remain until the
// library has read it.
std::string ThreadVariable(const char* a_variable, pid_t a_thread)
{
    char name[96];
    std::snprintf(name, sizeof name, "%s_%llx_%llx", a_variable,
                  static_cast<unsigned long long>(getpid()),
                  static_cast<unsigned long long>(a_thread));
    return name;
}

// The threads for which this library has set variables with the names from ThreadVariable. These
// variables remain after a library has been loaded, because the library may read them much later.
std::set<pid_t>& Threads() OS_REQUIRES(s_lock)
{
    static std::set<pid_t> threads;
    return threads;
}

void RemoveThreadVariables(pid_t a_thread) OS_REQUIRES(s_lock)
{
    OsRemoveVariable(ThreadVariable(s_variable, a_thread).c_str());
    OsRemoveVariable(ThreadVariable(s_variableUnicode, a_thread).c_str());
}

// Deletes the variables of threads that have ended. Otherwise, if the host process creates a thread
// for each scan, the environment would grow with each scan.
void ForgetEndedThreads() OS_REQUIRES(s_lock)
{
    std::erase_if(Threads(), [](pid_t a_thread) OS_REQUIRES(s_lock) {
        const bool hasEnded = tgkill(getpid(), a_thread, 0) != 0;
        if (hasEnded) {
            RemoveThreadVariables(a_thread);
        }
        return hasEnded;
    });
}

void RemoveVariables() OS_REQUIRES(s_lock)
{
    OsRemoveVariable(s_variable);
    OsRemoveVariable(s_variableUnicode);
}

void RemoveEveryVariable() OS_REQUIRES(s_lock)
{
    for (const OsCfgEnvRow* row = COsCfg::GetEnvList(); row != nullptr && row->name != nullptr;
         ++row) {
        if (strncasecmp(row->name, s_variable, std::strlen(s_variable)) == 0) {
            OsRemoveVariable(row->name);
        }
    }
}

// Returns true if a_entry is an environment variable that contains arguments, for all threads or
// for a single thread.
bool IsArguments(std::string_view a_entry)
{
    return OsIsVariable(a_entry, s_variable) || OsIsVariable(a_entry, s_variableUnicode) ||
           a_entry.starts_with("TAV_OSSERVICESARGUMENTS_") ||
           a_entry.starts_with("TAV_OSSERVICESARGUMENTSUNICODE_");
}

} // namespace

OsServicesState& OsServices()
{
    static OsServicesState state;
    return state;
}

std::string OsServicesArguments()
{
    const OsGuard guard(s_lock);
    return Text();
}

void OsServicesKeepArguments(std::string a_text)
{
    const OsGuard guard(s_lock);
    Text() = std::move(a_text);
}

bool OsServicesIsFromOutside(const std::string& a_text)
{
    // This file contains the environment with which the process was started.
    std::ifstream file("/proc/self/environ", std::ios::binary);
    const std::string environment((std::istreambuf_iterator<char>(file)), {});
    return environment.find(a_text) != std::string::npos;
}

static void Publish(const std::string& a_text)
{
    const OsGuard guard(s_lock);
    ForgetEndedThreads();
    Threads().insert(gettid());
    for (const std::string& name :
         {ThreadVariable(s_variableUnicode, gettid()), ThreadVariable(s_variable, gettid()),
          std::string(s_variableUnicode), std::string(s_variable)}) {
        std::ignore = COsCfg::SetEnv(name.c_str(), a_text.c_str()); // SetEnv logs errors
    }
}

// The compiler doesn't check the locking here, because a thread acquires the lock in one call and
// releases it in another.
void COsCfg::OsCfgServicesArgumentsSetAndLock(bool a_lock) OS_UNCHECKED_LOCKING
{
    if (!a_lock) {
        if (t_publishing > 0 && --t_publishing == 0) {
            s_publishing.unlock();
        }
        return;
    }
    if (t_publishing++ == 0) {
        s_publishing.lock();
    }
    const auto publish = [] {
        const std::string text = OsServicesArguments();
        OS_LOG_DEBUG("TAV_OSSERVICESARGUMENTS set...<%s>", text.c_str());
        if (!text.empty()) {
            Publish(text);
        }
    };
    OsCatch(publish, 0); // no exception may reach the caller, who still has to unlock
}

void COsCfg::OsCfgServicesArgumentsGet(char* a_buffer, size_t a_bytes, bool a_any)
try {
    if (a_any || std::strcmp(OsStrOr(getenv(s_variableDisabled)), "1") == 0) {
        const OsGuard guard(s_lock);
        OsRemoveVariable(s_variableDisabled);
        RemoveThreadVariables(gettid());
        RemoveVariables();
    }

    std::string text;
    std::string variable = s_variable;
    for (const std::string& name :
         {ThreadVariable(s_variableUnicode, gettid()), ThreadVariable(s_variable, gettid()),
          std::string(s_variableUnicode), std::string(s_variable)}) {
        const char* value = getenv(name.c_str());
        if (value != nullptr && std::strstr(value, "<arguments>") != nullptr &&
            std::strstr(value, "</arguments>") != nullptr) {
            text = value;
            variable = name;
            break;
        }
    }
    OsServices().argumentsVariable = variable;
    if (a_buffer == nullptr || a_bytes == 0) {
        OsServicesKeepArguments(std::move(text));
    } else {
        std::ignore = OsStrGive(a_buffer, a_bytes, text); // if text doesn't fit, a_buffer is empty
    }
}
OS_CATCH()

void COsCfg::OsCfgServicesArgumentsClear(int a_flags)
try {
    const OsGuard guard(s_lock);
    if ((a_flags & OS_CFGCLEAR_TEXT) != 0) {
        Text().clear();
    }
    if ((a_flags & OS_CFGCLEAR_VARIABLES) != 0) {
        ForgetEndedThreads();
        Threads().insert(gettid());
        for (const pid_t thread : std::exchange(Threads(), {})) {
            RemoveThreadVariables(thread);
        }
        if (OsServices().isTopMost || (a_flags & OS_CFGCLEAR_INHERITED) != 0) {
            RemoveVariables();
        }
    }
    if ((a_flags & OS_CFGCLEAR_ALL) != 0) {
        RemoveEveryVariable();
    }
}
OS_CATCH()

std::vector<std::string> COsCfg::ChildEnvironment(const std::vector<std::string>& a_extra)
{
    const auto isReplaced = [&](const char* a_entry) {
        return std::ranges::any_of(a_extra, [&](const std::string& a_new) {
            return OsIsVariable(a_entry, std::string_view(a_new).substr(0, a_new.find('=')));
        });
    };
    const OsGuard guard(s_lock);
    std::vector<std::string> result;
    for (const char* const entry : OsEnvironment()) {
        const bool isEmpty = std::string_view(entry).ends_with('=');
        if (!isReplaced(entry) && !(IsArguments(entry) && (isEmpty || !Text().empty()))) {
            result.emplace_back(entry);
        }
    }
    if (!Text().empty()) {
        result.push_back(std::string(s_variable) + "=" + Text());
        result.push_back(std::string(s_variableUnicode) + "=" + Text());
    }
    result.insert(result.end(), a_extra.begin(), a_extra.end());
    return result;
}
