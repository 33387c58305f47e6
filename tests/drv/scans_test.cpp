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
static std::string Pages(const std::vector<DriverReply>& a_replies)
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
TEST(Scans, BringEveryPageWithTheNumberOfItsSheet)
{
    RunningDriver driver({"sheets 4", "sheet 1 imagetype bafflebackground", "sheet 2 blank front",
                          "sheet 3 patch patchtype4"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("sidesdifferent", "true").Status(), "success");
    ASSERT_EQ(DbAt(DB_ID_BLANKPAGEMODE, DB_BIN_BITONAL_REAR).Set(DB_ID_BLANKPAGEMODE_ENUM_CONTENT),
              DB_STS_SUCCESS);
    EXPECT_EQ(Pages(driver.Scan()),
              "front 1, rear 1, front 2, rear 2, front 3, rear 3, endofoutput");
}

// The parameter is null for scans without an imaging component. Otherwise, it is the script of an
// imaging component, which doesn't report the same images as blank as the scanner.
class BlankSheets : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Scans, BlankSheets, testing::Values(nullptr, "blank 2"),
                         [](const auto& a_info) {
                             return std::string(a_info.param == nullptr ? "Alone" : "WithMirel");
                         });

// A blank sheet is left out even if it waits in the scanner until the driver has chosen its
// destination. A sheet with a patch code is delivered if patch codes are only detected.
TEST_P(BlankSheets, AreLeftOutAlone)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 2", "sheet 1 parked", "sheet 1 blank front", "sheet 1 blank rear",
                          "sheet 2 patch patchtype4"},
                         GetParam());
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("blankimagemode", "content").Status(), "success");
    ASSERT_EQ(driver.Set("patchtogglemode", "detectonly").Status(), "success");
    EXPECT_EQ(Pages(driver.Scan()), "front 2, rear 2, endofoutput");
}

TEST(Scans, FeedSheetsOnRequest)
{
    RunningDriver driver({"sheets 3"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("paperondemand", "true").Status(), "success");
    EXPECT_EQ(Pages(driver.Scan()),
              "front 1, rear 1, front 2, rear 2, front 3, rear 3, endofoutput");

    driver.Control("sheets 2");
    driver.Do("<scanbegin/>");
    driver.Release(driver.Next());
    driver.Release(driver.Next());
    const auto isBetweenSheets = [&] {
        const std::string log = driver.Log();
        return log.substr(log.rfind(" getoutput ")).starts_with(" getoutput endofsheet ");
    };
    EXPECT_TRUE(WaitUntil(isBetweenSheets));
    HaveOthersLooked();
    EXPECT_TRUE(isBetweenSheets()) << "nobody has asked for the next one yet";
}

// The scanner counts the sheets itself, so the driver doesn't know how many images will follow.
TEST(Scans, AnnounceTheImagesOfEachSheet)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    RunningDriver driver({"on getoutput 4 hang"}); // the first image of the second sheet
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("sheetcount", "2").Status(), "success");
    driver.Do("<scanbegin/>");
    driver.Release(driver.Next());
    driver.Release(driver.Next());
    driver.Get("eventlist"); // contains the events of the first sheet
    driver.Control("release");
    EXPECT_TRUE(WaitUntil(
        [&] { return driver.Get("eventlist").text.find("imageavailable") != std::string::npos; }));
}

static const char* const s_encrypted = "<type>password</type><passwordUser>reader</passwordUser>"
                                       "<passwordOwner>owner</passwordOwner>";
static const char* const s_direct =
    "<twaindirect><task>{\"actions\":[{\"action\":\"configure\"}]}</task></twaindirect>";

TEST(Scans, LeaveNoPageAndNoEncryptionToTheNext)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.Do("<scanbegin/>");
    Db().SetEncryptionProfile(s_encrypted);
    EXPECT_EQ(driver.Next().Status(), "fail") << "there is no encoder, and the page is kept";
    driver.Do("<scanend/>");
    AllowPdfPages();
    driver.Control("sheets 1");
    EXPECT_EQ(driver.Scan().size(), 3u) << "its own two pages, and the end";
    EXPECT_FALSE(std::filesystem::exists(DevCallerFile("tmp00000000.pdf")));

    Db().SetEncryptionProfile(s_encrypted);
    driver.Control("on windowadd 1 answer fail");
    EXPECT_EQ(driver.Do("<scanbegin/>").Status(), "fail");
    driver.Do("<scanend/>");
    EXPECT_EQ(Db().GetEncryptionProfile(), s_encrypted) << "the scan is still to come";
    driver.Do("<sessionend/>");
    driver.Do("<sessionbegin/>");
    EXPECT_EQ(Db().GetEncryptionProfile(), "") << "it was another user's";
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

TEST(Scans, LeaveTheFilesOfOtherPrograms)
{
    RunningDriver driver({"sheets 2"});
    ASSERT_EQ(driver.Open().Status(), "success");
    SecondProcess other("OtherFrontEnd");
    const std::filesystem::path file = other.ReadLine();
    EXPECT_NE(driver.Do(s_direct)["filename"], file);
    EXPECT_THAT(driver.Scan(), testing::SizeIs(5));
    EXPECT_TRUE(std::filesystem::exists(file));
    other.Kill();
    other.Wait();
    SecondProcess next("OtherFrontEnd");
    const std::filesystem::path left = next.ReadLine();
    EXPECT_FALSE(std::filesystem::exists(file.parent_path())) << "nobody has to scan for that";
    next.Kill();
    next.Wait();
    driver.Do("<scanbegin/>");
    EXPECT_FALSE(std::filesystem::exists(left.parent_path()));
}

TEST(Scans, WaitWithAnEncryptedPageForRoomOnTheDisk)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    AllowPdfPages();
    driver.Do("<scanbegin/>");
    Db().SetEncryptionProfile(s_encrypted);
    EXPECT_TRUE(WaitUntil([&] { return driver.Log().find("endofoutput") != std::string::npos; }));
    FillDisk(1000);
    EXPECT_EQ(driver.Next().Status(), "busy");
}

TEST(Scans, CountTheirJams)
{
    RunningDriver driver({"on getoutput 2 answer paperjam"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(Pages(driver.Scan()), "front 1, paperjam");
    std::string counts;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(driver.Tree().Path("var"))) {
        if (entry.path().filename() == "accumulators.xml") {
            counts += InstalledTree::Read(entry.path());
        }
    }
    EXPECT_THAT(counts, HasSubstr("<paperjamcount>1<"));
    driver.Control("sheets 1");
    EXPECT_EQ(Pages(driver.Scan()), "front 2, rear 2, endofoutput") << "it is another sheet";
}

TEST(Scans, PrintNoNumberTwice)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 3", "sheet 3 printerindex 99"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Set("printerenabled", "true").Status(), "success");
    EXPECT_EQ(driver.Set("printerindexdigits", "3").Status(), "success");
    driver.Scan();
    EXPECT_EQ(driver.Get("printerindex").Value(), "100");
}

// The scanner counts documents and sheets. The driver reads the counters after each scan, so that
// the next scan continues with these numbers.
TEST(Scans, CountDocumentsOn)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 1", "config indexingdocument 500", "config iascanner 1.1.1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    // Begins a scan, and returns the value of an element that was sent to the scanner for this
    // scan.
    const auto scan = [&](const std::string& a_element) {
        driver.Control("sheets 1");
        EXPECT_EQ(driver.Do("<scanbegin/>").Status(), "success");
        const std::string log = driver.Log();
        return DriverReply{log.substr(log.rfind(" setconfig "))}[a_element];
    };
    ASSERT_EQ(driver.Set("indexingformat", "multiplepage").Status(), "success");
    EXPECT_EQ(scan("indexingdocument"), "500");
    driver.Control("config indexingdocument 503");
    driver.Do("<scanend/>");
    EXPECT_EQ(scan("indexingdocument"), "503");
    driver.Control("config indexingdocument 506\non getconfig answer busy");
    driver.Do("<scanend/>");
    driver.Control("forget");
    EXPECT_EQ(scan("indexingdocument"), "506") << "it was asked once more";
    driver.Do("<scanend/>");

    ASSERT_EQ(driver.Set("iatemplate", "1").Status(), "success");
    ASSERT_EQ(driver.Set("iastarting", "A.5.1.1").Status(), "success");
    driver.Control("on setupend 1 answer busy");
    EXPECT_EQ(driver.Do("<scanbegin/>").Status(), "busy") << "it hasn't heard of ours";
    EXPECT_EQ(driver.Get("iascanner").Value(), "1.1.1") << "which is no news";
    EXPECT_EQ(scan("iastarting"), "A.5.1.1");
    driver.Control("config iascanner A.005.001.009");
    driver.Do("<scanend/>");
    EXPECT_EQ(scan("iastarting"), "A.5.1.9");
    driver.Control("config iascanner A.005.002.001\non getconfig answer busy");
    driver.Do("<scanend/>");
    driver.Control("forget");
    EXPECT_EQ(scan("iastarting"), "A.5.2.1");
    driver.Control("config iascanner A.005.002.007\non getconfig answer busy");
    driver.Do("<scanend/>");
    ASSERT_EQ(driver.Set("iastarting", "A.8.1.1").Status(), "success");
    driver.Control("forget");
    EXPECT_EQ(scan("iastarting"), "A.8.1.1") << "it was set since";
    driver.Do("<scanend/>");
    EXPECT_EQ(scan("iastarting"), "A.8.1.1") << "no sheet had another one";
    driver.Do("<scanend/>");

    ASSERT_EQ(driver.Set("stamptext", "on").Status(), "success");
    ASSERT_EQ(driver.Set("stampcount", "10").Status(), "success");
    driver.Control("sheets 2");
    driver.Scan();
    EXPECT_EQ(driver.Get("stampcount").Value(), "12");
}

// A new scan can begin while another one is running, even if the imaging component is still
// processing images.
TEST(Scans, MayBeginWhileAnotherOneRuns)
{
    RunningDriver driver({"sheets 99"}, "on setinput delay 2\non getoutput delay 1");
    ASSERT_EQ(driver.Open().Status(), "success");
    for (int round = 0; round < 20; ++round) {
        ASSERT_EQ(driver.Do("<scanbegin/>").Status(), "success") << round;
        EXPECT_EQ(driver.Next().Status(), "success");
    }
    driver.Do("<scanend/>"); // otherwise, the running scan would use the new sheets
    driver.Control("sheets 2");
    EXPECT_EQ(driver.Scan().size(), 5U) << "four pages, and the end";
}

TEST(Scans, LeaveTheWindowThatWasChosen)
{
    RunningDriver driver({"sheets 1"}, "");
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SetImages("frontcolor_00,frontcolor_01").Status(), "success");
    ASSERT_EQ(driver.Set("windowtag", "frontcolor_01").Status(), "success");
    driver.Scan();
    EXPECT_EQ(driver.Get("windowtag").Value(), "frontcolor_01");
}

TEST(Scans, DoNotBeginWithHalfOfTheSettings)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.Control("on windowadd 1 answer fail");
    EXPECT_EQ(driver.Do("<scanbegin/>").Status(), "fail");
    const std::string log = driver.Log();
    EXPECT_THAT(log, HasSubstr(" setupend success <cancel>true</cancel>"));
    EXPECT_THAT(log.substr(log.rfind("locks=")), HasSubstr("locks=0 ")) << "others may scan";
    driver.Control("on setupend 1 answer fail");
    EXPECT_EQ(driver.Do("<scanbegin/>").Status(), "fail");
}

TEST(Scans, StopWhenPeopleCancelThem)
{
    WindowedDriver driver({"sheets 50"});
    driver.OpenWindow();
    driver.Control("on createcamera 1 hang");
    auto begun = std::async(std::launch::async, [&] { return driver.Do("<scanbegin/>").Status(); });
    EXPECT_TRUE(
        WaitUntil([&] { return driver.Log().find("createcamera waits") != std::string::npos; }));
    EXPECT_THAT(driver.Reply("<requestscancancel></requestscancancel>"), HasSubstr("success"));
    driver.Control("release");
    EXPECT_EQ(begun.get(), "cancel");

    // A click in the settings window doesn't begin a scan while another one is running.
    EXPECT_EQ(driver.Do("<scanbegin/>").Status(), "success");
    driver.Release(driver.Next());
    EXPECT_THAT(driver.Reply("<requestscan></requestscan>"), HasSubstr("success"));
    EXPECT_EQ(driver.Next()["cameratype"], "rear");
    driver.Do("<scanend/>");

    EXPECT_THAT(driver.Reply("<requestscan></requestscan>"), HasSubstr("success"));
    driver.Release(driver.Next());
    EXPECT_THAT(driver.Reply("<requestscancancel></requestscancancel>"), HasSubstr("success"));
    int images = 1;
    DriverReply next = driver.Next();
    for (; next.Status() == "success" || next.Status() == "endofsheet"; next = driver.Next()) {
        images += next.Status() == "success" ? 1 : 0;
        driver.Release(next);
    }
    EXPECT_LT(images, 50);
    driver.Do("<scanend/>");
}
