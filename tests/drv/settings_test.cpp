// Settings that follow each other, as a caller sees them, and what the scanner is told.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;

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
