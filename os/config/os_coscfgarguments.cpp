// The services arguments on their way from a program to the programs and libraries that it
// starts: children get them in their environment, libraries read them in ours.

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>
#include <strings.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/config/os_servicesstate.h"
#include "os/process/os_cossync.h"

namespace {

constexpr const char* s_variable = "TAV_OSSERVICESARGUMENTS";
constexpr const char* s_variableUnicode = "TAV_OSSERVICESARGUMENTSUNICODE";
constexpr const char* s_variableDisabled = "TAV_OSSERVICESARGUMENTSDISABLED";

OsSpinWord s_lock; // guards the text, and our own changes to the environment

std::string& Text()
{
    static std::string text;
    return text;
}

// Held from publishing until a library has read its arguments, which may take long. A library
// that loads others or starts programs meanwhile passes: the lock is its thread's.
OsSpinWord s_publishing;
thread_local int t_publishing = 0; // how often this thread has taken it

// Several copies of the library in one process have a lock each, but share the environment:
// only the copy made for the thread that loads is sure to stay until it is read.
std::string ThreadVariable(const char* a_variable)
{
    char name[96];
    std::snprintf(name, sizeof name, "%s_%llx_%llx", a_variable,
                  static_cast<unsigned long long>(getpid()),
                  static_cast<unsigned long long>(gettid()));
    return name;
}

void RemoveThreadVariables()
{
    COsCfg::SetEnv(ThreadVariable(s_variable).c_str(), nullptr);
    COsCfg::SetEnv(ThreadVariable(s_variableUnicode).c_str(), nullptr);
}

void RemoveVariables()
{
    COsCfg::SetEnv(s_variable, nullptr);
    COsCfg::SetEnv(s_variableUnicode, nullptr);
}

void RemoveEveryVariable()
{
    for (const OsCfgEnvRow* row = COsCfg::GetEnvList(); row != nullptr && row->name != nullptr;
         ++row) {
        if (strncasecmp(row->name, s_variable, std::strlen(s_variable)) == 0) {
            COsCfg::SetEnv(row->name, nullptr);
        }
    }
}

bool IsVariable(std::string_view a_entry, std::string_view a_name)
{
    return a_entry.starts_with(a_name) && a_entry.substr(a_name.size()).starts_with('=');
}

// True for what ChildEnvironment writes anew, and for the copies made for our threads.
bool IsArguments(std::string_view a_entry)
{
    return IsVariable(a_entry, s_variable) || IsVariable(a_entry, s_variableUnicode) ||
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
    std::lock_guard guard(s_lock);
    return Text();
}

void OsServicesKeepArguments(std::string a_text)
{
    std::lock_guard guard(s_lock);
    Text() = std::move(a_text);
}

void COsCfg::OsCfgServicesArgumentsSetAndLock(bool a_lock)
{
    if (!a_lock) {
        if (t_publishing > 0 && --t_publishing == 0) {
            std::lock_guard guard(s_lock);
            RemoveThreadVariables(); // or every thread that ever loaded a library leaves two
            s_publishing.unlock();
        }
        return;
    }
    if (t_publishing++ == 0) {
        s_publishing.lock();
    }
    const std::string text = OsServicesArguments();
    OS_LOG_DEBUG("TAV_OSSERVICESARGUMENTS set...<%s>", text.c_str());
    if (!text.empty()) {
        std::lock_guard guard(s_lock);
        SetEnv(ThreadVariable(s_variableUnicode).c_str(), text.c_str());
        SetEnv(ThreadVariable(s_variable).c_str(), text.c_str());
        SetEnv(s_variableUnicode, text.c_str());
        SetEnv(s_variable, text.c_str());
    }
}

void COsCfg::OsCfgServicesArgumentsGet(char* a_buffer, size_t a_bytes, bool a_any)
{
    char disabled[16];
    GetEnv(s_variableDisabled, nullptr, sizeof disabled, disabled);
    if (a_any || std::strcmp(disabled, "1") == 0) {
        std::lock_guard guard(s_lock);
        SetEnv(s_variableDisabled, nullptr);
        RemoveThreadVariables();
        RemoveVariables();
    }

    std::string text;
    std::string variable = s_variable;
    for (const std::string& name : {ThreadVariable(s_variableUnicode), ThreadVariable(s_variable),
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
        std::snprintf(a_buffer, a_bytes, "%s", text.size() < a_bytes ? text.c_str() : "");
    }
}

void COsCfg::OsCfgServicesArgumentsClear(int a_flags)
{
    constexpr int text = 1;
    constexpr int variables = 2;
    constexpr int alsoInherited = 4; // also the variables that somebody above has set
    constexpr int everything = 8;

    std::lock_guard guard(s_lock);
    if ((a_flags & text) != 0) {
        Text().clear();
    }
    if ((a_flags & variables) != 0) {
        RemoveThreadVariables();
        if (OsServices().isTopMost || (a_flags & alsoInherited) != 0) {
            RemoveVariables();
        }
    }
    if ((a_flags & everything) != 0) {
        RemoveEveryVariable();
    }
}

std::vector<std::string> COsCfg::ChildEnvironment(const char* a_extra)
{
    const std::string_view extra = a_extra == nullptr ? "" : a_extra;
    const std::string_view extraName = extra.substr(0, extra.find('='));

    std::lock_guard guard(s_lock);
    std::vector<std::string> result;
    for (char** entry = environ; entry != nullptr && *entry != nullptr; ++entry) {
        const bool isReplaced = !extraName.empty() && IsVariable(*entry, extraName);
        if (!isReplaced && (Text().empty() || !IsArguments(*entry))) {
            result.emplace_back(*entry);
        }
    }
    if (!Text().empty()) {
        result.push_back(std::string(s_variable) + "=" + Text());
        result.push_back(std::string(s_variableUnicode) + "=" + Text());
    }
    if (!extra.empty()) {
        result.emplace_back(extra);
    }
    return result;
}
