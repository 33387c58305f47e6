// Tests of the lists of dropout colors that a device reports. The scanner removes these colors from
// images.

#include "dev/dev_ecdo.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(DropoutLists, KeepTheOrderOfTheDevice)
{
    const auto names = [](const std::vector<DbEcdo>& a_colors) {
        std::vector<std::string> all;
        for (const DbEcdo& color : a_colors) {
            all.push_back(color.name + " " + color.algorithm + " " + color.label);
        }
        return all;
    };
    const std::string start = "<task id='1' reply='2'><reportstatus><status>";
    const std::string report =
        "</status></reportstatus><reportecdo><text>lost</text><ecdo>a</ecdo><text>A</text>"
        "<ecdo><![CDATA[b<1>]]></ecdo><algorithm>mmcdo</algorithm>"
        "<ecdo>c</ecdo><algorithm>mine</algorithm><ecdo></ecdo></reportecdo></task>";
    const DevDropoutColors colors = DevParseEcdoColors(start + "success" + report);
    EXPECT_THAT(names(colors.known), ElementsAre("a normal A", "b<1> mmcdo "));
    EXPECT_THAT(names(colors.learned), ElementsAre("c mine "));
    EXPECT_THAT(names(DevParseEcdoColors(start + "fail" + report).known), IsEmpty());
    EXPECT_THAT(names(DevParseEcdoColors("").known), IsEmpty());
}

// For one model, the device library reports the list of colors. For the other, the imaging
// component does.
class EachModelsColors : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(DropoutLists, EachModelsColors, testing::Values("tav100", "tav900"),
                         [](const auto& a_info) { return std::string(a_info.param); });

TEST_P(EachModelsColors, AreSentInTheScanSetup)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    RunningDriver driver({}, "");
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Set("ecdoenum", "blueform").Status(), "success");
    EXPECT_EQ(driver.Get("ecdoenum").GetSettingValue(), "blueform");
    EXPECT_EQ(driver.Set("ecdoenum", "nocolor").Status(), "badvalue");
    driver.ControlSimulator("sheets 1");
    ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    EXPECT_THAT(driver.Log(), testing::HasSubstr("<ecdo>blueform</ecdo>"));
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
}
