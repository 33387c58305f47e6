// Tests of sorting rules, from the commands of the front end to the scanner.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;
using testing::Not;

static const char* const s_patches = "<sortpatchconfig><sortpatchenable>true</sortpatchenable>"
                                     "<sortpatchrule><sortpatchtype>patchtype4</sortpatchtype>"
                                     "</sortpatchrule></sortpatchconfig>";

static DriverReply Send(RunningDriver& a_driver, const std::string& a_command)
{
    return a_driver.SendCommands("<sortmgrsend>" + a_command + "</sortmgrsend>");
}

TEST(Sorting, RulesAreSentToTheScanner)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");

    const DriverReply set = Send(
        driver, std::string("<sortmgrset>") + s_patches +
                    "<sortbarcodeconfig><sortbarcodeenable>true</sortbarcodeenable>"
                    "<sortbarcoderulegroup><sortbarcoderule>"
                    "<sortbarcodecomparemode>string</sortbarcodecomparemode>"
                    "<sortbarcodecomparestring><![CDATA[a<b & </task>]]></sortbarcodecomparestring>"
                    "</sortbarcoderule></sortbarcoderulegroup></sortbarcodeconfig></sortmgrset>");
    EXPECT_EQ(set.Status(), "success");
    EXPECT_EQ(set["sortmgrreporttype"], "completelist");
    EXPECT_THAT(set.text, HasSubstr("<id>sortpatchtype</id>"));

    // Each way to sort has its own report.
    const DriverReply patches = driver.Get("sortpatchconfig");
    EXPECT_EQ(patches.Status(), "success");
    EXPECT_THAT(patches["sortmgrreport"], HasSubstr("<valuecurrent>patchtype4</valuecurrent>"));
    EXPECT_EQ(patches["sortmgrreporttype"], "");
    EXPECT_THAT(driver.Get("sortsizeconfig")["sortmgrreport"],
                Not(HasSubstr("<id>sortpatchtype</id>")));

    EXPECT_EQ(driver.RunScan().size(), 3U);
    const std::string log = driver.Log();
    EXPECT_THAT(log, HasSubstr("<sortpatchtype>patchtype4</sortpatchtype>"));
    EXPECT_THAT(log, HasSubstr("<![CDATA[a<b & </task>]]>"));
    EXPECT_THAT(log, HasSubstr(" sortsizeconfig success"));

    // The replies to the commands that are sent while the user edits a rule.
    const std::string rule = "<sortpatchconfig><sortpatchrule></sortpatchrule></sortpatchconfig>";
    EXPECT_EQ(Send(driver, "<sortmgraddbegin>" + rule + "</sortmgraddbegin>")["sortmgrreporttype"],
              "completeitem");
    const DriverReply end =
        Send(driver, "<sortmgraddend>" + rule + "<cancel>true</cancel></sortmgraddend>");
    EXPECT_EQ(end.Status(), "success");
    EXPECT_THAT(end.text, Not(HasSubstr("sortmgrreporttype")));
    const DriverReply unknown = Send(driver, "<sortmgrguess>" + rule + "</sortmgrguess>");
    EXPECT_EQ(unknown.Status(), "fail");
    EXPECT_EQ(unknown["sortmgrreporttype"], "undefined");
}

TEST(Sorting, RefusedRulesDoNotAffectOtherRules)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string refused =
        "<sortbarcodeconfig><sortbarcodeenable>yes</sortbarcodeenable></sortbarcodeconfig>";
    const std::string size = "<sortsizeconfig><sortsizeenable>1</sortsizeenable></sortsizeconfig>";
    for (const auto& [ways, status] :
         {std::pair(refused + s_patches, "success"), std::pair(s_patches + size, "success"),
          std::pair(refused + size, "badvalue"), std::pair(refused, "badvalue"),
          std::pair(std::string("<sortpatchconfig></sortpatchconfig>"), "badvalue")}) {
        const DriverReply reply = Send(driver, "<sortmgrset>" + ways + "</sortmgrset>");
        EXPECT_EQ(reply.Status(), status) << ways;
        EXPECT_EQ(reply.text.find("<id>sortpatchtype</id>") != std::string::npos,
                  std::string_view(status) == "success");
    }
}

// The reply must have space for reports about the maximum number of rules.
TEST(Sorting, AllRulesFitIntoAReply)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    std::string rules;
    for (int i = 0; i < 8; ++i) {
        rules += "<sortbarcoderulegroup><sortbarcoderule/><sortbarcoderule/><sortbarcoderule/>"
                 "<sortbarcoderule/></sortbarcoderulegroup>";
    }
    const DriverReply reply = Send(driver, "<sortmgrset><sortbarcodeconfig>" + rules +
                                               "</sortbarcodeconfig></sortmgrset>");
    EXPECT_EQ(reply.Status(), "success");
    EXPECT_THAT(reply.text, testing::EndsWith("</task>\n"));
}

TEST(Sorting, FailsIfTheScannerDoesNotSupportIt)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Get("sortpatchconfig").Status(), "fail");
    EXPECT_EQ(Send(driver, std::string("<sortmgrset>") + s_patches + "</sortmgrset>").Status(),
              "badvalue");
    EXPECT_EQ(Send(driver,
                   std::string("<sortmgrsettingchanged>") + s_patches + "</sortmgrsettingchanged>")
                  .Status(),
              "fail");
    EXPECT_EQ(driver.RunScan().size(), 7U);
    EXPECT_THAT(driver.Log(), Not(HasSubstr("sortpatchconfig")));
}
