#include "os/start/os_services.h"

#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/file/resource/os_resourcedirectory.h"
#include "os/process/os_costhread.h"
#include "os/start/os_coscfgroots.h"
#include "tests/support/installed_tree.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/thread_count.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Returns the arguments that are passed to libraries and programs if they are started now. If there
// are none, the variable may still exist, but be empty.
std::string GetPublishedArguments()
{
    const char* const arguments = getenv("TAV_OSSERVICESARGUMENTS");
    return arguments == nullptr ? "" : arguments;
}

// A driver starts the services as a "utility", which logs to a folder below that of its model.
TEST(Services, CanBeStartedAndStoppedRepeatedly)
{
    TemporaryRoot tree;
    const std::string root = tree.Path("var/morva");
    const std::string log = root + "/tav100/isis/log/driver/driver_tav100.log";
    tree.Write(root + "/tav100/driver/const.ini", "[dsIdentity]\nForceTiffVersion=6\n"
                                                  "RootPath=/elsewhere\n");
    const int threads = CountThreads();
    for (int start = 0; start < 2; ++start) {
        OsServicesStart(nullptr);
        ASSERT_NE(nullptr, g_poscfg);
        EXPECT_EQ(root, COsCfg::GetText(OS_CFGTAG_ROOT_PATH));
        EXPECT_STREQ("tav100", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY));
        EXPECT_STREQ("tav100", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL));
        EXPECT_EQ(tree.Path("opt/morva"), COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY));
        EXPECT_EQ(fs::path(log).parent_path(), COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY));
        EXPECT_EQ(log, COsCfg::GetText(OS_CFGTAG_TAV_LOG));
        EXPECT_EQ(6, COsCfg::GetLong(OS_CFGTAG_FORCE_TIFF_VERSION, 0));
        // All users who scan write to this folder.
        EXPECT_EQ(fs::perms::all, fs::status(fs::path(log).parent_path()).permissions());

        // These values are stored in the resources of the library.
        char copyright[64];
        EXPECT_STREQ("3.2", g_poscfg->GetVersion());
        EXPECT_TRUE(COsCfg::BrandGetCopyright(copyright, sizeof copyright));
        EXPECT_STREQ(copyright, g_poscfg->Get("Brand", "Copyright"));
        EXPECT_STREQ("Morva Imaging", COsCfg::GetText(OS_CFGTAG_MANUFACTURER));

        OS_LOG_ERROR("start %d", start);
        EXPECT_THAT(TemporaryRoot::Read(log), HasSubstr("start " + std::to_string(start)));

        OsServicesStop();
        EXPECT_EQ(nullptr, g_poscfg);
        EXPECT_EQ(nullptr, g_poslog);
        EXPECT_EQ(nullptr, g_posmem);
        EXPECT_EQ(nullptr, g_poslocale);
        EXPECT_EQ(nullptr, g_posstring);
        EXPECT_EQ("", GetPublishedArguments());
        EXPECT_TRUE(WaitForThreadCount(threads));
    }
}

// Another component in this process, such as a log collector, may have started the OS services
// before the driver. The driver then adds its own configuration keys.
TEST(Services, RunUntilTheLastUserHasStoppedThem)
{
    const OsCfgNamedId sections[] = {{"dsIdentity", 1001}, {nullptr, 1000}};
    const OsCfgNamedId tags[] = {{"ForceUnits", 1001}, {nullptr, 1000}};
    const char* values[2 * 2] = {};
    char table[256];
    std::snprintf(table, sizeof table,
                  "<arguments><cfgsectionptr>%p</cfgsectionptr><cfgtagptr>%p</cfgtagptr>"
                  "<cfgdataptr>%p</cfgdataptr></arguments>",
                  static_cast<const void*>(sections), static_cast<const void*>(tags),
                  static_cast<const void*>(values));

    RunningServices collector;
    const COsCfg* config = g_poscfg;
    const std::string file = COsCfg::GetText(OS_CFGTAG_CONST_INI_SHARED);
    TemporaryRoot::Write(file, "\xEF\xBB\xBF[dsIdentity]\nForceUnits=3\nDebugRequest=1\n");
    OsServicesStart(table);
    EXPECT_STREQ("3", g_poscfg->Get(1001, 1001));
    // Keys that existed before aren't changed.
    EXPECT_STREQ("0", COsCfg::GetText(OS_CFGTAG_DEBUG_REQUEST));
    OsServicesStop();
    EXPECT_EQ(config, g_poscfg);

    // The next start reads the file again.
    for (const char* value : {"4", ""}) {
        TemporaryRoot::Write(file, std::string("[dsIdentity]\n") +
                                       (*value == '\0' ? "" : "ForceUnits=") + value + "\n");
        OsServicesStart(table);
        EXPECT_STREQ(value, g_poscfg->Get(1001, 1001));
        OsServicesStop();
    }
}

TEST(Services, SeveralThreadsCanStartThemAtTheSameTime)
{
    TemporaryRoot tree;
    std::vector<std::thread> users;
    for (int i = 0; i < 4; ++i) {
        users.emplace_back([&tree] {
            OsServicesStart(nullptr);
            EXPECT_EQ(tree.Path("var/morva"), COsCfg::GetText(OS_CFGTAG_ROOT_PATH));
            EXPECT_NE(nullptr, g_poslocale);
            OsServicesStop();
        });
    }
    for (std::thread& user : users) {
        user.join();
    }
    EXPECT_EQ(nullptr, g_poscfg);
}

TEST(Services, LeaveExitStatusOfTheHostsChildren)
{
    const pid_t child = fork();
    if (child == 0) {
        _exit(42);
    }
    {
        RunningServices services;
        siginfo_t info{};
        ASSERT_EQ(0, waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOWAIT));
    }
    int status = 0;
    EXPECT_EQ(child, waitpid(child, &status, 0));
    EXPECT_EQ(42, WEXITSTATUS(status));
}

const char* s_application = "<arguments>\n\t<uniquename>tav</uniquename>\n"
                            "\t<entity>application</entity>\n</arguments>";

SECOND_PROCESS(StartedDriver)
{
    OsServicesStart(nullptr);
    for (const EOSCFGTAG tag : {OS_CFGTAG_ROOT_PATH, OS_CFGTAG_MODEL_DIRECTORY, OS_CFGTAG_TAV_LOG,
                                OS_CFGTAG_APPLICATION, OS_CFGTAG_SYSTEM_DIRECTORY}) {
        puts(COsCfg::GetText(tag));
    }
    OsServicesStop();
    return 0;
}

SECOND_PROCESS(StartedService)
{
    OsServicesStart(nullptr);
    const bool isItself = OsIsRunningInScannerService();
    OsServicesStop();
    return isItself ? 0 : 1;
}

// An application has a folder with its name, and a separate log folder for each start. Drivers that
// it starts log to the same folder and use the same root folder.
TEST(Services, PassTheirFoldersToStartedPrograms)
{
    g_szOsXml = s_application;
    RunningServices services;
    const std::string root = services.Tree().Path("var/morva");
    const std::string log = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    EXPECT_THAT(log, StartsWith(root + "/tav/twain/log.2"));
    EXPECT_EQ(log + "/tav.log", COsCfg::GetText(OS_CFGTAG_TAV_LOG));
    EXPECT_EQ(root + "/tav/twain/setup001.ini",
              std::string(COsCfg::GetText(OS_CFGTAG_SETUP001_INI)));

    SecondProcess driver("StartedDriver");
    EXPECT_EQ(root, driver.ReadLine());
    EXPECT_EQ("tav", driver.ReadLine());
    EXPECT_EQ(log + "/driver/driver_tav100.log", driver.ReadLine());
    EXPECT_EQ(COsCfg::GetText(OS_CFGTAG_APPLICATION), driver.ReadLine());
    EXPECT_EQ(services.Tree().Path("opt/morva"), driver.ReadLine());
    EXPECT_EQ(0, driver.WaitForExit());

    const std::string program = services.Tree().Path("vuscannerservice");
    fs::copy_file("/proc/self/exe", program);
    COsThread service;
    ASSERT_EQ(OS_STS_SUCCESS, service.Spawn(0, program.c_str(), program.c_str(), "--role",
                                            "StartedService", nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, service.SpawnWait(20'000));
    EXPECT_EQ(0, service.SpawnExitCode()) << "it starts programs for buttons, whoever started it";
}

// Tests the published arguments of a front end whose name comes from <interfaceopen>. In the first
// round, the file const.ini of this front end is missing.
TEST(Services, PublishTheNameOfTheFrontEnd)
{
    TemporaryRoot tree;
    const char* task = "<task>\n\t<interfaceopen>\n\t\t<callername>twain</callername>\n"
                       "\t</interfaceopen>\n</task>";
    for (const bool isMissing : {true, false}) {
        OsServicesProcessInterfaceOpen(task, 0);
        OsServicesStart(nullptr);
        const std::string arguments = getenv("TAV_OSSERVICESARGUMENTS");
        EXPECT_THAT(arguments, HasSubstr("<callersuniquename>twain</callersuniquename>"));
        EXPECT_THAT(arguments, HasSubstr(isMissing ? "<frominterfaceopen>true<"
                                                   : "<frominterfaceopen>false<"));
        EXPECT_THAT(arguments, HasSubstr("<logpath><![CDATA[" +
                                         tree.Path("var/morva/tav100/isis/log") + "]]>"));
        OsServicesStop();
        tree.Write(tree.Path("var/morva/tav100/twain/const.ini"), "[dsIdentity]\n");
    }
}

TEST(Services, PublishNothingIfInheritIsFalse)
{
    g_szOsXml = "<arguments>\n\t<uniquename>setup</uniquename>\n\t<entity>utility</entity>\n"
                "\t<inherit>false</inherit>\n</arguments>";
    {
        RunningServices services;
        EXPECT_EQ(services.Tree().Path("var/morva/tav100/isis/log/setup"),
                  COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY));
        EXPECT_EQ("", GetPublishedArguments());
    }

    // With <inherit>false</inherit>, an application doesn't pass on the arguments that it got from
    // its parent process.
    g_szOsXml = "<arguments>\n\t<uniquename>tav</uniquename>\n\t<entity>application</entity>\n"
                "\t<inherit>false</inherit>\n</arguments>";
    setenv("TAV_OSSERVICESARGUMENTS", "<arguments>above</arguments>", 1);
    RunningServices services;
    EXPECT_EQ("", GetPublishedArguments());
}

// The library doesn't know the folders of a program of an unknown kind. The arguments of its parent
// process are therefore passed on unchanged.
TEST(Services, PublishNothingForAnUnknownKindOfProgram)
{
    g_szOsXml = "<arguments>\n\t<uniquename>tav</uniquename>\n\t<entity>toaster</entity>\n"
                "</arguments>";
    const char* above = "<arguments>above</arguments>";
    setenv("TAV_OSSERVICESARGUMENTS", above, 1);
    {
        RunningServices services;
        EXPECT_STREQ(above, getenv("TAV_OSSERVICESARGUMENTS"));
        EXPECT_THAT(COsCfg::ChildEnvironment(),
                    testing::Contains(std::string("TAV_OSSERVICESARGUMENTS=") + above));
    }
    EXPECT_STREQ(above, getenv("TAV_OSSERVICESARGUMENTS"));
}

// A host process may use several models. Each has its own folders, regardless of the order in which
// they are opened. However, a driver that was started by a program of another model logs to the
// folder of that model.
TEST(Services, EachModelInAProcessHasSeparateFolders)
{
    TemporaryRoot tree;
    const std::string root = tree.Path("var/morva");
    const std::string others = "<arguments><rootpath>" + root + "</rootpath><logpath>" + root +
                               "/tav900/isis/log</logpath><logmodel>tav900</logmodel></arguments>";
    setenv("TAV_OSSERVICESARGUMENTS", others.c_str(), 1);
    OsServicesStart(nullptr);
    EXPECT_STREQ("tav100", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY));
    EXPECT_EQ(root + "/tav100/driver/const.ini", COsCfg::GetText(OS_CFGTAG_CONST_INI));
    OsServicesStop();

    setenv("TAV_OSSERVICESARGUMENTS", others.c_str(), 1);
    SecondProcess driver("StartedDriver");
    EXPECT_EQ(root, driver.ReadLine());
    EXPECT_EQ("tav900", driver.ReadLine());
    EXPECT_EQ(root + "/tav900/isis/log/driver/driver_tav100.log", driver.ReadLine());
}

// Tools such as strip remove the resources of a library: its labels, settings and models. This must
// be logged.
TEST(Services, LogThatTheLibraryHasLostItsResources)
{
    const TemporaryRoot tree;
    const std::string library = TemporaryRoot::Read(OsGetOwnLibraryPath());
    const std::string stripped = tree.Path("opt/morva/tav100/lib/scancore.so");
    OsResourceDirectory directory;
    ASSERT_EQ(OS_STS_SUCCESS, directory.Read(library));
    tree.Write(stripped, std::string(directory.image));
    void* const module = dlopen(stripped.c_str(), RTLD_NOW | RTLD_LOCAL);
    reinterpret_cast<void (*)(const char*)>(dlsym(module, "OsServicesStart"))(nullptr);
    reinterpret_cast<void (*)()>(dlsym(module, "OsServicesStop"))();
    EXPECT_THAT(
        TemporaryRoot::Read(tree.Path("var/morva/tav100/isis/log/driver/driver_tav100.log")),
        HasSubstr("the library has lost its resources...<" + stripped));
}

// The log filter in the arguments is used, unless the configuration contains another one.
TEST(Services, UseTheLogFilterInTheirArguments)
{
    g_szOsXml = "<arguments>\n\t<uniquename>driver</uniquename>\n\t<entity>utility</entity>\n"
                "\t<logfilter>~os_cosmem Wire</logfilter>\n</arguments>";
    RunningServices services;
    OS_LOG_ERROR("a line");
    EXPECT_THAT(TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG)),
                HasSubstr("DebugFilter=<~os_cosmem tavhal tavprot>"));
}

// A service for several models starts the library of each model with the name of that model.
TEST(Services, PassAnotherModelToStartedPrograms)
{
    RunningServices services;
    OsServicesSetArguments(nullptr, "tav200", nullptr, nullptr, nullptr, false, false);
    char arguments[2048];
    COsCfg::OsCfgServicesArgumentsSetAndLock(true);
    COsCfg::OsCfgServicesArgumentsGet(arguments, sizeof arguments, false);
    COsCfg::OsCfgServicesArgumentsSetAndLock(false);
    EXPECT_THAT(arguments, HasSubstr("<logmodel>tav200</logmodel>"));
    EXPECT_THAT(arguments, HasSubstr("/tav100/isis/log]]></logpath>"));
    EXPECT_STREQ("tav100", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY));
}

} // namespace
