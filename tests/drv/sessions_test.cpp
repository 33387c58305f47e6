// What one session, or one refused command, leaves for the next.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;
using testing::Not;

static std::string Windows(const std::string& a_first, const std::string& a_second)
{
    return "<set><id>windowenabledlist</id><list><value>" + a_first + "</value><value>" + a_second +
           "</value></list></set>";
}

TEST(Sessions, SettingsReachTheCamerasThatAreOn)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Do(Windows("frontcolor_00", "rearcolor_00")).Status(), "success");
    EXPECT_EQ(driver.Get("windowtag").Value(), "frontcolor_00");
    EXPECT_EQ(driver.Set("compressionmode", "jpeg").Status(), "success");
    EXPECT_EQ(driver.Set("imagecroppingmode", "fixed").Status(), "success");
    EXPECT_EQ(driver
                  .Do("<set><id>imagecroppingregion</id><region><imageoffsetx>0</imageoffsetx>"
                      "<imageoffsety>0</imageoffsety><imagewidth>4800</imagewidth>"
                      "<imageheight>3600</imageheight><imageskewangle>0</imageskewangle></region>"
                      "</set>")
                  .Status(),
              "success");
    const std::vector<DriverReply> replies = driver.Scan();
    ASSERT_EQ(replies.size(), 3u);
    for (const DriverReply& image : {replies[0], replies[1]}) {
        EXPECT_EQ(image["compressionmode"], "jpeg");
        EXPECT_EQ(image["imagewidth"] + " x " + image["imageheight"], "4800 x 3600");
    }
    EXPECT_EQ(driver.Do(Windows("frontbitonal_00", "rearbitonal_00")).Status(), "success");
    EXPECT_EQ(driver.Get("windowtag").Value(), "frontbitonal_00");
}

TEST(Sessions, WishesGoWithThem)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Do("<sessionend/>").Status(), "success");
    const std::string constrained =
        "<setsupport><enum><id>imageresolutionx</id><action>constrain</action>"
        "<value>200_dpi</value></enum></setsupport>";
    ASSERT_EQ(driver
                  .Do("<sessionbegin><compressionallowed>false</compressionallowed>" + constrained +
                      "</sessionbegin>")
                  .Status(),
              "success");
    EXPECT_THAT(driver.Get("compressionmode").text, Not(HasSubstr("<value>group4</value>")));
    EXPECT_THAT(driver.Get("imageresolutionx").text, Not(HasSubstr("<value>300_dpi</value>")));
    EXPECT_EQ(driver.Set("imagecount", "1").Status(), "success");
    EXPECT_EQ(driver.Do("<sessionend/>").Status(), "success");

    const size_t before = driver.Log().size();
    ASSERT_EQ(driver.Do("<sessionbegin/>").Status(), "success");
    const std::string tasks = driver.Log().substr(before);
    EXPECT_THAT(tasks, Not(HasSubstr("setconfig"))) << "the scanner has its settings with a scan";
    EXPECT_THAT(driver.Get("compressionmode").text, HasSubstr("<value>group4</value>"));
    EXPECT_THAT(driver.Get("imageresolutionx").text, HasSubstr("<value>300_dpi</value>"));
    EXPECT_EQ(driver.Set("compressionmode", "group4").Status(), "success");
    EXPECT_EQ(driver.Scan().size(), 7u) << "three sheets, and the end";
}
