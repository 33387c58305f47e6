// Tests of the commands for maintaining a scanner, and for teaching it colors.

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/document/os_xmlelement.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

TEST(MaintenanceCommands, CalibrateAndReportTheResultOnce)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.SendCommands("<calibratestatus/>").Status(), "invalidstate");
    EXPECT_EQ(driver
                  .SendCommands("<calibratebegin><calibrationtype>nonsense</calibrationtype>"
                                "</calibratebegin>")
                  .Status(),
              "fail");
    EXPECT_THAT(driver.Log(), Not(HasSubstr(" resourcebegin ")));

    const DriverReply begun = driver.SendCommands(
        "<calibratebegin><calibrationtype>image</calibrationtype><calibrationsavedata>true"
        "</calibrationsavedata><calibrationdirectory>/tmp/images</calibrationdirectory>"
        "</calibratebegin>");
    EXPECT_EQ(begun.Status(), "success");
    EXPECT_EQ(begun["calibrationtimeout"], "-1");
    EXPECT_THAT(driver.Log(), HasSubstr("<calibrationsavedata>true</calibrationsavedata>"
                                        "<calibrationdirectory>/tmp/images"));
    driver.ControlSimulator("on calibraterun delay 300");
    EXPECT_EQ(driver.SendCommands("<calibraterun/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<calibratestatus/>").Status(), "busy");
    std::string status;
    ASSERT_TRUE(WaitUntil([&] {
        status = driver.SendCommands("<calibratestatus/>").Status();
        return status != "busy";
    }));
    EXPECT_EQ(status, "success");
    EXPECT_EQ(driver.SendCommands("<calibratestatus/>").Status(), "invalidstate");
    EXPECT_EQ(driver.SendCommands("<calibrateend/>").Status(), "success");
    EXPECT_THAT(driver.Log(), HasSubstr(" resourceend "));
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput") << "the scanner works as before";
}

// Front ends may end a session during a calibration, a diagnosis or the learning of a color. The
// driver must then end this operation, too.
TEST(MaintenanceCommands, EndWithTheSession)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const std::string name : {"calibrate", "diagnostic", "ecdocustom"}) {
        SCOPED_TRACE(name);
        ASSERT_EQ(driver.SendCommands("<" + name + "begin/>").Status(), "success");
        EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "invalidstate");
        EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
        EXPECT_THAT(driver.Log(), HasSubstr(" " + name + "end "));
        ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
        driver.ControlSimulator("sheets 1");
        EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
    }
}

TEST(MaintenanceCommands, MoveTheScannersParts)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SendCommands("<diagnosticbegin/>").Status(), "success");
    DriverReply reply =
        driver.SendCommands("<diagnosticrun><diagnostictype>diaglampfront</diagnostictype>"
                            "<diagnosticvalue>on</diagnosticvalue></diagnosticrun>");
    EXPECT_EQ(reply["diagnosticvalue"], "on");
    reply = driver.SendCommands("<diagnosticrun><diagnostictype>diaglamprear</diagnostictype>"
                                "</diagnosticrun>");
    EXPECT_EQ(reply.Status(), "success");
    EXPECT_EQ(reply["diagnosticvalue"], "on") << "the last one's";
    driver.ControlSimulator("on diagnosticrun answer coveropen");
    EXPECT_EQ(driver.SendCommands("<diagnosticrun/>").Status(), "coveropen");
    EXPECT_EQ(driver.SendCommands("<diagnosticend/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<diagnosticend/>").Status(), "success")
        << "there is nothing to end";
}

TEST(MaintenanceCommands, FetchLogs)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const char* const log : {"logactivity", "logcustom1", "logeol", "logoperator",
                                  "logservice", "logversion", "logmeter"}) {
        SCOPED_TRACE(log);
        const DriverReply reply = driver.Get(log);
        EXPECT_EQ(reply.Status(), "success");
        EXPECT_EQ(reply["id"], log);
        EXPECT_EQ(reply["datasize"], std::to_string(fs::file_size(reply["filename"])));
    }
    const std::string file = driver.Tree().Path("logs.qnl");
    const auto act = [&](const std::string& a_action) {
        return driver.SendCommands("<export><id>qnlogprogress</id><action>" + a_action +
                                   "</action><filename>" + file +
                                   "</filename><text>It hums</text></export>");
    };
    EXPECT_EQ(act("begin").Status(), "success");
    EXPECT_EQ(act("begin").Status(), "busy");
    DriverReply report;
    ASSERT_TRUE(WaitUntil([&] {
        report = act("status");
        return report["proressstatus"] != "notcomplete";
    }));
    EXPECT_EQ(report["proressstatus"], "success");
    EXPECT_EQ(report["size"], std::to_string(fs::file_size(file)));
    fs::remove(file);
    EXPECT_EQ(
        driver.SendCommands("<export><id>qnlog</id><filename>" + file + "</filename></export>")
            .Status(),
        "success");
    EXPECT_TRUE(fs::exists(file));
    EXPECT_EQ(driver.SendCommands("<export><id>nonsense</id></export>").Status(), "fail");
}

// ---- Learned dropout colors

static void TestLearnedColors(RunningDriver& a_driver)
{
    ASSERT_EQ(a_driver.Open().Status(), "success");
    EXPECT_EQ(a_driver.SendCommands("<getecdocustom/>").Status(), "invalidstate");
    ASSERT_EQ(a_driver.SendCommands("<ecdocustombegin/>").Status(), "success");
    EXPECT_THAT(a_driver.SendCommands("<getecdocustom/>").text,
                HasSubstr("<ecdo>violet stamp</ecdo>"));
    EXPECT_EQ(
        a_driver.SendCommands("<ecdocustomnew><ecdo>pink note</ecdo></ecdocustomnew>").Status(),
        "success");
    EXPECT_EQ(
        a_driver.SendCommands("<ecdocustomdelete><ecdo>nothing</ecdo></ecdocustomdelete>").Status(),
        "fail");
    EXPECT_EQ(a_driver.SendCommands("<ecdocustomend/>").Status(), "success");
    EXPECT_EQ(a_driver.SendCommands("<ecdocustomend/>").Status(), "invalidstate") << "it has ended";
    EXPECT_EQ(a_driver.SendCommands("<ecdocustomlearnvariability/>").Status(), "fail")
        << "without a window";
}

TEST(EcdoCustomCommands, SendLearnedColorsToTheScanner)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    TestLearnedColors(driver);
    EXPECT_THAT(driver.Log(), HasSubstr("tav900 locks=1 ecdocustomnew success <ecdo>pink note"));
}

TEST(EcdoCustomCommands, SendLearnedColorsToTheFlatbed)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed"});
    TestLearnedColors(driver);
    EXPECT_THAT(driver.Log(),
                HasSubstr("tav900flatbed locks=1 ecdocustomnew success <ecdo>pink note"));
}

TEST(EcdoCustomCommands, SendLearnedColorsToTheImagingComponent)
{
    RunningDriver driver({}, "");
    TestLearnedColors(driver);
    EXPECT_THAT(driver.Log(), HasSubstr("ecdocustomnew success <ecdo>pink note"));
    EXPECT_THAT(driver.Get("ecdolist").text, HasSubstr("<ecdo>redgreen</ecdo>"));
}

// When the scanner learns a color, the keywords of other custom colors change. Profiles must still
// select the same colors.
TEST(EcdoCustomCommands, KeepTheColorsOfProfiles)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SelectImages("frontbitonal_00").Status(), "success");
    ASSERT_EQ(driver.Set("ecdocustom", "file02").Status(), "success");
    const DriverReply reply = driver.SendCommands(
        "<create><id>profile</id><profileitem><text>Bills</text></profileitem></create>"
        "<ecdocustombegin/><ecdocustomnew><ecdo>Amber</ecdo></ecdocustomnew><ecdocustomend/>");
    ASSERT_EQ(reply.Status(), "success");
    EXPECT_EQ(driver.Get("ecdocustom").GetSettingValue(), "file03");
    driver.RunScan();
    EXPECT_THAT(driver.Log(), HasSubstr("<ecdo>violet stamp</ecdo>"));
}

TEST(EcdoCustomCommands, FailForAnEmptyReply)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SendCommands("<ecdocustombegin/>").Status(), "success");
    const std::string file = driver.Tree().Path("reply.xml");
    for (const char* const reply :
         {"nonsense", "<task></task>", "<task><reportecdo></reportecdo></task>",
          "<task><reportstatus><status>success</status></reportstatus>"}) {
        SCOPED_TRACE(reply);
        TemporaryRoot::Write(file, reply);
        driver.ControlSimulator("on getecdocustom reply " + file);
        EXPECT_EQ(driver.SendCommands("<getecdocustom/>").Status(), "fail");
    }
}
