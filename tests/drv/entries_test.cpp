// Tests of the library's other exported functions: DataEntry, DeviceEvent and LogCollector.

#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <unistd.h>

#include "drv/driverentry.h"
#include "os/config/os_environment.h"
#include "os/document/os_xmlelement.h"
#include "os/start/os_coscfgroots.h"
#include "tests/simulator/device_library.h"
#include "tests/support/damage.h"
#include "tests/support/other_model.h"
#include "tests/support/own_network.h"
#include "tests/support/running_driver.h"

using testing::AllOf;
using testing::HasSubstr;
namespace fs = std::filesystem;

static const char* const s_success = "<status>success</status>";
static const char* const s_fail = "<status>fail</status>";

// Copies the library for device events into the folder of the library under test.
static void InstallDeviceEventLibrary()
{
    const std::string name = "lunefold.dll.so";
    fs::copy_file(fs::path(DeviceLibrary::GetPath("tav100")).parent_path() / name,
                  fs::path(OsGetOwnLibraryPath()).parent_path() / name);
}

TEST(Entries, DeviceEventForwardsTasksToItsLibrary)
{
    // The test adds a file to the folder of the tested library. So the test runs with a copy of the
    // library in a separate folder, which is called "events".
    if (!IsModelOrRerunTest("events")) {
        return;
    }
    const TemporaryRoot tree;
    InstallDeviceEventLibrary();
    EXPECT_THAT(DeviceEvent("<task><other></other></task>"), HasSubstr(s_fail)) << "not open";
    EXPECT_THAT(DeviceEvent("<task><interfaceclose></interfaceclose></task>"),
                HasSubstr(s_success));
    const std::string caller(3000, 'x');
    EXPECT_THAT(DeviceEvent(("<task><interfaceopen><callername>" + caller +
                             "</callername></interfaceopen></task>")
                                .c_str()),
                AllOf(HasSubstr("<interfaceopen><inherit>true</inherit><callername>"),
                      HasSubstr(caller + "</callername></interfaceopen>")));
    EXPECT_THAT(DeviceEvent("<task><other></other></task>"), HasSubstr("<other>"));
    EXPECT_THAT(DeviceEvent("<task><interfaceclose></interfaceclose></task>"),
                HasSubstr("<interfaceclose>"));
    EXPECT_THAT(DeviceEvent("<task><other></other></task>"), HasSubstr(s_fail)) << "closed";
}

TEST(Entries, ReplyToDamagedTasks)
{
    if (!IsModelOrRerunTest("events")) {
        return;
    }
    UseSeparateNetwork();
    const TemporaryRoot tree;
    InstallDeviceEventLibrary();
    const std::string tasks[] = {"<interfaceopen><callername>x</callername></interfaceopen>",
                                 "<other><id>7</id></other>",
                                 "<logbegin></logbegin>",
                                 "<logend></logend>",
                                 "<checkfiles></checkfiles>",
                                 "<interfaceclose></interfaceclose>"};
    std::minstd_rand random(18);
    for (const auto entry : {DeviceEvent, LogCollector}) {
        for (int round = 0; round < 100; ++round) {
            const std::string task = "<task>" + tasks[random() % std::size(tasks)] + "</task>";
            const std::string sent = round % 2 == 0 ? task : DamageText(task, random);
            const char* const reply = entry(sent.c_str());
            ASSERT_NE(reply, nullptr) << sent;
            EXPECT_NE(OsXmlReadElement(reply, "status"), "") << sent;
        }
        EXPECT_THAT(entry("<task><interfaceclose></interfaceclose></task>"), HasSubstr("status"));
    }
}

TEST(Entries, DataEntryDoesNotPreventOpeningTheDriver)
{
    RunningDriver driver;
    EXPECT_THAT(DataEntry("<task><interfaceclose/></task>"), HasSubstr(s_success));
    EXPECT_THAT(DataEntry("<task><interfaceopen/></task>"), HasSubstr(s_success));
    EXPECT_EQ(driver.Open().Status(), "success");
    EXPECT_THAT(DataEntry("<task><interfaceclose/></task>"), HasSubstr(s_success));
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
}

// The environment must not change, because programs that the host process starts later inherit it.
TEST(Entries, DoNotChangeTheEnvironment)
{
    UseSeparateNetwork();
    RunningDriver driver({}, "");
    const auto environment = [] {
        std::set<std::string> entries;
        for (const char* const entry : OsGetEnvironment()) {
            entries.insert(entry);
        }
        return entries;
    };
    const std::set<std::string> before = environment();
    EXPECT_THAT(LogCollector("<task><interfaceopen/></task>"), HasSubstr(s_success));
    EXPECT_THAT(LogCollector("<task><interfaceclose/></task>"), HasSubstr(s_success));
    EXPECT_EQ(before, environment());
    EXPECT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(getenv("MIREL_LOGPATH"), nullptr) << "the driver of another model has its own";
    std::string others;
    for (const auto& process : fs::directory_iterator("/proc")) {
        others += TemporaryRoot::Read(process.path() / "environ");
    }
    EXPECT_THAT(others, HasSubstr("MIREL_LOGPATH=" + driver.Tree().Path("var/")));
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    EXPECT_EQ(before, environment());
}

TEST(Entries, LogCollectorExecutesItsCommands)
{
    UseSeparateNetwork(); // otherwise, another connection could use the log collector's port
    const TemporaryRoot tree;
    EXPECT_THAT(LogCollector("<task><interfaceopen/></task>"), HasSubstr(s_success));
    EXPECT_THAT(LogCollector("<task><checkfiles/></task>"), HasSubstr(s_success));
    EXPECT_THAT(LogCollector("<task><logbegin/></task>"), HasSubstr(s_success));
    EXPECT_THAT(LogCollector("<task><logbegin/></task>"), HasSubstr(s_success)) << "it runs";
    EXPECT_THAT(LogCollector("<task><logend/></task>"), HasSubstr(s_fail)) << "as ever";
    EXPECT_THAT(LogCollector("<task><interfaceclose/></task>"), HasSubstr(s_success));
    EXPECT_THAT(LogCollector(nullptr), HasSubstr(s_fail));
}
