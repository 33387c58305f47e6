// Starts and stops the OS services. Creates their global objects in a fixed order, and deletes them
// in the opposite order.
//
// A utility (see IsUtilityProgram) is a program that uses the folders of its parent process. The
// parent process passes them to the utility in an <arguments> text.

#include "os/start/os_services.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <initializer_list>
#include <string>
#include <sys/resource.h>
#include <utility>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/os_mutex.h"
#include "os/base/os_object.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/process/os_costhread.h"
#include "os/start/os_coscfgroots.h"
#include "os/start/os_logdirectories.h"
#include "os/start/os_servicesstate.h"

namespace fs = std::filesystem;

OS_GLOBAL_DEFINE(COsString, g_posstring)
OS_GLOBAL_DEFINE(COsCfg, g_poscfg)
OS_GLOBAL_DEFINE(COsLocale, g_poslocale)

const char* g_szOsXml = "<arguments>\n"
                        "\t<uniquename>driver</uniquename>\n"
                        "\t<entity>utility</entity>\n"
                        "\t<loglevel>0</loglevel>\n"
                        "\t<version>\n"
                        "\t\t<major>11</major>\n"
                        "\t\t<minor>14</minor>\n"
                        "\t\t<patch>0</patch>\n"
                        "\t\t<build>0</build>\n"
                        "\t\t<year>2020</year>\n"
                        "\t\t<month>4</month>\n"
                        "\t\t<day>28</day>\n"
                        "\t</version>\n"
                        "</arguments>";

namespace {

// Locked while the OS services are being started or stopped, so that other threads wait until this
// is complete. The lock is recursive, because functions that are called during a stop may call
// OsServicesStop, too.
OsRecursiveMutex s_lock;
// The number of calls of OsServicesStart for which OsServicesStop hasn't been called yet. Several
// parts of the process, such as a driver and the log collector, can share the OS services.
int s_startCount OS_GUARDED_BY(s_lock) = 0;
bool s_isRunning OS_GUARDED_BY(s_lock) = false; // remains false if a start runs out of memory

struct StartArguments {
    std::string uniqueName;
    EOSCFGENTITY entity = OS_CFGENTITY_UNDEFINED;
    std::string logFile;
    std::string logFilter;
    unsigned debugLevel = 0;
    EOSMEMMETHOD memoryMethod = OS_MEM_METHOD_GLOBALALLOC;
    bool forceSetAccess = false;
    OsCfgVersion version{};
    std::string application;
    bool IsUtilityProgram() const
    {
        return entity == OS_CFGENTITY_UTILITY || entity == OS_CFGENTITY_APPUTILITY;
    }
};

// Returns the position of a word in a list, starting at 1. Returns 0 if the list doesn't contain
// the word, which is an error in the program that starts the OS services.
int GetKeywordNumber(const std::string& a_keyword, std::initializer_list<const char*> a_keywords)
{
    int number = 0;
    for (const char* word : a_keywords) {
        ++number;
        if (a_keyword == word) {
            return number;
        }
    }
    COsLog::Assert();
    return 0;
}

// Returns a_name. If a_name starts with '*', returns the name of this library instead, such as
// "scancore".
std::string ResolveUniqueName(const std::string& a_name)
{
    if (!a_name.starts_with('*')) {
        return a_name;
    }
    const std::string name = OsToLower(fs::path(OsGetOwnLibraryPath()).filename().string());
    return name.substr(0, std::min(name.find("wia.dll", 1), name.find('.')));
}

OsCfgVersion ReadVersion(const char* a_xml)
{
    OsCfgVersion version{};
    const struct {
        const char* element;
        char (&text)[16];
        const char* format;
    } fields[] = {
        {"major", version.major, "%02d"}, {"minor", version.minor, "%02d"},
        {"patch", version.patch, "%02d"}, {"build", version.build, "%02d"},
        {"day", version.day, "%02d"},     {"month", version.month, "%02d"},
        {"year", version.year, "%04d"},
    };
    const bool isGiven = std::strstr(a_xml, "<version>") != nullptr;
    for (const auto& [element, text, format] : fields) {
        const std::string value = OsXmlReadElement(a_xml, element);
        if (!isGiven || !value.empty()) {
            std::snprintf(text, sizeof text, format, isGiven ? std::atoi(value.c_str()) : 0);
        }
    }
    return version;
}

StartArguments ReadArguments(const char* a_xml)
{
    StartArguments arguments;
    arguments.uniqueName = ResolveUniqueName(OsXmlReadElement(a_xml, "uniquename"));
    arguments.entity = static_cast<EOSCFGENTITY>(
        GetKeywordNumber(OsXmlReadElement(a_xml, "entity"),
                         {"application", "driver", "utility", "apputility", "dll"}));
    arguments.logFile = OsServicesReadArgument(a_xml, "logfile");
    arguments.logFilter = OsServicesReadArgument(a_xml, "logfilter");
    arguments.debugLevel =
        static_cast<unsigned>(COsCfg::GetEnvLong("TAV_DEBUG", 0) |
                              std::strtol(OsXmlReadElement(a_xml, "loglevel").c_str(), nullptr, 0));
    const std::string method = OsXmlReadElement(a_xml, "memorymethod");
    const int number =
        method.empty()
            ? 0
            : GetKeywordNumber(method, {"OS_MEM_METHOD_MALLOC", "OS_MEM_METHOD_GLOBALALLOC"});
    arguments.memoryMethod =
        number == OS_MEM_METHOD_MALLOC ? OS_MEM_METHOD_MALLOC : OS_MEM_METHOD_GLOBALALLOC;
    arguments.forceSetAccess = OsXmlReadElement(a_xml, "forcesetaccess") == "true";
    arguments.version = ReadVersion(a_xml);
    return arguments;
}

void PublishArgumentsInEnvironment()
{
    COsCfg::OsCfgServicesArgumentsSetAndLock(true);
    COsCfg::OsCfgServicesArgumentsSetAndLock(false);
}

// Reads the folders and other values for a utility from a_parentXml, the <arguments> text that its
// parent process has passed to it.
void ReadParentArguments(const std::string& a_parentXml, StartArguments* a_arguments,
                         std::string* a_logPath)
{
    OsServicesState& state = OsGetServicesState();
    *a_logPath = OsServicesReadArgument(a_parentXml.c_str(), "logpath");
    state.inheritedRoot = OsServicesReadArgument(a_parentXml.c_str(), "rootpath");
    const std::string caller = OsXmlReadElement(a_parentXml.c_str(), "callersuniquename");
    if (!caller.empty()) {
        state.callersUniqueName = caller;
    }
    const std::string application = OsXmlReadElement(a_parentXml.c_str(), "app");
    a_arguments->application = application == "(null oscfg)" ? "" : application;
    if (a_arguments->debugLevel == 0) {
        a_arguments->debugLevel = static_cast<unsigned>(
            std::strtoul(OsXmlReadElement(a_parentXml.c_str(), "loglevel").c_str(), nullptr, 0));
    }
}

// Sets the folders of a utility to which no parent process has passed an <arguments> text. Also
// creates an <arguments> text with these folders, and writes it to environment variables for the
// programs that the utility will start.
void SetDefaultUtilityFolders(const std::string& a_model, const StartArguments& a_arguments,
                              std::string* a_logPath)
{
    OsServicesState& state = OsGetServicesState();
    state.inheritedRoot = OsFindInstallAndDataFolders().data;
    *a_logPath = state.inheritedRoot + "/" + a_model + "/isis/log";
    OsServicesSetArguments(a_logPath->c_str(), a_model.c_str(), nullptr, nullptr,
                           state.inheritedRoot.c_str(), false, a_arguments.forceSetAccess);
    PublishArgumentsInEnvironment();
}

// Returns true if a_argumentsXml comes from the driver of another scanner model in this process.
// The driver of a_model must not use this <arguments> text.
bool AreArgumentsFromOtherModel(const std::string& a_argumentsXml, const std::string& a_model)
{
    const std::string model = OsServicesReadArgument(a_argumentsXml.c_str(), "logmodel");
    return !model.empty() && model != a_model && !OsServicesAreArgumentsFromParent(a_argumentsXml);
}

// Sets the folders of a utility. If its parent process has passed folders to it, uses these, and
// otherwise default folders. Returns false if this library isn't in the folder of a scanner model.
bool SetUtilityFolders(StartArguments* a_arguments, const OsMemoryShortageDetector& a_shortage)
{
    const std::string model = OsGetModelFromLibraryPath();
    if (model.empty()) {
        return false;
    }
    if (OsServicesGetArguments().empty() || a_arguments->entity == OS_CFGENTITY_APPUTILITY) {
        COsCfg::OsCfgServicesArgumentsGet(nullptr, 0, false);
    }
    // If memory was short, don't continue: the <arguments> text may seem to be missing although it
    // exists.
    a_shortage.ThrowIfOccurred();
    if (AreArgumentsFromOtherModel(OsServicesGetArguments(), model)) {
        OsServicesStoreArguments({});
    }
    const std::string inherited = OsServicesGetArguments();
    OsGetServicesState().hasNoParentArguments = inherited.empty();
    std::string logPath;
    if (inherited.empty()) {
        SetDefaultUtilityFolders(model, *a_arguments, &logPath);
    } else {
        ReadParentArguments(inherited, a_arguments, &logPath);
    }
    if (!logPath.empty()) {
        const std::string& name = a_arguments->uniqueName;
        const std::string folder = logPath + "/" + name;
        OsCreateFolderIfMissing(folder);
        a_arguments->logFile = folder + "/" + name + "_" + model + ".log";
    }
    return true;
}

void CreateGlobalObjects(const StartArguments& a_arguments, const char* a_configKeysXml)
{
    const char* name = a_arguments.uniqueName.c_str();
    g_posstring = OS_NEW(COsString).release();
    g_poslog = OS_NEW(COsLog, name, a_arguments.logFile.c_str(), a_arguments.debugLevel,
                      a_arguments.logFilter.c_str())
                   .release();
    g_posmem = OS_NEW(COsMem, a_arguments.memoryMethod, 1).release();
    g_poscfg = OS_NEW(COsCfg, name, a_arguments.entity, a_configKeysXml, &a_arguments.version,
                      a_arguments.forceSetAccess, a_arguments.application.c_str())
                   .release();
    g_poslocale = OS_NEW(COsLocale).release();
}

// Writes a new <arguments> text to environment variables. The programs that this process starts,
// and the libraries that it loads, read from this text which folders to use. A utility normally
// passes on the text of its parent process instead.
void PublishChildArguments(const StartArguments& a_arguments)
{
    const char* logDirectory = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    const char* root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
    const bool force = a_arguments.forceSetAccess;
    if (*root == '\0') {
        return; // the configuration couldn't be loaded, so the folders are unknown
    }
    if (!a_arguments.IsUtilityProgram()) {
        // Delete the old <arguments> text from the environment, because the code below doesn't
        // always replace this text.
        COsCfg::OsCfgServicesArgumentsClear(OS_CFGCLEAR_VARIABLES | OS_CFGCLEAR_INHERITED);
        const bool isDriver = a_arguments.entity == OS_CFGENTITY_DRIVER;
        const char* model = isDriver ? COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) : "";
        OsServicesSetArguments(logDirectory, model, nullptr, nullptr, root, false, force);
    } else if (OsGetServicesState().isConstIniMissing) {
        const std::string folder = fs::path(logDirectory).parent_path();
        OsServicesSetArguments(folder.c_str(), nullptr, nullptr, nullptr, root, true, force);
    } else {
        return;
    }
    PublishArgumentsInEnvironment();
}

void Start(const char* a_configKeysXml, const OsMemoryShortageDetector& a_shortage)
{
    tzset();
    OsServicesState& state = OsGetServicesState();
    state.callersUniqueName = std::exchange(state.openingFrontEnd, {});
    constexpr long dumpCore = 0x1000;
    if ((COsCfg::GetEnvLong("TAV_DEBUG", 0) & dumpCore) != 0) {
        const rlimit unlimited = {RLIM_INFINITY, RLIM_INFINITY};
        setrlimit(RLIMIT_CORE, &unlimited);
    }

    StartArguments arguments = ReadArguments(g_szOsXml);
    state.uniqueName = arguments.uniqueName;
    state.logFilter = arguments.logFilter;
    if (arguments.IsUtilityProgram()) {
        if (!SetUtilityFolders(&arguments, a_shortage)) {
            COsLog::Assert();
            return;
        }
    } else {
        OsServicesStoreArguments({});
        state.hasNoParentArguments = arguments.entity != OS_CFGENTITY_UNDEFINED;
    }
    CreateGlobalObjects(arguments, a_configKeysXml);
    a_shortage.ThrowIfOccurred();

    if (OsLogLevel() != 0) {
        if (std::strcmp(COsCfg::GetText(OS_CFGTAG_DEBUG), "0") == 0) {
            std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUG, "1");
        }
        g_poscfg->Dump(arguments.uniqueName.c_str());
    }
    OS_LOG_DEBUG("%s before...<%s>", state.argumentsVariable.c_str(),
                 OsServicesGetArguments().c_str());
    PublishChildArguments(arguments);
    OS_LOG_DEBUG("%s after...<%s>", state.argumentsVariable.c_str(),
                 OsServicesGetArguments().c_str());

    const long processors = COsCfg::GetLong(OS_CFGTAG_FORCE_THREAD_AFFINITY, 0);
    if (processors != 0) {
        OS_LOG_DEBUG("ForceThreadAffinity set to %ld...", processors);
        // Ignore a failure: the thread then keeps its current processors.
        std::ignore = COsThread::AffinitySetMaskCurrentThread(static_cast<uint64_t>(processors));
    }
    g_posmem->GlobalStart();
}

template <class T>
void Delete(OsGlobal<T>& a_global)
{
    OsPtr<T>(a_global.Remove(), OsLoggingDelete(OS_SOURCE, __LINE__)).reset();
}

// Stops the OS services. If a step fails, the following steps are still executed.
void Stop()
{
    static constexpr void (*s_steps[])() = {
        OsProcessReapEndedChildren,
        [] {
            if (g_posmem != nullptr) {
                g_posmem->GlobalStop();
            }
        },
        [] { COsCfg::OsCfgServicesArgumentsClear(OS_CFGCLEAR_TEXT | OS_CFGCLEAR_VARIABLES); },
        OsReleaseLogFolderLock,
        [] { OsGetServicesState().inheritedRoot.clear(); },
        COsFile::CleanStatic,
        OsThreadCleanupStatic,
        [] { Delete(g_poslocale); },
        [] { Delete(g_poscfg); },
        [] { Delete(g_posmem); },
        [] { Delete(g_poslog); },
        [] { Delete(g_posstring); },
        COsFile::Shutdown,
    };
    for (void (*const step)() : s_steps) {
        OsCatchExceptions(step, 0);
    }
}

} // namespace

void OsServicesSetXml(const char* a_argumentsXml) { g_szOsXml = a_argumentsXml; }

void OsServicesStart(const char* a_configKeysXml)
{
    std::ignore = OsServicesTryStart(a_configKeysXml);
}

bool OsServicesTryStart(const char* a_configKeysXml)
{
    const OsGuard guard(s_lock);
    ++s_startCount;
    const OsMemoryShortageDetector shortage;
    if (s_isRunning) {
        if (a_configKeysXml != nullptr && g_poscfg != nullptr) {
            g_poscfg->AddCallerTable(a_configKeysXml);
        }
        return !shortage.HasOccurred();
    }
    OsCatchExceptions([&] { Start(a_configKeysXml, shortage); }, 0);
    s_isRunning = !shortage.HasOccurred();
    if (!s_isRunning) {
        // The start has failed. Delete the objects that were already created, because callers
        // expect either all objects or none.
        Stop();
    }
    return s_isRunning;
}

void OsServicesStop()
{
    const OsGuard guard(s_lock);
    if (s_startCount == 0 || --s_startCount > 0) {
        return;
    }
    s_isRunning = false;
    Stop();
}
