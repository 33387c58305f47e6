// Tests of scans that continue on the flatbed, and of scans that learn colors.

#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <tuple>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/values/db_cdbtable.h"
#include "dev/dev_callerfolder.h"
#include "os/config/os_coscfg.h"
#include "tests/simulator/device_library.h"
#include "tests/support/other_model.h"
#include "tests/support/pdf_encoder.h"
#include "tests/support/set_steps.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;

static std::string DescribeCameras(const std::vector<DriverReply>& a_replies)
{
    std::string cameras;
    for (const DriverReply& reply : a_replies) {
        cameras += (reply.Status() == "success" ? reply["cameraid"] : reply.Status()) + " ";
    }
    return cameras;
}

TEST(Flatbed, IsScannedAfterTheFeeder)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 1", "flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("papersource", "adfflatbed").Status(), "success");
    const auto force = [](const char* a_wish) {
        std::ignore = g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_FB_AFTER_ADF, a_wish);
    };
    force("0");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "front rear endofoutput ");
    force("1");
    driver.ControlSimulator("sheets 1");
    ASSERT_EQ(driver.Set("imagecount", "2").Status(), "success");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "front rear endofoutput ") << "these are enough";
    ASSERT_EQ(driver.Set("imagecount", "0").Status(), "success");
    driver.ControlSimulator("sheets 1");
    AllowPdfPages();
    DbGetDatabase().SetEncryptionProfile("<type>password</type><passwordUser>reader</passwordUser>"
                                         "<passwordOwner>owner</passwordOwner>");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "front rear flatbed endofoutput ");
    for (const char* const page : {"tmp00000000.pdf", "tmp00000001.pdf", "tmp00000002.pdf"}) {
        EXPECT_TRUE(fs::exists(DevFrontEndFilePath(page))) << page;
    }

    // <scanend> also cancels the scan on the flatbed that would follow the scan of the feeder.
    driver.ControlSimulator("sheets 1");
    ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    const std::string held = driver.Next()["imagefilename"];
    driver.Next();
    EXPECT_TRUE(WaitUntil([&] { return driver.Log().ends_with(" endofoutput \n"); }));
    // This reply is the end of the feeder's scan. The images haven't been released yet.
    driver.SendCommands("<getoutput/>");
    WaitForOtherThreadsToPoll();
    EXPECT_NE(TemporaryRoot::Read(held), "") << "its caller still reads it";
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
    EXPECT_EQ(driver.Set("contrast", "5").Status(), "success");
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "front rear flatbed endofoutput ");
}

// The flatbed has a different width than the feeder.
TEST(Flatbed, HasItsOwnWidthInTheScanSetup)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    ScriptedDriver driver({"flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const char* const step :
         {"papersource=flatbed", "imagecroppingmode=relative", "region 0 0 14400 3600"}) {
        EXPECT_EQ(driver.ExecuteStep(step), "success") << step;
    }
    EXPECT_THAT(driver.GetSentWindowValues("imagewidth"), testing::HasSubstr(" 14028;"));
    EXPECT_THAT(driver.Log(), testing::HasSubstr("<papersource>flatbed</papersource>"));
}

// The parameter is the script of the imaging component, or null for scans without it.
class SmallScanner : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Flatbed, SmallScanner, testing::Values(nullptr, ""),
                         [](const auto& a_info) {
                             return std::string(a_info.param == nullptr ? "Alone" : "WithMirel");
                         });

// In these scans, the scanner stores only one image. It doesn't report what follows an image until
// the driver has released this image.
TEST_P(SmallScanner, MarksTheLastImageOfASheet)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 2", "flatbed"}, GetParam());
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto marks = [&] {
        std::string text;
        for (const DriverReply& reply : driver.RunScan()) {
            text += reply["endofsheet"] + " ";
        }
        return text;
    };
    ASSERT_EQ(driver.Set("papersource", "flatbed").Status(), "success");
    EXPECT_EQ(marks(), "true  ");
    ASSERT_EQ(driver.SelectImages("frontbitonal_00,frontcolor_00").Status(), "success");
    EXPECT_EQ(marks(), "false true  ");
    ASSERT_EQ(driver.Set("papersource", "adf").Status(), "success");
    ASSERT_EQ(driver.Set("inputdocument", "onesidedfront").Status(), "success");
    ASSERT_EQ(driver.Set("paperondemand", "true").Status(), "success");
    EXPECT_EQ(marks(), "false true false true  ");
    ASSERT_EQ(driver.Set("autocolorcontent", "medium").Status(), "success");
    // With color detection, each page is delivered either as a color image or as a bitonal image.
    // The first page is blank, and is therefore delivered as a bitonal image.
    driver.ControlSimulator("sheets 2\nsheet 1 blank front");
    EXPECT_EQ(marks(), "true true  ");
    ASSERT_EQ(driver.SelectImages("frontbitonal_00").Status(), "success");
    ASSERT_EQ(driver.Set("patchtogglemode", "bothsides").Status(), "success");
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(marks(), "true  ");
}

// Another program may use the flatbed for some time, so each session must search for it again. This
// must also work if the flatbed's device library remains loaded between sessions.
TEST(Flatbed, IsSearchedForInEachSession)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed", "for tav900flatbed on sessionbegin 2 answer busy"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_NE(dlopen(DeviceLibrary::GetPath("tav900flatbed").c_str(), RTLD_LAZY | RTLD_NODELETE),
              nullptr);
    for (const bool isThere : {true, false, true}) {
        EXPECT_EQ(driver.Set("papersource", "flatbed").Status(), isThere ? "success" : "badvalue");
        driver.SendCommands("<sessionend/>");
        ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    }
}

TEST(Flatbed, CanBeDisconnectedBetweenSessions)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const std::string state : {"offline", "online"}) {
        driver.SendCommands("<sessionend/>");
        RunningDriver::ControlSimulator(state, "../../tav900flatbed/lib/device.so");
        ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
        EXPECT_EQ(driver.Set("papersource", "flatbed").Status(),
                  state == "online" ? "success" : "badvalue");
    }
}

// In this test, both devices use the same library file, which would treat them as a single scanner.
// The driver therefore doesn't use the flatbed.
TEST(Flatbed, NeedsASeparateDeviceLibrary)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed"});
    const fs::path models = driver.Tree().Path("opt");
    const fs::path feeder = fs::read_symlink(models) / "morva/tav900";
    fs::remove(models);
    fs::create_directories(models / "morva");
    fs::create_directory_symlink(feeder, models / "morva/tav900");
    fs::create_directory_symlink(feeder, models / "morva/tav900flatbed");
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Set("papersource", "flatbed").Status(), "badvalue");
}

// If the flatbed refuses to begin an operation that the feeder has begun, the driver ends this
// operation in the feeder.
TEST(Flatbed, RefusalAlsoEndsTheOperationInTheFeeder)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed", "for tav900flatbed on setupbegin 1 answer fail",
                          "for tav900flatbed on ecdocustombegin 1 answer fail",
                          "for tav900flatbed on diagnosticbegin 1 answer fail"});
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const std::string task : {"setup", "ecdocustom", "diagnostic"}) {
        SCOPED_TRACE(task);
        EXPECT_EQ(driver.SendCommands("<" + task + "begin/>").Status(), "fail");
        EXPECT_THAT(driver.Log(), testing::HasSubstr("tav900 locks=1 " + task + "end success"));
        EXPECT_EQ(driver.SendCommands("<" + task + "begin/>").Status(), "success");
        EXPECT_EQ(driver.SendCommands("<" + task + "end/>").Status(), "success");
    }
}

TEST(Flatbed, ReplacesAnEmptyFeeder)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 0", "flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    DbGetDatabase().Config().Delete("paperdetectable"); // the feeder can't detect paper
    ASSERT_EQ(driver.Set("papersource", "adfflatbed").Status(), "success");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "flatbed endofoutput ");
}

TEST(Flatbed, IsNotUsedIfOnlyRearSidesAreScanned)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("papersource", "elevator500flatbed").Status(), "success");
    std::ignore = g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_FB_AFTER_ADF, "1");
    for (const char* const image : {"rearbitonal_00", "rearbitonal_01"}) {
        ASSERT_EQ(driver.SelectImages(image).Status(), "success");
        driver.ControlSimulator("sheets 1");
        EXPECT_EQ(DescribeCameras(driver.RunScan()), "rear endofoutput ") << image;
        driver.ControlSimulator("sheets 0");
        EXPECT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success") << image;
        EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
    }
    ASSERT_EQ(driver.SelectImages("rearbitonal_00,frontbitonal_01").Status(), "success");
    ASSERT_EQ(driver.Get("inputdocument").GetSettingValue(), "onesidedrear");
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "rear front endofoutput ");

    DbGetDatabase().Config().Delete("paperdetectable"); // the feeder can't detect paper
    for (const char* const image : {"rearbitonal_00", "rearbitonal_01"}) {
        ASSERT_EQ(driver.SelectImages(image).Status(), "success");
        ASSERT_EQ(driver.Set("papersource", "adfflatbed").Status(), "success");
        driver.ControlSimulator("sheets 0");
        EXPECT_EQ(DescribeCameras(driver.RunScan()), "endofoutput ") << image;
    }
}

TEST(Flatbed, IsNotUsedBecauseAnEarlierScanFoundNoPaper)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    DbGetDatabase().Config().Delete("paperdetectable"); // the feeder can't detect paper
    ASSERT_EQ(driver.SelectImages("frontcolor_00,rearcolor_00").Status(), "success");
    ASSERT_EQ(driver.Set("autocolorcontent", "custom").Status(), "success");
    for (const char* const source : {"adfflatbed", "adf"}) {
        ASSERT_EQ(driver.Set("papersource", "adfflatbed").Status(), "success");
        driver.ControlSimulator("sheets 0");
        EXPECT_EQ(driver.SendCommands("<autocolorlearn/>").Status(), "notenoughpages");
        ASSERT_EQ(driver.Set("papersource", source).Status(), "success");
        driver.ControlSimulator("sheets 1");
        EXPECT_EQ(DescribeCameras(driver.RunScan()), "front rear endofoutput ") << source;
    }
}

TEST(ColorLearning, UsesTheLowestColorAmountOfAllPages)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 4"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.SendCommands("<autocolorlearn/>").Status(), "notavailable");
    ASSERT_EQ(driver.SelectImages("frontcolor_00,rearcolor_00").Status(), "success");
    ASSERT_EQ(driver.Set("autocolorcontent", "custom").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<autocolorlearn/>").Status(), "notenoughpages");
    driver.ControlSimulator("sheets 5");
    EXPECT_EQ(driver.SendCommands("<autocolorlearn/>").Status(), "notenoughcolor")
        << "no image tells any";

    const std::string before = driver.Get("autocoloramount").GetSettingValue();
    for (const auto& [amount, status, differ] : {std::tuple{"0", "notenoughcolor", "false"},
                                                 {"9", "success", "false"},
                                                 {"8", "success", "true"}}) {
        ASSERT_EQ(driver.Set("sidesdifferent", differ).Status(), "success");
        driver.ControlSimulator("sheets 6");
        for (int sheet = 1; sheet <= 6; ++sheet) {
            const std::string number = "sheet " + std::to_string(sheet);
            driver.ControlSimulator(number + " autocoloramount " +
                                    (sheet == 3   ? amount
                                     : sheet == 4 ? "unknown"
                                                  : "40"));
            driver.ControlSimulator(number + " autocolorthreshold 20");
        }
        EXPECT_EQ(driver.SendCommands("<autocolorlearn/>").Status(), status);
    }
    EXPECT_EQ(driver.Get("autocoloramount").GetSettingValue(), "8");
    EXPECT_EQ(DbGetSetting(DB_ID_AUTOCOLORAMOUNT, DB_BIN_COLOR_REAR).GetNumber(), 9)
        << "it may differ";
    EXPECT_EQ(driver.Get("autocolorthreshold").GetSettingValue(), "20");
    EXPECT_FALSE(CDatabase::TestDbState(DB_STATE_COLORLEARNING));

    driver.ControlSimulator("sheets 5");
    for (int sheet = 1; sheet <= 5; ++sheet) {
        driver.ControlSimulator("sheet " + std::to_string(sheet) + " autocoloramount 5000");
    }
    EXPECT_EQ(driver.SendCommands("<autocolorlearn/>").Status(), "success");
    EXPECT_EQ(driver.Get("autocoloramount").GetSettingValue(), "200") << "more can't be set";
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(DescribeCameras(driver.RunScan()), "front rear endofoutput ");
    EXPECT_THAT(driver.Get("eventlist").text, testing::HasSubstr("imageavailable"));
}
