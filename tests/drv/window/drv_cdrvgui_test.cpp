// Tests of the settings window: its messages, the preview and the user's commands. The front end
// must never have to wait for the user.

#include <chrono>
#include <filesystem>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <optional>

#include "db/model/db_cfgtags.h"
#include "os/config/os_coscfg.h"
#include "tests/support/other_model.h"
#include "tests/support/windowed_driver.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using namespace std::chrono_literals;

static const std::string s_preview =
    "<requestpreview><previewimageacquire>true</previewimageacquire></requestpreview>";

// ---- Messages

TEST(Messages, ReportAJamAfterWhichTheScanContinues)
{
    DriverWithSettingsWindow driver({"sheets 3"});
    driver.OpenSettingsWindow();
    driver.ScanUntilJam();
    for (int i = 0; i < 3; ++i) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(driver.SendCommands("<getoutput/>").Status(), "noimageready");
        EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
    }
    driver.program->SendTask("<dialogcleared><dialogtype>calibrate</dialogtype><button>ok</button>"
                             "</dialogcleared>");
    EXPECT_THAT(
        driver.SendAndReceive("<dialogcleared><dialogtype>scanning</dialogtype><button>ok</button>"
                              "</dialogcleared>"),
        HasSubstr("<status>success</status>"));
    EXPECT_EQ(driver.Next().Status(), "paperjam");
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
}

// Without a settings window, no user can answer a message, so the driver doesn't wait.
TEST(Messages, DoNotBlockWithoutASettingsWindow)
{
    RunningDriver driver({"sheets 3", "on getoutput 4 answer paperjam"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Set("uiprogress", "true").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<uibegin><uimode>setup</uimode></uibegin>").Status(), "fail");
    EXPECT_EQ(driver.RunScan().back().Status(), "paperjam");
}

TEST(Messages, AreClosedWithTheirScan)
{
    DriverWithSettingsWindow driver({"sheets 9"});
    for (const char* const command : {"<scanend/>", "<scanbegin/>", "<sessionbounce/>"}) {
        driver.OpenSettingsWindow();
        driver.ScanUntilJam();
        EXPECT_EQ(driver.SendCommands(command).Status(), "success") << command;
        EXPECT_THAT(driver.program->ReceiveTaskContaining("<dialogclear>"), HasSubstr("scanning"))
            << command;
        driver.program->CloseConnections();
        driver.BeginSession();
    }
    driver.OpenSettingsWindow();
    driver.ScanUntilJam();
    driver.program->CloseConnections();
    EXPECT_EQ(driver.Next().Status(), "paperjam") << "nobody will answer any more";
    EXPECT_TRUE(WaitUntil([&] { return driver.Event() == "uibutton cancel"; }));
    EXPECT_EQ(driver.SendCommands("<scanend/><uiend/>").Status(), "success");
    driver.OpenSettingsWindow(); // starts a new window
    driver.ScanUntilJam();
}

// The user must be able to close this message, because there is no scan whose end would close it.
TEST(Messages, AboutAnOfflineScannerCanBeClosed)
{
    DriverWithSettingsWindow driver({"sheets 1"});
    driver.OpenSettingsWindow();
    RunningDriver::ControlSimulator("offline");
    EXPECT_EQ(driver.Event(), "deviceoffline ");
    EXPECT_THAT(driver.program->ReceiveTaskContaining("<messagetype>deviceoffline"),
                HasSubstr("cancel"));
    driver.program->SendTask("<requestscancancel></requestscancancel>");
    std::string heard;
    do {
        heard = driver.program->ReceiveTaskContaining("<dialog");
    } while (heard.find("deviceoffline") != heard.npos); // the message may be shown twice
    EXPECT_THAT(heard, HasSubstr("<dialogclear>"));
}

// The program of the settings window may start after an operation has begun. It then shows the
// current messages, but none that are outdated.
TEST(Messages, StartTheProgramThatShowsThem)
{
    DriverWithSettingsWindow driver({"sheets 2"});
    EXPECT_EQ(driver.Set("uiprogress", "true").Status(), "success");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
    RunningDriver::ControlSimulator("sheets 2");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    ASSERT_TRUE(driver.program->Connect());
    driver.program->SendTask("<uiready></uiready>");
    std::string heard;
    for (const char* const type : {"none", "initializing", "scanadf"}) {
        EXPECT_THAT(heard = driver.program->ReceiveTaskContaining("<dialog"),
                    HasSubstr("<messagetype>" + std::string(type) + "</messagetype>"));
    }

    // With this configuration value, the program of the settings window is ended after each scan,
    // and started again for the next one.
    ASSERT_EQ(g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_GUI_BOUNCE, "1"),
              OS_STS_SUCCESS);
    auto ended =
        std::async(std::launch::async, [&] { return driver.SendCommands("<scanend/>").Status(); });
    EXPECT_THAT(driver.program->ReceiveTaskContaining("<uiexit>"), Not(""));
    driver.program->CloseConnections();
    EXPECT_EQ(ended.get(), "success");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    EXPECT_TRUE(driver.program->Connect());
}

// ---- The preview

TEST(Preview, ReturnsOneImageAndAllowsAScanAfterwards)
{
    DriverWithSettingsWindow driver({"sheets 5"});
    driver.OpenSettingsWindow();
    const std::string reply = driver.SendAndReceive(s_preview);
    ASSERT_THAT(reply, HasSubstr("<reportimage>"));
    const std::string image = DriverReply{reply}["imagefilename"];
    EXPECT_TRUE(std::filesystem::exists(image));
    EXPECT_EQ(driver.SendCommands("<getoutput/>").Status(), "invalidstate")
        << "it isn't the front end's";
    EXPECT_THAT(driver.SendAndReceive("<imageend></imageend>"),
                HasSubstr("<status>success</status>"));
    EXPECT_TRUE(WaitUntil([&] { return !std::filesystem::exists(image); }));

    EXPECT_THAT(driver.SendAndReceive("<requestscan></requestscan>"), HasSubstr("success"));
    EXPECT_EQ(driver.Event(), "imageavailable ");
    EXPECT_THAT(driver.SendAndReceive(s_preview), Not(HasSubstr("<reportimage>")))
        << "a batch goes on";
    DriverReply next = driver.Next();
    for (; next.Status() == "success" || next.Status() == "endofsheet"; next = driver.Next()) {
        driver.ReleaseImage(next);
    }
    EXPECT_EQ(next.Status(), "endofoutput");
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
}

// The user and the front end can end a preview that is still waiting for its image.
TEST(Preview, CanBeEndedByTheUserAndTheFrontEnd)
{
    DriverWithSettingsWindow driver({"sheets 5"});
    driver.OpenSettingsWindow();
    const auto begin = [&] {
        const size_t before = driver.Log().size();
        RunningDriver::ControlSimulator("pace 5000");
        driver.program->SendTask(s_preview);
        EXPECT_TRUE(
            WaitUntil([&] { return driver.Log().find("scanbegin", before) != std::string::npos; }));
    };
    begin();
    const auto asked = std::chrono::steady_clock::now();
    EXPECT_EQ(driver.Get("contrast").Status(), "success");
    EXPECT_LT(std::chrono::steady_clock::now() - asked, 2s) << "others can work meanwhile";
    driver.program->SendTask("<requestscancancel></requestscancancel>");
    EXPECT_THAT(driver.program->ReceiveTaskContaining("<reportimage>"),
                HasSubstr("<imagesize>0</imagesize>"));

    begin();
    RunningDriver::ControlSimulator("sheets 3\npace 0");
    EXPECT_EQ(driver.SendCommands("<get><id>contrast</id></get><scanbegin/>").Status(), "success");
    int images = 0;
    for (auto image = driver.Next(); image.Status() == "success"; image = driver.Next()) {
        driver.ReleaseImage(image);
        ++images;
    }
    EXPECT_EQ(images, 6) << "the preview has taken none";
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");

    RunningDriver::ControlSimulator("sheets 5");
    begin();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 8s);
    driver.BeginSession();
    RunningDriver::ControlSimulator("pace 0");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
}

TEST(Preview, FailsAfterTheUserHasReadTheMessage)
{
    DriverWithSettingsWindow driver({"sheets 5"});
    driver.OpenSettingsWindow();
    for (const char* const answer : {"<messagecleared><button>ok</button></messagecleared>",
                                     "<dialogcleared><button>ok</button></dialogcleared>"}) {
        RunningDriver::ControlSimulator("on getoutput 1 answer paperjam");
        const std::string number = std::to_string(driver.program->SendTask(s_preview));
        ASSERT_THAT(driver.program->ReceiveTaskContaining("<messagetype>jam"),
                    HasSubstr("Paper is jammed"));
        driver.program->SendTask(answer);
        EXPECT_THAT(driver.program->ReceiveTaskContaining(number +
                                                          "'>\n\t<reportstatus>\n\t\t<status>fail"),
                    Not(""))
            << answer;
    }
}

// The user can still press Cancel after the image was delivered. The preview must be over then.
TEST(Preview, IsOverAfterACancel)
{
    DriverWithSettingsWindow driver({"sheets 5"});
    driver.OpenSettingsWindow();
    ASSERT_THAT(driver.SendAndReceive(s_preview), HasSubstr("<reportimage>"));
    EXPECT_EQ(driver.Get("previewmode").GetSettingValue(), "true");
    EXPECT_THAT(driver.SendAndReceive("<requestscancancel></requestscancancel>"),
                HasSubstr("success"));
    EXPECT_EQ(driver.Get("previewmode").GetSettingValue(), "false") << "changes ask for no new one";
}

// After a change of settings, the preview is created again from the last sheet. This works even if
// the feeder is empty now.
TEST(Preview, ShowsTheLastSheetAgainWithoutPaper)
{
    DriverWithSettingsWindow driver({"sheets 1"});
    driver.OpenSettingsWindow();
    ASSERT_THAT(driver.SendAndReceive(s_preview), HasSubstr("<reportimage>"));
    driver.SendAndReceive("<imageend></imageend>");
    EXPECT_EQ(driver.Get("paperdetected").GetSettingValue(), "false");
    const size_t before = driver.Log().size();
    driver.program->SendTask("<requestpreview></requestpreview>");
    EXPECT_TRUE(
        WaitUntil([&] { return driver.Log().find(" scanbegin ", before) != std::string::npos; }));
}

// A calibration needs the sheet in the feeder, even if the window still shows a preview from the
// flatbed.
TEST(Preview, FromTheFlatbedDoesNotHidePaperInTheFeeder)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithSettingsWindow driver({"sheets 0", "flatbed"});
    driver.OpenSettingsWindow();
    ASSERT_THAT(driver.SendAndReceive(s_preview), HasSubstr("<reportimage>"));
    driver.SendAndReceive("<imageend></imageend>");
    RunningDriver::ControlSimulator("sheets 1");
    EXPECT_EQ(driver.Get("paperdetected").GetSettingValue(), "true");
    const size_t before = driver.Log().size();
    EXPECT_THAT(driver.SendAndReceive("<requestpreview></requestpreview>"),
                HasSubstr("<reportimage>"));
    EXPECT_THAT(driver.Log().substr(before), HasSubstr("tav900flatbed locks=1 getoutput success"))
        << "it still shows the flatbed";
}

// ---- Scans and the window

// If the settings window ends, the scan continues, because the user hasn't cancelled it.
TEST(SettingsWindow, CanCloseWhileAScanBegins)
{
    DriverWithSettingsWindow driver({"sheets 1"});
    driver.OpenSettingsWindow();
    const size_t before = driver.Log().size();
    RunningDriver::ControlSimulator("on setupend delay 1000");
    auto begun = std::async(std::launch::async,
                            [&] { return driver.SendCommands("<scanbegin/>").Status(); });
    EXPECT_TRUE(
        WaitUntil([&] { return driver.Log().find("setupbegin", before) != std::string::npos; }));
    driver.program->CloseConnections();
    EXPECT_EQ(begun.get(), "success");
    EXPECT_EQ(driver.Next().Status(), "success");
}

// While a scan is waiting for paper, the settings window can't begin another operation. The scan
// would use the sheet that is meant for that operation.
TEST(SettingsWindow, DoesNotDisturbAWaitingScan)
{
    DriverWithSettingsWindow driver({"sheets 0"});
    driver.OpenSettingsWindow();
    for (const std::string command :
         {"calibratebegin", "diagnosticbegin", "ecdocustombegin", "requestok"}) {
        SCOPED_TRACE(command);
        const size_t before = driver.Log().size();
        EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
        EXPECT_TRUE(WaitUntil(
            [&] { return driver.Log().find("paperdetected", before) != std::string::npos; }));
        EXPECT_THAT(driver.SendAndReceive("<" + command + "></" + command + ">"),
                    HasSubstr(command == "requestok" ? "success" : "fail"));
        RunningDriver::ControlSimulator("sheets 1");
        EXPECT_EQ(driver.Next().Status(), "success");
        driver.SendCommands("<scanend/>");
        RunningDriver::ControlSimulator("sheets 0");
    }

    // After the front end has fetched this event and closed the window, clicks are refused.
    EXPECT_THAT(driver.Get("eventlist").text, HasSubstr("<event>uibutton</event>"));
    EXPECT_EQ(driver.SendCommands("<uiend/>").Status(), "success");
    const size_t before = driver.Log().size();
    EXPECT_THAT(driver.SendAndReceive("<requestok></requestok>"), HasSubstr("fail"));
    EXPECT_EQ(driver.Log().find("setupbegin", before), std::string::npos);
}

TEST(SettingsWindow, LocksTheScannerWhileItIsOpen)
{
    DriverWithSettingsWindow driver({"sheets 3"});
    driver.OpenSettingsWindow();
    RunningDriver::ControlSimulator("on windowadd 1 answer fail");
    auto begun = std::async(std::launch::async,
                            [&] { return driver.SendCommands("<scanbegin/>").Status(); });
    ASSERT_THAT(driver.program->ReceiveTaskContaining("<buttons>ok"), HasSubstr("error"));
    driver.program->SendTask("<messagecleared><button>ok</button></messagecleared>");
    EXPECT_EQ(begun.get(), "fail");
    EXPECT_THAT(driver.SendAndReceive(s_preview), HasSubstr("<reportimage>"));
    EXPECT_THAT(driver.SendAndReceive("<requestscan></requestscan>"), HasSubstr("success"));
    EXPECT_EQ(driver.SendCommands("<uiend/>").Status(), "success") << "in the middle of a scan";
    const auto last = [&] {
        const std::string log = driver.Log();
        return log.substr(log.rfind("locks="));
    };
    EXPECT_THAT(last(), HasSubstr("locks=0 resourceunlock"));
    RunningDriver::ControlSimulator("sheets 3");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");

    // With this configuration value, the settings window doesn't reserve the scanner. Each scan
    // reserves it separately.
    std::ignore =
        g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_UI_RESOURCE_BEGIN_END, "0");
    EXPECT_EQ(driver.SendCommands("<uibegin><uimode>scan</uimode></uibegin>").Status(), "success");
    RunningDriver::ControlSimulator("sheets 1");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
    EXPECT_THAT(last(), HasSubstr("locks=0 resourceunlock"));
    // When the user accepts the settings, the driver sends them to the scanner. If the scanner was
    // disconnected, it is no longer reserved, so the driver must reserve it again.
    RunningDriver::ControlSimulator("on setupbegin 1 answer disconnected");
    EXPECT_THAT(driver.SendAndReceive("<requestok></requestok>"), HasSubstr("success"));
    EXPECT_EQ(driver.SendCommands("<uiend/>").Status(), "success");
    EXPECT_THAT(last(), HasSubstr("locks=0 resourceunlock"));
}

TEST(SettingsWindow, ReportsWhetherTheUserHasCancelled)
{
    DriverWithSettingsWindow driver({"sheets 1"});
    driver.OpenSettingsWindow();
    driver.SendAndReceive("<register><id>contrast</id></register>");
    const std::string change = "<setvalue><id>contrast</id><value>7</value></setvalue>";
    EXPECT_THAT(driver.SendAndReceive(change), HasSubstr("<value>7</value>"));
    driver.SendAndReceive("<requestcancel></requestcancel>");
    EXPECT_EQ(driver.Event(), "uibutton cancel");
    const DriverReply ended = driver.SendCommands("<uiend/>");
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "0") << "as it was before";
    EXPECT_THAT(ended.text, AllOf(HasSubstr("<reportuiend>"), HasSubstr("<id>sheets</id>")));
    EXPECT_THAT(driver.program->ReceiveTaskContaining("<uidestroy>"), Not(""));

    EXPECT_EQ(driver.SendCommands("<uibegin><uimode>setup</uimode></uibegin>").Status(), "success");
    EXPECT_THAT(driver.SendAndReceive(change), HasSubstr("<value>7</value>"));
    driver.SendAndReceive("<requestok></requestok>");
    EXPECT_EQ(driver.Event(), "uibutton ok");
    EXPECT_EQ(driver.SendCommands("<uiend/>").Status(), "success");
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "7");

    EXPECT_EQ(driver.SendCommands("<uibegin><uimode>scan</uimode></uibegin>").Status(), "success");
    EXPECT_THAT(driver.SendAndReceive("<setvalue><id>contrast</id><value>9</value></setvalue>"),
                HasSubstr("<value>9</value>"));
    EXPECT_THAT(driver.SendAndReceive("<requestscan></requestscan>"), HasSubstr("success"));
    EXPECT_EQ(driver.Next().Status(), "success");
    EXPECT_THAT(driver.Log(), HasSubstr("<contrast>9</contrast>"));
}
