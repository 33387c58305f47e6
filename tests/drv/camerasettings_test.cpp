// The settings of cameras as a caller sees them: what follows, and why something is refused.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"
#include "tests/support/set_steps.h"

TEST(CameraSettings, FollowAndAreRefusedWithAReason)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto set = [&](const char* a_id, const char* a_value) {
        return driver.Set(a_id, a_value).Status();
    };
    EXPECT_EQ(set("imagecroppingmode", "fixed"), "success");
    EXPECT_EQ(set("imagepreset", "a4"), "success");
    EXPECT_EQ(driver.Get("imagewidth").Value(), "9912");
    EXPECT_EQ(driver.Get("imageheight").Value(), "14028");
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
    driver.Control("sheets 1");
    const std::vector<DriverReply> images = driver.Scan();
    ASSERT_EQ(images.size(), 2U);
    EXPECT_EQ(images[0]["cameratype"], "rear");
}

// What is set, and what the scanner is told of each image then.
struct SetAndTold {
    const char* name;
    std::vector<std::string> steps;
    const char* elements;
    std::string told;
};

// Each in a session of its own, which begins with the defaults.
static void ExpectTold(const std::vector<SetAndTold>& a_cases,
                       const std::vector<std::string>& a_flags = {})
{
    SetSteps driver(a_flags);
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [name, steps, elements, told] : a_cases) {
        for (const std::string& step : steps) {
            EXPECT_EQ(driver.Step(step), "success") << name << ": " << step;
        }
        EXPECT_EQ(driver.Told(elements), told) << name;
        driver.Do("<sessionend/>");
        ASSERT_EQ(driver.Do("<sessionbegin/>").Status(), "success");
    }
}

TEST(CameraSettings, AreTheSameOnBothSidesOnceTheyMayNotDiffer)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    const std::string front = "windowtag=frontbitonal_00";
    const std::string rear = "windowtag=rearbitonal_00";
    ExpectTold(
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
         {"both halves of a folded sheet",
          {"sidesdifferent=true", rear, "contrast=40", front, "contrast=5",
           "sleevedocument=folded"},
          "contrast",
          "002: 5; 003: 5; "},
         {"long paper, and the edges that it can't find",
          {"on fc rc", "imagecroppingmode=longpaper"},
          "imagecroppingmode edgefill",
          "004: longpaper none; 005: longpaper none; "},
         {"its end by edges that are looked for",
          {"on fc rc", "sidesdifferent=true", "imagecroppingmode=longpaper", "edgefill=automatic"},
          "imagecroppingmode imagedeskew",
          "004: automatic true; 005: automatic true; "}});
}
