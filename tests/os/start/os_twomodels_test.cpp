// Tests of a host process that uses scanners of two models at the same time. It has loaded the
// library of each model.

#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <string>
#include <sys/mount.h>
#include <thread>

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
    ModelLibrary(const InstalledTree& a_tree, const std::string& a_model, const char* a_value)
        : m_data(a_tree.Path("var/morva/" + a_model)), m_value(a_value)
    {
        const fs::path models = fs::path(OsCfgOwnFile()).parent_path().parent_path().parent_path();
        m_module = dlopen((models / a_model / "lib/scancore.so").c_str(), RTLD_NOW | RTLD_LOCAL);
        InstalledTree::Write(m_data + "/driver/const.ini",
                             "[dsIdentity]\nForceTiffVersion=" + m_value + "\n");
    }

    void Start() const { Function<void(const char*)>("OsServicesStart")(nullptr); }
    void Stop() const { Function<void()>("OsServicesStop")(); }
    std::string Do(const std::string& a_commands) const
    {
        return Function<const char*(const char*)>("DriverEntry")(
            ("<task id='00000000000000000001'>" + a_commands + "</task>").c_str());
    }

    // Checks that the library uses its own folders, configuration values and log.
    void ExpectAtHome(const char* a_line) const
    {
        SCOPED_TRACE(m_data + ", " + a_line);
        const std::string log = Text(OS_CFGTAG_TAV_LOG);
        EXPECT_EQ(m_data, Text(OS_CFGTAG_ROOT_MODEL_DIRECTORY));
        EXPECT_EQ(m_data + "/driver/const.ini", Text(OS_CFGTAG_CONST_INI));
        EXPECT_EQ(m_value, Text(OS_CFGTAG_FORCE_TIFF_VERSION));
        EXPECT_THAT(log, StartsWith(m_data + "/isis/log/driver/"));
        Function<void(const char*, int, unsigned, const char*, ...)>("_Z12OsLogMessagePKcijS0_z")(
            "host", 1, 1, "%s", a_line);
        EXPECT_THAT(InstalledTree::Read(log), HasSubstr(a_line));
    }

    // Checks that programs that this library starts get its folders, even if the other library has
    // published its own before.
    void ExpectPassedOn() const
    {
        const auto publish = Function<void(bool)>("_ZN6COsCfg32OsCfgServicesArgumentsSetAndLockEb");
        publish(true);
        EXPECT_THAT(getenv("TAV_OSSERVICESARGUMENTS"), HasSubstr(m_data + "/isis/log]]"));
        publish(false);
    }

    void FillEnvironment(int a_count) const
    {
        const auto set = Function<EOSSTS(const char*, const char*)>("_ZN6COsCfg6SetEnvEPKcS1_");
        for (int i = 0; i < a_count; ++i) {
            EXPECT_EQ(OS_STS_SUCCESS, set(Variable(i).c_str(), m_value.c_str()));
        }
    }
    void ExpectEnvironment(int a_count) const
    {
        for (int i = 0; i < a_count; ++i) {
            EXPECT_STREQ(m_value.c_str(), getenv(Variable(i).c_str()));
        }
    }

private:
    std::string Variable(int a_i) const
    {
        return "SCANCORE_" + m_value + "_" + std::to_string(a_i);
    }
    template <class T>
    T* Function(const char* a_name) const
    {
        return reinterpret_cast<T*>(dlsym(m_module, a_name));
    }
    std::string Text(EOSCFGTAG a_tag) const
    {
        return Function<const char*(unsigned, unsigned)>("_ZN6COsCfg7GetTextEjj")(
            OS_CFGSECTION_DSIDENTITY, a_tag);
    }

    std::string m_data;
    std::string m_value;
    void* m_module = nullptr; // never unloaded, as in host processes that open scanners again
};

TEST(TwoModels, InOneHostLeaveEachOtherAlone)
{
    const InstalledTree tree;
    const ModelLibrary small(tree, "tav100", "3");
    const ModelLibrary large(tree, "tav900", "6");
    for (const auto& [first, second] : {std::pair(&small, &large), std::pair(&large, &small)}) {
        first->Start();
        second->Start();
        first->ExpectAtHome("the first beside the second");
        second->ExpectAtHome("the second beside the first");
        first->ExpectPassedOn();
        second->ExpectPassedOn();

        first->Stop();
        second->ExpectAtHome("the second alone");
        second->ExpectPassedOn();
        first->Start();
        first->ExpectAtHome("the first once more");
        second->ExpectAtHome("the second beside it");
        second->Stop();
        first->ExpectAtHome("the first alone");
        first->Stop();
    }
}

TEST(TwoModels, ChangeTheEnvironmentAtTheSameTime)
{
    constexpr int count = 1'000;
    const InstalledTree tree;
    const ModelLibrary small(tree, "tav100", "3");
    const ModelLibrary large(tree, "tav900", "6");
    std::thread other([&] { large.FillEnvironment(count); });
    small.FillEnvironment(count);
    other.join();
    small.ExpectEnvironment(count);
    large.ExpectEnvironment(count);
}

// Each device library must use the OS services of its own model's library, regardless of which
// driver the host process has opened first.
TEST(TwoModels, HaveDeviceLibrariesOfTheirOwn)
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
int Scan(const ModelLibrary& a_driver)
{
    int images = 0;
    EXPECT_THAT(a_driver.Do("<interfaceopen><callername>host</callername></interfaceopen>"),
                HasSubstr("success"));
    EXPECT_THAT(a_driver.Do("<sessionbegin/>"), HasSubstr("success"));
    EXPECT_THAT(a_driver.Do("<scanbegin/>"), HasSubstr("success"));
    EXPECT_TRUE(WaitUntil([&] {
        const std::string reply = a_driver.Do("<getoutput/>");
        const std::string image = OsXmlElement(reply, "imagefilename");
        if (!image.empty()) {
            ++images;
            a_driver.Do("<imageend><imagefilename>" + image + "</imagefilename></imageend>");
        }
        return image.empty() && reply.find("noimageready") == reply.npos;
    }));
    return images;
}

TEST(TwoModels, ScanAtTheSameTime)
{
    const InstalledTree tree;
    const fs::path models = fs::path(OsCfgOwnFile()).parent_path().parent_path().parent_path();
    fs::create_directory_symlink(models.parent_path(), tree.Path("opt"));
    const ModelLibrary small(tree, "tav100", "3");
    const ModelLibrary large(tree, "tav900", "6");
    std::thread other([&] { EXPECT_EQ(6, Scan(large)); });
    EXPECT_EQ(6, Scan(small));
    other.join();

    small.ExpectAtHome("beside the large one");
    EXPECT_THAT(small.Do("<interfaceclose/>"), HasSubstr("success"));
    large.ExpectAtHome("alone");
    EXPECT_THAT(large.Do("<interfaceclose/>"), HasSubstr("success"));
}

} // namespace
