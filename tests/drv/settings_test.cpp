// Settings that follow each other, as a caller sees them, and what the scanner is told.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/document/os_xmlelement.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;

class SettingsOf : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(EachModel, SettingsOf, testing::Values("tav100", "tav900"));

TEST_P(SettingsOf, AreAllThereThatAreListed)
{
    if (!IsRunAs(GetParam())) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string list = driver.Get("idlist").text;
    int count = 0;
    for (OsXmlElements ids(list, "id"); ids.Next(); ++count) {
        const std::string id(ids.Content());
        const std::string status = driver.Get(id).Status();
        EXPECT_TRUE(status == "success" || status == "notavailable") << id << ": " << status;
    }
    EXPECT_GT(count, 100);
}

TEST(Settings, OfTheSheetReachEachOtherAndTheScanner)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed", "sheets 3"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Set("papersource", "flatbed").Status(), "success");
    EXPECT_EQ(driver.Get("inputdocument").Value(), "onesidedfront");
    EXPECT_EQ(driver.Set("multifeedresponse", "endofjob").Status(), "notavailable");
    EXPECT_THAT(driver.Get("multifeedresponse").text, HasSubstr("<readonly>true</readonly>"));
    EXPECT_EQ(driver.Set("papersource", "adf").Status(), "success");
    EXPECT_EQ(driver.Set("multifeedresponse", "endofjob").Status(), "success");
    EXPECT_EQ(driver.Set("sheetcount", "2").Status(), "success");
    EXPECT_EQ(driver.Set("printerenabled", "true").Status(), "success");
    EXPECT_EQ(driver.Set("printerdate", "2024/02/30").Status(), "badvalue");
    EXPECT_EQ(driver.Set("printerwritesequencestring", "1" + std::string(39, 'Z')).Status(),
              "success");
    EXPECT_EQ(driver.Set("printerwritesequencemessage1", "<![CDATA[<a> & b]]>").Status(),
              "success");
    EXPECT_EQ(driver.Scan().size(), 3u) << "two sheets of one side, and the end";
    const std::string log = driver.Log();
    for (const char* told :
         {"<sheetcount>2</sheetcount>", "<multifeedresponse>endofjob</multifeedresponse>",
          "<printerwritesequencemessage1><![CDATA[<a> & b]]>"}) {
        EXPECT_THAT(log, HasSubstr(told));
    }
}
