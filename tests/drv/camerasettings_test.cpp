// Tests of the settings for cameras: how they depend on each other, and why values are refused.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"
#include "tests/support/set_steps.h"

TEST(CameraSettings, DependOnEachOther)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto set = [&](const char* a_id, const char* a_value) {
        return driver.Set(a_id, a_value).Status();
    };
    EXPECT_EQ(set("imagecroppingmode", "fixed"), "success");
    EXPECT_EQ(set("imagepreset", "a4"), "success");
    EXPECT_EQ(driver.Get("imagewidth").GetSettingValue(), "9912");
    EXPECT_EQ(driver.Get("imageheight").GetSettingValue(), "14028");
    EXPECT_EQ(set("imageoffsetx", "5000"), "badvalue") << "it would end beside the sheet";
    EXPECT_EQ(set("imageframelandscape", "rot270"), "notavailable") << "nor does it lie across it";
    EXPECT_EQ(set("imageheight", "6000"), "success");
    EXPECT_EQ(set("imageframelandscape", "rot270"), "success");
    EXPECT_EQ(set("binarizationthreshold", "80"), "notavailable") << "the threshold adapts itself";
    EXPECT_EQ(set("binarizationmode", "fixed"), "success");
    EXPECT_EQ(set("binarizationthreshold", "80"), "success");

    EXPECT_EQ(set("sidesdifferent", "true"), "success");
    EXPECT_EQ(set("windowenabled", "false"), "success");
    EXPECT_EQ(set("windowtag", "rearbitonal_00"), "success");
    EXPECT_EQ(set("windowenabled", "false"), "badvalue") << "it is the last camera";
    EXPECT_EQ(driver.SelectImages("frontcolor_00").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<reset><id>windowenabled</id></reset>").Status(), "badvalue")
        << "color images are off by default";
    EXPECT_EQ(driver.SelectImages("rearbitonal_00").Status(), "success");
    driver.ControlSimulator("sheets 1");
    const std::vector<DriverReply> images = driver.RunScan();
    ASSERT_EQ(images.size(), 2U);
    EXPECT_EQ(images[0]["cameratype"], "rear");
}

TEST(CameraSettings, ImagesOfAllWindowsAreDeliveredForTheSheetCount)
{
    ScriptedDriver driver({"sheets 5"});
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const char* const step : {"on fb rb fb1", "windowtag=frontbitonal_01", "sheetcount=2"}) {
        EXPECT_EQ(driver.ExecuteStep(step), "success");
    }
    EXPECT_EQ(driver.RunScan().size(), 7U) << "three images of two sheets, and the end";
}

TEST(CameraSettings, ChangingOneSideKeepsTheOtherSideOff)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string list = driver.Get("windowlist").text;
    int count = 0;
    for (OsXmlElementIterator cameras(list, "windowitem"); cameras.Next(); ++count) {
        EXPECT_TRUE(OsXmlReadElement(cameras.Content(), "windowtag")
                        .starts_with(OsXmlReadElement(cameras.Content(), "cameratype")));
    }
    EXPECT_GT(count, 1);
    driver.SelectImages("frontbitonal_00");
    EXPECT_EQ(driver.Get("sidesdifferent").GetSettingValue(), "true");
    EXPECT_EQ(driver.Set("contrast", "5").Status(), "success");
    EXPECT_EQ(driver.RunScan().size(), 2U) << "the front, and the end";

    ASSERT_EQ(driver.Set("sidesdifferent", "false").Status(), "success");
    ASSERT_EQ(driver.Set("inputdocument", "onesidedfront").Status(), "success");
    EXPECT_EQ(driver
                  .SendCommands(
                      "<set><id>windowenabled</id><windowtype>color</windowtype><cameratype>front"
                      "</cameratype><valuecurrent>true</valuecurrent></set>")
                  .Status(),
              "success");
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(driver.RunScan().size(), 3U) << "two of the front";
}

// Steps that change settings, and the values of `elements` that the scanner then receives for each
// image.
struct SettingCase {
    const char* name;
    std::vector<std::string> steps;
    const char* elements;
    std::string expected;
};

// Tests each case in a separate session, which begins with the default settings.
static void ExpectSentValues(const std::vector<SettingCase>& a_cases,
                             const std::vector<std::string>& a_flags = {})
{
    ScriptedDriver driver(a_flags);
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [name, steps, elements, told] : a_cases) {
        for (const std::string& step : steps) {
            EXPECT_EQ(driver.ExecuteStep(step), "success") << name << ": " << step;
        }
        EXPECT_EQ(driver.GetSentWindowValues(elements), told) << name;
        driver.SendCommands("<sessionend/>");
        ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    }
}

TEST(CameraSettings, AreCopiedToTheRearIfTheSidesMustNotDiffer)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    const std::string front = "windowtag=frontbitonal_00";
    const std::string rear = "windowtag=rearbitonal_00";
    ExpectSentValues(
        {{"what is shut by now",
          {"sidesdifferent=true", rear, "blankimagemode=content", "blankimagecontent=100",
           "blankimagemode=none", front, "blankimagemode=content", "blankimagecontent=3",
           "sidesdifferent=false"},
          "blankimagecontent",
          "002: 3; 003: 3; "},
         {"a frame that fits only as a whole",
          {"sidesdifferent=true", "imagecroppingmode=fixed", front, "region 600 600 9000 12000",
           rear, "imagecroppingmode=fixed", "region 6000 6000 2400 2400", "sidesdifferent=false"},
          "imageoffsetx imageoffsety imagewidth imageheight",
          "002: 600 600 9000 12000; 003: 600 600 9000 12000; "},
         {"another window, but for one that only the rear has",
          {"sidesdifferent=true", "imagecroppingmode=fixed", "on fb rb fb1 rb1 rb2",
           "windowtag=frontbitonal_01", "region 0 0 3600 3600", "windowtag=rearbitonal_02",
           "region 0 0 2400 2400", "sidesdifferent=false"},
          "imagewidth",
          "002: 10200; 003: 10200; 012: 3600; 013: 3600; 023: 2400; "},
         {"both halves of a folded sheet",
          {"sidesdifferent=true", rear, "contrast=40", front, "contrast=5",
           "sleevedocument=folded"},
          "contrast",
          "002: 5; 003: 5; "},
         {"a folded sheet of which only the rear was scanned",
          {"on rb", "contrast=40", "sleevedocument=folded"},
          "contrast",
          "002: 40; 003: 40; "},
         {"a folded sheet in the present format",
          {"on fb rc", "windowtag=rearcolor_00", "imageformat=gray_8", "contrast=40",
           "sleevedocument=folded"},
          "imageformat contrast",
          "004: gray_8 40; 005: gray_8 40; "},
         {"long paper, and the edges that it can't find",
          {"on fc rc", "imagecroppingmode=longpaper"},
          "imagecroppingmode edgefill",
          "004: longpaper none; 005: longpaper none; "},
         {"its end by edges that are looked for",
          {"on fc rc", "sidesdifferent=true", "imagecroppingmode=longpaper", "edgefill=automatic"},
          "imagecroppingmode imagedeskew",
          "004: automatic true; 005: automatic true; "}});
}

TEST(CameraSettings, FramesAreMovedForThePaperSource)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    const char* const frame = "imageoffsetx imageoffsety imagewidth imageheight";
    ExpectSentValues(
        {{"a size that was chosen for the feeder, on the glass",
          {"papersource=adf", "imagecroppingmode=fixed", "imagepreset=a4", "papersource=flatbed"},
          frame,
          "002: 0 0 9912 14028; "},
         {"a size that was chosen for the glass, in the feeder",
          {"papersource=flatbed", "imagecroppingmode=fixed", "imagepreset=a4", "papersource=adf"},
          frame,
          "002: 2244 0 9912 14028; "},
         {"a frame that was drawn",
          {"papersource=adf", "imagecroppingmode=fixed", "region 1200 0 9912 14028",
           "papersource=flatbed"},
          frame,
          "002: 1200 0 9912 14028; "},
         {"the other kind of image",
          {"papersource=adf", "on fc rc", "imagecroppingmode=fixed", "region 0 0 12000 16000",
           "on fb rb"},
          frame,
          "002: 0 0 12000 16000; 003: 0 0 12000 16000; "},
         {"whatever size another window has",
          {"papersource=adf", "on fb fb1", "imagecroppingmode=fixed", "region 600 600 9000 12000",
           "windowtag=frontbitonal_01", "region 0 0 6984 9912", "windowtag=frontbitonal_00",
           "imagecroppingmode=automatic", "imagecroppingmode=fixed"},
          frame,
          "002: 600 600 9000 12000; 012: 0 0 6984 9912; "},
         {"the usual size, in each window",
          {"papersource=adf", "on fb fb1", "imagecroppingmode=fixed"},
          frame,
          "002: 2100 0 10200 13200; 012: 2100 0 10200 13200; "},
         {"no region that was drawn in another window",
          {"papersource=adf", "on fb fb1 fb2", "imagecroppingmode=fixed",
           "windowtag=frontbitonal_01", "region 600 0 10200 13200", "windowtag=frontbitonal_02",
           "region 2100 0 3600 13200", "imagecroppingmode=relative"},
          frame,
          "002: 0 0 10200 13200; 012: 600 0 10200 13200; 022: 2100 0 3600 13200; "},
         {"another window, on a shorter sheet",
          {"papersource=adf", "on fb fb1", "imagecroppingmode=fixed", "windowtag=frontbitonal_01",
           "region 1200 12000 3600 3000", "sheetheight=10000", "sheetheight=20400"},
          frame,
          "002: 2100 0 10200 10000; 012: 1200 7000 3600 3000; "},
         {"a size of another window, on the glass",
          {"papersource=adf", "on fb fb1", "imagecroppingmode=fixed", "windowtag=frontbitonal_01",
           "region 2244 0 9912 14028", "papersource=flatbed"},
          "imageoffsetx imagewidth",
          "002: 0 10200; 012: 0 9912; "},
         // In these cases, the feeder is empty, so the scan uses the flatbed.
         {"a size, while both are the source",
          {"imagecroppingmode=fixed", "imagepreset=a4", "sheets 0"},
          frame,
          "002: 0 0 9912 14028; "},
         {"long paper, while both are the source",
          {"imagecroppingmode=longpaper", "imagepreset=a4", "sheets 0"},
          "imagecroppingmode imageoffsetx",
          "002: fixed 0; "}},
        {"flatbed"});
}

TEST(CameraSettings, ApplyToACameraThatIsOn)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    ExpectSentValues(
        {{"the glass has no rear",
          {"on rc", "papersource=flatbed", "compressionmode=jpeg"},
          "compressionmode",
          "004: jpeg; "},
         {"colors are looked for",
          {"papersource=adf", "on fb fc", "autocolorcontent=medium", "compressionmode=jpeg"},
          "compressionmode",
          "002: none; 004: jpeg; "},
         {"the other side is scanned",
          {"papersource=adf", "on fb fc rc", "inputdocument=onesidedrear", "compressionmode=jpeg"},
          "compressionmode",
          "005: jpeg; "},
         {"the other side is scanned, in both kinds",
          {"papersource=adf", "on fb rb fc rc", "windowtag=rearcolor_00",
           "inputdocument=onesidedfront", "compressionmode=jpeg"},
          "compressionmode",
          "002: none; 004: jpeg; "},
         {"the other side is scanned, which has no such window",
          {"papersource=adf", "on fb fc rb rc2", "windowtag=rearcolor_02",
           "inputdocument=onesidedfront", "compressionmode=jpeg"},
          "compressionmode",
          "002: none; 004: jpeg; "},
         {"the other side is scanned, in another window",
          {"papersource=adf", "on rb rc fc2", "inputdocument=onesidedfront",
           "compressionmode=jpeg"},
          "compressionmode",
          "024: jpeg; "},
         {"colors are looked for on the rear",
          {"papersource=adf", "on fb rb fc rc", "sidesdifferent=true", "windowtag=rearbitonal_00",
           "autocolorcontent=medium", "contrast=5"},
          "contrast",
          "002: 0; 003: 0; 004: 0; 005: 5; "},
         {"a patch switches between two kinds",
          {"papersource=adf", "patchtogglemode=bothsides", "contrast=5"},
          "contrast",
          "002: 5; 003: 5; 004: 0; 005: 0; "},
         {"it was switched off itself",
          {"papersource=adf", "on fb fc", "windowenabled=false", "compressionmode=jpeg"},
          "compressionmode",
          "004: jpeg; "},
         {"it was switched off itself, with its window",
          {"papersource=adf", "on fc1 fc2", "windowtag=frontcolor_01", "windowenabled=false",
           "compressionmode=jpeg"},
          "compressionmode",
          "024: jpeg; "},
         {"a small image is switched off, and both of the page stay apart",
          {"papersource=adf", "on fb fc fc1", "windowtag=frontcolor_01", "windowenabled=false",
           "contrast=5"},
          "contrast",
          "002: 5; 004: 0; "},
         {"a small image of both kinds follows a page of one kind",
          {"papersource=adf", "on fc fb1 fc1", "contrast=5"},
          "contrast",
          "004: 5; 012: 5; 014: 5; "},
         {"long paper comes from the feeder, which has both sides",
          {"papersource=flatbed", "imagecroppingmode=longpaper", "inputdocument=twosided"},
          "cameraid",
          "002: front; 003: rear; "},
         {"a small color image doesn't stand for the page",
          {"papersource=adf", "on fb fc2", "autocolorcontent=medium"},
          "imageformat",
          "002: bw; 004: rgb_24; 024: rgb_24; "},
         {"a sleeve on the glass",
          {"papersource=flatbed", "sleevedocument=onesidedrear"},
          "cameraid",
          "002: flatbed; "},
         {"one side is scanned, in color, too",
          {"papersource=adf", "inputdocument=onesidedfront", "windowtag=frontcolor_00",
           "windowenabled=true"},
          "cameraid",
          "002: front; 004: front; "}},
        {"flatbed"});
}

TEST(CameraSettings, RefuseToTurnOffAllImages)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    ScriptedDriver driver({"flatbed"});
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string before = driver.Get("windowtag").GetSettingValue();
    const auto destroy = [&](const std::string& a_window) {
        return driver
            .SendCommands("<destroy><id>window</id><windowtag>" + a_window +
                          "</windowtag></destroy>")
            .Status();
    };
    EXPECT_NE(destroy("frontbitonal_01"), "success");
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), before);
    EXPECT_EQ(driver.ExecuteStep("inputdocument=onesidedrear"), "success");
    EXPECT_EQ(driver.ExecuteStep("windowenabled=false"), "badvalue") << "it is the only one";
    EXPECT_EQ(driver.ExecuteStep("papersource=flatbed"), "success");
    EXPECT_EQ(driver.ExecuteStep("on rc"), "fail");
    EXPECT_EQ(driver.GetSentWindowValues("cameraid"), "002: flatbed; ");
    for (const auto& [cameras, told] :
         {std::pair("on fc1", "014: flatbed; "), std::pair("on fc rc", "004: flatbed; ")}) {
        EXPECT_EQ(driver.ExecuteStep(cameras), "success");
        EXPECT_EQ(driver.ExecuteStep("windowenabled=false"), "badvalue")
            << "the glass has no other";
        EXPECT_EQ(destroy("frontcolor_01"), "notavailable");
        EXPECT_EQ(driver.GetSentWindowValues("cameraid"), told);
    }
    EXPECT_EQ(driver.ExecuteStep("papersource=adf"), "success");
    EXPECT_EQ(driver.Get("inputdocument").GetSettingValue(), "twosided")
        << "the rear was named, too";

    EXPECT_EQ(driver.ExecuteStep("barcodeenable=true"), "success");
    EXPECT_EQ(driver.ExecuteStep("barcodesearcharea=partialdocument"), "success");
    const auto search = [&](const std::string& a_x, const std::string& a_width = "3600") {
        return driver
            .SendCommands(
                "<set><id>barcodesearchregion</id><region><imageoffsetx>" + a_x +
                "</imageoffsetx><imageoffsety>0</imageoffsety><imagewidth>" + a_width +
                "</imagewidth><imageheight>3600</imageheight><imageskewangle>0</imageskewangle>"
                "</region></set>")
            .Status();
    };
    for (const char* const x : {"-1200", "-2147483648"}) {
        EXPECT_EQ(search(x), "badvalue") << x;
    }
    EXPECT_EQ(search("1200"), "success");
    EXPECT_EQ(driver.Get("barcodesearchregionoffsetx").GetSettingValue(), "1200");
    EXPECT_EQ(search("18000", "50000"), "success");
    EXPECT_EQ(driver.Get("barcodesearchregionwidth").GetSettingValue(), "2400")
        << "it ends with the sheet";
}
