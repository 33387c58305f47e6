// The settings of cameras as a caller sees them: what follows, and why something is refused.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/running_driver.h"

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
