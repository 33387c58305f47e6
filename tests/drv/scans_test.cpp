// Tests of scans: the images of each sheet, and what must not affect the next scan.

#include <cstdio>
#include <filesystem>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "db/core/db_cdatabase.h"
#include "db/values/db_values.h"
#include "dev/dev_callerfolder.h"
#include "drv/driverentry.h"
#include "tests/support/disk_faults.h"
#include "tests/support/other_model.h"
#include "tests/support/pdf_encoder.h"
#include "tests/support/second_process.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"
#include "tests/support/windowed_driver.h"

using testing::HasSubstr;

// Returns the sides with their sheet numbers, and the final status, such as "front 1, endofoutput".
static std::string DescribePages(const std::vector<DriverReply>& a_replies)
{
    std::string pages;
    for (const DriverReply& reply : a_replies) {
        pages += reply.Status() == "success"
                     ? reply["cameratype"] + " " + reply["outputsheetcount"] + ", "
                     : reply.Status();
    }
    return pages;
}

// Only the rear is set to leave out blank images, so the blank front of the second sheet is
// delivered.
TEST(Scans, DeliverEveryPageWithItsSheetNumber)
{
    RunningDriver driver({"sheets 4", "sheet 1 imagetype bafflebackground", "sheet 2 blank front",
                          "sheet 3 patch patchtype4"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("sidesdifferent", "true").Status(), "success");
    ASSERT_EQ(DbGetSetting(DB_ID_BLANKPAGEMODE, DB_BIN_BITONAL_REAR)
                  .Set(DB_ID_BLANKPAGEMODE_ENUM_CONTENT),
              DB_STS_SUCCESS);
    EXPECT_EQ(DescribePages(driver.RunScan()),
              "front 1, rear 1, front 2, rear 2, front 3, rear 3, endofoutput");
}

// The parameter is the script of an imaging component, or null for scans without this component.
// With the script "blank 2", the component reports that the first two images are blank.
class BlankSheets : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Scans, BlankSheets, testing::Values(nullptr, "blank 2"),
                         [](const auto& a_info) {
                             return std::string(a_info.param == nullptr ? "Alone" : "WithMirel");
                         });

// A blank sheet isn't delivered, even if it waits in the scanner until the driver has chosen its
// destination. With patchtogglemode=detectonly, a patch sheet is delivered like any other sheet.
TEST_P(BlankSheets, AreLeftOutWithoutLosingOtherSheets)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 2", "sheet 1 parked", "sheet 1 blank front", "sheet 1 blank rear",
                          "sheet 2 patch patchtype4"},
                         GetParam());
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("blankimagemode", "content").Status(), "success");
    ASSERT_EQ(driver.Set("patchtogglemode", "detectonly").Status(), "success");
    EXPECT_EQ(DescribePages(driver.RunScan()), "front 2, rear 2, endofoutput");
}

TEST(Scans, FeedSheetsOnRequest)
{
    RunningDriver driver({"sheets 3"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("paperondemand", "true").Status(), "success");
    EXPECT_EQ(DescribePages(driver.RunScan()),
              "front 1, rear 1, front 2, rear 2, front 3, rear 3, endofoutput");

    driver.ControlSimulator("sheets 2");
    driver.Get("eventlist"); // removes the events of the first scan from the list
    driver.SendCommands("<scanbegin/>");
    EXPECT_TRUE(WaitUntil([&] {
        return driver.Get("eventlist").text.find("imageavailable") != std::string::npos;
    })) << "the front end has to request the first sheet";
    driver.ReleaseImage(driver.Next());
    driver.ReleaseImage(driver.Next());
    const auto isBetweenSheets = [&] {
        const std::string log = driver.Log();
        return log.substr(log.rfind(" getoutput ")).starts_with(" getoutput endofsheet ");
    };
    EXPECT_TRUE(WaitUntil(isBetweenSheets));
    WaitForOtherThreadsToPoll();
    EXPECT_TRUE(isBetweenSheets()) << "nobody has asked for the next one yet";
}

// With the setting sheetcount, the scanner counts the sheets itself, so the driver doesn't know how
// many images will follow. The driver must therefore continue to report events after each sheet.
TEST(Scans, ReportAnEventForTheImagesOfEachSheet)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"on getoutput 4 hang"}); // the first image of the second sheet
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("sheetcount", "2").Status(), "success");
    driver.SendCommands("<scanbegin/>");
    driver.ReleaseImage(driver.Next());
    driver.ReleaseImage(driver.Next());
    driver.Get("eventlist"); // removes the events of the first sheet from the list
    driver.ControlSimulator("release");
    EXPECT_TRUE(WaitUntil(
        [&] { return driver.Get("eventlist").text.find("imageavailable") != std::string::npos; }));
}

static const char* const s_encrypted = "<type>password</type><passwordUser>reader</passwordUser>"
                                       "<passwordOwner>owner</passwordOwner>";
static const char* const s_direct =
    "<twaindirect><task>{\"actions\":[{\"action\":\"configure\"}]}</task></twaindirect>";

// Any user can make the driver save the pages of all users.
TEST(Scans, LetOnlyTheirUserReadSavedPages)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    AllowPdfPages();
    DbGetDatabase().SetEncryptionProfile(s_encrypted);
    DbGetDatabase().GetDebugSettings()->imagesToApplication = "on";
    EXPECT_EQ(driver.RunScan().size(), 3u) << "two pages, and the end";
    const std::string images = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) + std::string("/images");
    std::vector<std::string> files = {DevFrontEndFilePath("tmp00000000.pdf"),
                                      DevFrontEndFilePath("tmp00000001.pdf")};
    for (const auto& file : std::filesystem::directory_iterator(images)) {
        files.push_back(file.path());
    }
    EXPECT_EQ(files.size(), 4u);
    for (const std::string& file : files) {
        EXPECT_EQ(TemporaryRoot::GetPermissions(file), 0600u) << file;
    }
}

TEST(Scans, DoNotAffectPagesAndEncryptionOfTheNext)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.SendCommands("<scanbegin/>");
    DbGetDatabase().SetEncryptionProfile(s_encrypted);
    EXPECT_EQ(driver.Next().Status(), "fail") << "there is no encoder, and the page is kept";
    driver.SendCommands("<scanend/>");
    AllowPdfPages();
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(driver.RunScan().size(), 3u) << "its own two pages, and the end";
    EXPECT_FALSE(std::filesystem::exists(DevFrontEndFilePath("tmp00000000.pdf")));

    driver.SendCommands("<scanbegin/>");
    EXPECT_EQ(driver.SendCommands("<scanend/>")["sheetcount"], "") << "it has no sheets";

    DbGetDatabase().SetEncryptionProfile(s_encrypted);
    driver.ControlSimulator("on windowadd 1 answer fail");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "fail");
    driver.SendCommands("<scanend/>");
    EXPECT_EQ(DbGetDatabase().GetEncryptionProfile(), s_encrypted) << "the scan is still to come";
    driver.SendCommands("<sessionend/>");
    driver.SendCommands("<sessionbegin/>");
    EXPECT_EQ(DbGetDatabase().GetEncryptionProfile(), "") << "it was another user's";
}

// Another front end, which uses the same scanner.
SECOND_PROCESS(OtherFrontEnd)
{
    DriverReply reply;
    for (const char* const command : {"<interfaceopen/>", "<sessionbegin/>", s_direct}) {
        reply = {
            DriverEntry(("<task id='1' reply='0'>" + std::string(command) + "</task>").c_str())};
    }
    std::puts(reply["filename"].c_str());
    std::fflush(stdout);
    std::getchar();
    return 0;
}

TEST(Scans, DeleteNoFilesOfOtherFrontEnds)
{
    RunningDriver driver({"sheets 2"});
    ASSERT_EQ(driver.Open().Status(), "success");
    SecondProcess other("OtherFrontEnd");
    const std::filesystem::path file = other.ReadLine();
    EXPECT_NE(driver.SendCommands(s_direct)["filename"], file);
    EXPECT_THAT(driver.RunScan(), testing::SizeIs(5));
    EXPECT_TRUE(std::filesystem::exists(file));
    other.Kill();
    other.WaitForExit();
    SecondProcess next("OtherFrontEnd");
    const std::filesystem::path left = next.ReadLine();
    EXPECT_FALSE(std::filesystem::exists(file.parent_path())) << "nobody has to scan for that";
    next.Kill();
    next.WaitForExit();
    driver.SendCommands("<scanbegin/>");
    EXPECT_FALSE(std::filesystem::exists(left.parent_path()));
}

TEST(Scans, ReportBusyIfTheDiskIsTooFullToEncryptAPage)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    AllowPdfPages();
    driver.SendCommands("<scanbegin/>");
    DbGetDatabase().SetEncryptionProfile(s_encrypted);
    EXPECT_TRUE(WaitUntil([&] { return driver.Log().find("endofoutput") != std::string::npos; }));
    LimitFileSize(1000);
    EXPECT_EQ(driver.Next().Status(), "busy");
}

TEST(Scans, CountPaperJams)
{
    RunningDriver driver({"on getoutput 2 answer paperjam"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(DescribePages(driver.RunScan()), "front 1, paperjam");
    std::string counts;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(driver.Tree().Path("var"))) {
        if (entry.path().filename() == "accumulators.xml") {
            counts += TemporaryRoot::Read(entry.path());
        }
    }
    EXPECT_THAT(counts, HasSubstr("<paperjamcount>1<"));
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(DescribePages(driver.RunScan()), "front 2, rear 2, endofoutput")
        << "it is another sheet";
}

TEST(Scans, ContinueTheCountersOfTheImprinterAndTheStamps)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithSettingsWindow driver(
        {"sheets 3", "sheet 3 printerindex 99", "sheet 3 stampcount 4"});
    const auto getCounters = [&] {
        return driver.Get("printerindex").GetSettingValue() + " " +
               driver.Get("stampcount").GetSettingValue();
    };
    EXPECT_EQ(driver.Set("printerenabled", "true").Status(), "success");
    EXPECT_EQ(driver.Set("printerindexdigits", "3").Status(), "success");
    EXPECT_EQ(driver.Set("stamptext", "on").Status(), "success");
    driver.OpenSettingsWindow();
    driver.RunScan();
    EXPECT_EQ(getCounters(), "100 4");
    driver.SendAndReceive("<requestcancel></requestcancel>");
    EXPECT_EQ(getCounters(), "100 4") << "99 and 3 have been used already";
    driver.program->CloseConnections();
    driver.BeginSession();
    EXPECT_EQ(getCounters(), "100 4") << "also in the next session";
}

// The scanner counts documents and sheets. The driver reads the counters after each scan, so that
// the next scan continues with these numbers.
TEST(Scans, ContinueTheDocumentCounter)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 1", "config indexingdocument 500", "config iascanner 1.1.1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    // Begins a scan, and returns the value of an element that was sent to the scanner for this
    // scan.
    const auto scan = [&](const std::string& a_element) {
        driver.ControlSimulator("sheets 1");
        EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
        const std::string log = driver.Log();
        return DriverReply{log.substr(log.rfind(" setconfig "))}[a_element];
    };
    ASSERT_EQ(driver.Set("indexingformat", "multiplepage").Status(), "success");
    EXPECT_EQ(scan("indexingdocument"), "500");
    driver.ControlSimulator("config indexingdocument 503");
    driver.SendCommands("<scanend/>");
    EXPECT_EQ(scan("indexingdocument"), "503");
    driver.ControlSimulator("config indexingdocument 506\non getconfig answer busy");
    driver.SendCommands("<scanend/>");
    driver.ControlSimulator("forget");
    EXPECT_EQ(scan("indexingdocument"), "506") << "it was asked once more";
    driver.SendCommands("<scanend/>");

    ASSERT_EQ(driver.Set("iatemplate", "1").Status(), "success");
    ASSERT_EQ(driver.Set("iastarting", "A.5.1.1").Status(), "success");
    driver.ControlSimulator("on setupend 1 answer busy");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "busy") << "it hasn't heard of ours";
    EXPECT_EQ(driver.Get("iascanner").GetSettingValue(), "1.1.1") << "which is no news";
    EXPECT_EQ(scan("iastarting"), "A.5.1.1");
    driver.ControlSimulator("config iascanner A.005.001.009");
    driver.SendCommands("<scanend/>");
    EXPECT_EQ(scan("iastarting"), "A.5.1.9");
    driver.ControlSimulator("config iascanner A.005.002.001\non getconfig answer busy");
    driver.SendCommands("<scanend/>");
    driver.ControlSimulator("forget");
    EXPECT_EQ(scan("iastarting"), "A.5.2.1");
    driver.ControlSimulator("config iascanner A.005.002.007\non getconfig answer busy");
    driver.SendCommands("<scanend/>");
    ASSERT_EQ(driver.Set("iastarting", "A.8.1.1").Status(), "success");
    driver.ControlSimulator("forget");
    EXPECT_EQ(scan("iastarting"), "A.8.1.1") << "it was set since";
    driver.SendCommands("<scanend/>");
    EXPECT_EQ(scan("iastarting"), "A.8.1.1") << "no sheet had another one";
    driver.SendCommands("<scanend/>");

    ASSERT_EQ(driver.Set("stamptext", "on").Status(), "success");
    ASSERT_EQ(driver.Set("stampcount", "10").Status(), "success");
    driver.ControlSimulator("sheets 2");
    driver.RunScan();
    EXPECT_EQ(driver.Get("stampcount").GetSettingValue(), "12");
}

// A new scan can begin while another one is running, even if the imaging component is still
// processing images.
TEST(Scans, CanBeginDuringAnotherScan)
{
    RunningDriver driver({"sheets 99"}, "on setinput delay 2\non getoutput delay 1");
    ASSERT_EQ(driver.Open().Status(), "success");
    for (int round = 0; round < 20; ++round) {
        ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success") << round;
        EXPECT_EQ(driver.Next().Status(), "success");
    }
    driver.SendCommands("<scanend/>"); // otherwise, the running scan would use the new sheets
    driver.ControlSimulator("sheets 2");
    EXPECT_EQ(driver.RunScan().size(), 5U) << "four pages, and the end";
}

TEST(Scans, DoNotChangeTheSelectedWindow)
{
    RunningDriver driver({"sheets 1"}, "");
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SelectImages("frontcolor_00,frontcolor_01").Status(), "success");
    ASSERT_EQ(driver.Set("windowtag", "frontcolor_01").Status(), "success");
    driver.RunScan();
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "frontcolor_01");
}

TEST(Scans, FailIfASettingCannotBeSent)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.ControlSimulator("on windowadd 1 answer fail");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "fail");
    const std::string log = driver.Log();
    EXPECT_THAT(log, HasSubstr(" setupend success <cancel>true</cancel>"));
    EXPECT_THAT(log.substr(log.rfind("locks=")), HasSubstr("locks=0 ")) << "others may scan";
    driver.ControlSimulator("on setupend 1 answer fail");
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "fail");
}

TEST(Scans, CanBeCancelledInTheSettingsWindow)
{
    DriverWithSettingsWindow driver({"sheets 50"});
    driver.OpenSettingsWindow();
    driver.ControlSimulator("on createcamera 1 hang");
    auto begun = std::async(std::launch::async,
                            [&] { return driver.SendCommands("<scanbegin/>").Status(); });
    EXPECT_TRUE(
        WaitUntil([&] { return driver.Log().find("createcamera waits") != std::string::npos; }));
    EXPECT_THAT(driver.SendAndReceive("<requestscancancel></requestscancancel>"),
                HasSubstr("success"));
    driver.ControlSimulator("release");
    EXPECT_EQ(begun.get(), "cancel");

    // A click in the settings window doesn't begin a scan while another one is running.
    EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    driver.ReleaseImage(driver.Next());
    EXPECT_THAT(driver.SendAndReceive("<requestscan></requestscan>"), HasSubstr("success"));
    EXPECT_EQ(driver.Next()["cameratype"], "rear");
    driver.SendCommands("<scanend/>");

    EXPECT_THAT(driver.SendAndReceive("<requestscan></requestscan>"), HasSubstr("success"));
    driver.ReleaseImage(driver.Next());
    EXPECT_THAT(driver.SendAndReceive("<requestscancancel></requestscancancel>"),
                HasSubstr("success"));
    int images = 1;
    DriverReply next = driver.Next();
    for (; next.Status() == "success" || next.Status() == "endofsheet"; next = driver.Next()) {
        images += next.Status() == "success" ? 1 : 0;
        driver.ReleaseImage(next);
    }
    EXPECT_LT(images, 50);
    driver.SendCommands("<scanend/>");
}
