// Tests of a host process that uses scanners of two models at the same time. It has loaded the
// library of each model.

#include <csignal>
#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <string>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/start/os_coscfgroots.h"
#include "tests/support/installed_tree.h"
#include "tests/support/wait_until.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::StartsWith;

// Uses the installed library of a model as a host process does, through its exported functions.
class ModelLibrary {
public:
    ModelLibrary(const TemporaryRoot& a_tree, const std::string& a_model, const char* a_value)
        : m_data(a_tree.Path("var/morva/" + a_model)), m_value(a_value)
    {
        const fs::path models =
            fs::path(OsGetOwnLibraryPath()).parent_path().parent_path().parent_path();
        m_module = dlopen((models / a_model / "lib/scancore.so").c_str(), RTLD_NOW | RTLD_LOCAL);
        TemporaryRoot::Write(m_data + "/driver/const.ini",
                             "[dsIdentity]\nForceTiffVersion=" + m_value + "\n");
    }

    void Start() const { Function<void(const char*)>("OsServicesStart")(nullptr); }
    void Unload() const { dlclose(m_module); }
    void Stop() const { Function<void()>("OsServicesStop")(); }
    std::string SendCommands(const std::string& a_commands) const
    {
        return Function<const char*(const char*)>("DriverEntry")(
            ("<task id='00000000000000000001'>" + a_commands + "</task>").c_str());
    }

    // Checks that the library uses its own folders, configuration values and log.
    void ExpectOwnFoldersAndLog(const char* a_line) const
    {
        SCOPED_TRACE(m_data + ", " + a_line);
        const std::string log = GetConfigText(OS_CFGTAG_TAV_LOG);
        EXPECT_EQ(m_data, GetConfigText(OS_CFGTAG_ROOT_MODEL_DIRECTORY));
        EXPECT_EQ(m_data + "/driver/const.ini", GetConfigText(OS_CFGTAG_CONST_INI));
        EXPECT_EQ(m_value, GetConfigText(OS_CFGTAG_FORCE_TIFF_VERSION));
        EXPECT_THAT(log, StartsWith(m_data + "/isis/log/driver/"));
        Function<void(const char*, int, unsigned, const char*, ...)>("_Z12OsLogMessagePKcijS0_z")(
            "host", 1, 1, "%s", a_line);
        EXPECT_THAT(TemporaryRoot::Read(log), HasSubstr(a_line));
    }

    // Checks that programs that this library starts get its folders, even if the other library has
    // published its own before.
    void ExpectOwnArgumentsPublished() const
    {
        const auto publish = Function<void(bool)>("_ZN6COsCfg32OsCfgServicesArgumentsSetAndLockEb");
        publish(true);
        EXPECT_THAT(getenv("TAV_OSSERVICESARGUMENTS"), HasSubstr(m_data + "/isis/log]]"));
        publish(false);
    }

    void SetVariables(int a_count) const
    {
        const auto set = Function<EOSSTS(const char*, const char*)>("_ZN6COsCfg6SetEnvEPKcS1_");
        for (int i = 0; i < a_count; ++i) {
            EXPECT_EQ(OS_STS_SUCCESS, set(GetVariableName(i).c_str(), m_value.c_str()));
        }
    }
    void ExpectVariables(int a_count) const
    {
        for (int i = 0; i < a_count; ++i) {
            EXPECT_STREQ(m_value.c_str(), getenv(GetVariableName(i).c_str()));
        }
    }

private:
    std::string GetVariableName(int a_i) const
    {
        return "SCANCORE_" + m_value + "_" + std::to_string(a_i);
    }
    template <class T>
    T* Function(const char* a_name) const
    {
        return reinterpret_cast<T*>(dlsym(m_module, a_name));
    }
    std::string GetConfigText(EOSCFGTAG a_tag) const
    {
        return Function<const char*(unsigned, unsigned)>("_ZN6COsCfg7GetTextEjj")(
            OS_CFGSECTION_DSIDENTITY, a_tag);
    }

    std::string m_data;
    std::string m_value;
    void* m_module = nullptr;
};

TEST(TwoModels, HaveSeparateFoldersValuesAndLogs)
{
    const TemporaryRoot tree;
    const ModelLibrary small(tree, "tav100", "3");
    const ModelLibrary large(tree, "tav900", "6");
    for (const auto& [first, second] : {std::pair(&small, &large), std::pair(&large, &small)}) {
        first->Start();
        second->Start();
        first->ExpectOwnFoldersAndLog("the first beside the second");
        second->ExpectOwnFoldersAndLog("the second beside the first");
        first->ExpectOwnArgumentsPublished();
        second->ExpectOwnArgumentsPublished();

        first->Stop();
        second->ExpectOwnFoldersAndLog("the second alone");
        second->ExpectOwnArgumentsPublished();
        first->Start();
        first->ExpectOwnFoldersAndLog("the first once more");
        second->ExpectOwnFoldersAndLog("the second beside it");
        second->Stop();
        first->ExpectOwnFoldersAndLog("the first alone");
        first->Stop();
    }
}

TEST(TwoModels, CanChangeTheEnvironmentAtTheSameTime)
{
    constexpr int count = 1'000;
    const TemporaryRoot tree;
    const ModelLibrary small(tree, "tav100", "3");
    const ModelLibrary large(tree, "tav900", "6");
    std::thread other([&] { large.SetVariables(count); });
    small.SetVariables(count);
    other.join();
    small.ExpectVariables(count);
    large.ExpectVariables(count);
}

// Each device library must use the OS services of its own model's library, regardless of which
// driver the host process has opened first.
TEST(TwoModels, TheirDeviceLibrariesUseSeparateServices)
{
    ASSERT_EQ(0, unshare(CLONE_NEWNS));
    ASSERT_EQ(0, mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr));
    ASSERT_EQ(0, mount(STAGE_DIR "/opt", "/opt", nullptr, MS_BIND, nullptr));
    std::string command = BUILD_DIR "/tests/linked_host";
    std::string expected;
    for (const std::string model : {"tav100", "tav900"}) {
        const std::string driver = "/opt/morva/" + model + "/lib/scancore.so";
        command += " " + driver + " " BUILD_DIR "/tests/liblinked_device_" + model + ".so";
        expected += driver + "\n";
    }
    const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
    char text[1000];
    EXPECT_EQ(expected, std::string(text, fread(text, 1, sizeof text, output.get())));
}

// Opens the driver, scans three sheets, and returns the number of images.
int ScanThreeSheets(const ModelLibrary& a_driver)
{
    int images = 0;
    EXPECT_THAT(
        a_driver.SendCommands("<interfaceopen><callername>host</callername></interfaceopen>"),
        HasSubstr("success"));
    EXPECT_THAT(a_driver.SendCommands("<sessionbegin/>"), HasSubstr("success"));
    EXPECT_THAT(a_driver.SendCommands("<scanbegin/>"), HasSubstr("success"));
    EXPECT_TRUE(WaitUntil([&] {
        const std::string reply = a_driver.SendCommands("<getoutput/>");
        const std::string image = OsXmlReadElement(reply, "imagefilename");
        if (!image.empty()) {
            ++images;
            a_driver.SendCommands("<imageend><imagefilename>" + image +
                                  "</imagefilename></imageend>");
        }
        return image.empty() && reply.find("noimageready") == reply.npos;
    }));
    return images;
}

TEST(TwoModels, CanScanAtTheSameTime)
{
    const TemporaryRoot tree;
    const fs::path models =
        fs::path(OsGetOwnLibraryPath()).parent_path().parent_path().parent_path();
    fs::create_directory_symlink(models.parent_path(), tree.Path("opt"));
    const ModelLibrary small(tree, "tav100", "3");
    const ModelLibrary large(tree, "tav900", "6");
    std::thread other([&] { EXPECT_EQ(6, ScanThreeSheets(large)); });
    EXPECT_EQ(6, ScanThreeSheets(small));
    other.join();

    small.ExpectOwnFoldersAndLog("beside the large one");
    EXPECT_THAT(small.SendCommands("<interfaceclose/>"), HasSubstr("success"));
    large.ExpectOwnFoldersAndLog("alone");
    EXPECT_THAT(large.SendCommands("<interfaceclose/>"), HasSubstr("success"));
}

// Unloading a library must not delete a signal that the host process has blocked, even if the
// driver couldn't be opened.
//
// The test runs in a child process that ends with _exit(). Otherwise, the address sanitizer would
// report the parts of the environment that a library never frees, and the thread sanitizer would
// call the exit handlers of the unloaded libraries.
TEST(TwoModels, KeepBlockedSignalsWhenTheyAreUnloaded)
{
    const TemporaryRoot tree;
    const fs::path models =
        fs::path(OsGetOwnLibraryPath()).parent_path().parent_path().parent_path();
    fs::create_directory_symlink(models.parent_path(), tree.Path("opt"));
    const auto unloadAndExit = [&] {
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGTERM);
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        std::signal(SIGTERM, [](int) {});
        raise(SIGTERM);
        const ModelLibrary small(tree, "tav100", "3");
        const bool hasScanned = ScanThreeSheets(small) == 6;
        small.SendCommands("<interfaceclose/>");
        small.Unload();
        const ModelLibrary failing(tree, "tav900", "6");
        const std::string reply =
            failing.SendCommands("<interfaceopen><simulate><simflag><id>wrong</id></simflag>"
                                 "</simulate></interfaceopen>");
        failing.Unload();
        sigpending(&signals);
        const bool isKept = sigismember(&signals, SIGTERM) == 1;
        _exit(hasScanned && reply.find("fail") != reply.npos && isKept ? 0 : 1);
    };
    EXPECT_EXIT(unloadAndExit(), testing::ExitedWithCode(0), "");
}

} // namespace
