// Tests with scanners that are disconnected, start late, ask questions or hang.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "tests/dev/device_session.h"
#include "tests/support/running_driver.h"
#include "tests/support/wait_until.h"

using testing::HasSubstr;
using testing::Not;

// When a scan ends with "disconnected", the scanner may already be online again. The driver must
// therefore not conclude from this status that the scanner is offline, but rely on what the device
// library reports about the connection.
TEST(DeviceTrouble, AShortDisconnectionEndsOnlyTheCurrentScan)
{
    for (const bool isBlinking : {true, false}) {
        SCOPED_TRACE(isBlinking);
        DeviceSession session({"sheets 50"});
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        if (isBlinking) {
            session.ControlSimulator("on getoutput 4 offline\non getoutput 4 online\n"
                                     "on getoutput 4 answer disconnected");
        } else {
            session.ControlSimulator("on getoutput 4 answer disconnected");
        }
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_DISCONNECTED);
        session.device.Scan().End();
        EXPECT_TRUE(WaitUntil([&] { return session.device.Events().IsOnline(); }));
        session.device.ApplyChangesFromDeviceLibraries();
        EXPECT_EQ(DbGetSetting(DB_ID_DEVICEONLINE).GetNumber(), DB_ID_DEVICEONLINE_ENUM_TRUE);
        EXPECT_THAT(session.FetchEventNames(), HasSubstr("deviceoffline "));
        session.ControlSimulator("sheets 1");
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
    }
}

TEST(DeviceTrouble, RetriesToCompleteTheSessionOfALateScanner)
{
    DeviceSession session(
        {"on sessionbegin 1 answer notcomplete", "on querysupport 1 answer busy"});
    ASSERT_EQ(session.Open(), DEV_STS_NOTCOMPLETE);
    session.ControlSimulator("online");
    ASSERT_TRUE(WaitUntil([&] { return session.device.Events().IsOnline(); }));
    session.device.ApplyChangesFromDeviceLibraries();
    EXPECT_EQ(DbGetSetting(DB_ID_DEVICEONLINE).GetNumber(), DB_ID_DEVICEONLINE_ENUM_FALSE);
    session.device.ApplyChangesFromDeviceLibraries();
    EXPECT_EQ(DbGetSetting(DB_ID_DEVICEONLINE).GetNumber(), DB_ID_DEVICEONLINE_ENUM_TRUE);
    EXPECT_THAT(session.FetchEventNames(), HasSubstr("opencomplete"));
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
}

TEST(DeviceTrouble, ALibraryThatFailsToOpenIsClosed)
{
    DeviceSession session({"nonsense"});
    EXPECT_EQ(session.Open(), DEV_STS_FAIL);
    EXPECT_THAT(session.Log(), HasSubstr(" interfaceclose ")) << "it may have begun things";
}

TEST(DeviceTrouble, AnUnansweredQuestionLosesNoPages)
{
    DeviceSession session({"sheets 4", "sheet 2 useraction showmultifeed"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.ControlSimulator("on getoutput 4 answer useraction");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_LE(6u, images.size()) << "three sheets";
}

// When a scan ends, each device on which it was started gets <scanend> exactly once.
TEST(DeviceTrouble, BothDevicesAreToldTheEndOfAScan)
{
    DeviceSession session({"flatbed", "pace 300"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.database.Config().EnumAdd("usenotificationonly", "scanbegin", DB_CONFIGTARGET_FLATBED);
    for (int scan = 0; scan < 2; ++scan) {
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        ASSERT_TRUE(WaitUntil([&] {
            return CountOccurrences(session.Log(), " scanbegin success <imagebuffercount>") ==
                   2 * scan + 2;
        }));
        session.device.Scan().End();
        EXPECT_EQ(CountOccurrences(session.Log(), " scanend "), 2 * scan + 2);
    }
    session.device.Scan().End();
    EXPECT_EQ(CountOccurrences(session.Log(), " scanend "), 4) << "there is nothing to end";
}

TEST(DeviceTrouble, ReleasesTheScannerAtTheEndOfASession)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.SendCommands("<resourcebegin/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    EXPECT_THAT(driver.Log(), HasSubstr(" resourceend "));
}

// Threads of a device library may still call the driver after it has closed the library. The
// simulator's command "haunt" does this.
TEST(DeviceTrouble, CallbacksOfAClosedLibraryAreIgnored)
{
    RunningDriver driver({"haunt imageavailable", "haunt buttonevent", "haunt connectionchange"});
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    for (int round = 0; round < 3; ++round) {
        ASSERT_EQ(driver.Open().Status(), "success");
        EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    }
}

// After a call to a device library has hung, the driver never calls this library again. Everything
// else in the driver continues to work.
TEST(DeviceTrouble, ALibraryThatHangsIsNeverCalledAgain)
{
    RunningDriver driver({"on getoutput 2 button 1", "on getoutput 2 hang"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    ASSERT_EQ(driver.Next().Status(), "success");
    ASSERT_TRUE(WaitUntil(
        [&] { return driver.Get("eventlist").text.find("devicebutton") != std::string::npos; }));
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
    EXPECT_EQ(driver.Get("contrast").Status(), "disconnected");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "disconnected");
    const std::string log = driver.Log();
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    EXPECT_TRUE(driver.Log() == log) << "nobody has called it";
}

TEST(DeviceTrouble, ALibraryThatHangsInTheBackgroundDoesNotBlockClosing)
{
    RunningDriver driver({"on getlog 1 hang"});
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string begin = "<export><id>qnlogprogress</id><action>begin</action><filename>" +
                              driver.Tree().Path("logs.qnl") + "</filename></export>";
    ASSERT_EQ(driver.SendCommands(begin).Status(), "success");
    ASSERT_TRUE(WaitUntil([&] { return driver.Log().find("getlog waits") != std::string::npos; }));
    EXPECT_EQ(driver.SendCommands("<appinput/>").Status(), "busy") << "it isn't awaited for ever";
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
}
