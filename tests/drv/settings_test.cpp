// Tests of settings that depend on each other: what the front end reads, and what the scanner
// receives.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/document/os_xmlelement.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;
using testing::Not;

class SettingsOf : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(EachModel, SettingsOf, testing::Values("tav100", "tav900"));

TEST_P(SettingsOf, AllListedSettingsCanBeRead)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string list = driver.Get("idlist").text;
    int count = 0;
    int refused = 0;
    for (OsXmlElementIterator ids(list, "id"); ids.Next(); ++count) {
        const std::string id(ids.Content());
        const DriverReply now = driver.Get(id);
        const std::string status = now.Status();
        EXPECT_TRUE(status == "success" || status == "notavailable") << id << ": " << status;
        if (status == "success" && now["readonly"] == "true") {
            const std::string set = driver.Set(id, now.GetSettingValue()).Status();
            EXPECT_NE(set, "success") << id;
            refused += set == "readonly" ? 1 : 0;
        }
    }
    EXPECT_GT(count, 100);
    EXPECT_GT(refused, 0);

    EXPECT_THAT(driver.Set("sheetheight", "13200").text, HasSubstr("<id>imagepreset</id>"))
        << "only its list has changed";
    driver.ControlSimulator("on resourcelock 1 answer notowner");
    EXPECT_EQ(driver.Set("contrast", "5").Status(), "notowner") << "somebody else has the scanner";
}

TEST(Settings, OfThePaperDependOnEachOther)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"flatbed", "sheets 3"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Set("papersource", "flatbed").Status(), "success");
    EXPECT_EQ(driver.Get("inputdocument").GetSettingValue(), "onesidedfront");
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
    EXPECT_THAT(driver.Set("printerwritesequencemessage1", std::string(200, 'x'))["reason"],
                HasSubstr("too long to be printed"));
    EXPECT_EQ(driver.Set("contrast", "999")["reason"], "") << "which says nothing of printing";
    EXPECT_EQ(driver.RunScan().size(), 3u) << "two sheets of one side, and the end";
    const std::string log = driver.Log();
    for (const char* told :
         {"<sheetcount>2</sheetcount>", "<multifeedresponse>endofjob</multifeedresponse>",
          "<printerwritesequencemessage1><![CDATA[<a> & b]]>"}) {
        EXPECT_THAT(log, HasSubstr(told));
    }
}

// XML parsers refuse an ampersand that is neither escaped nor in a CDATA section.
TEST(Settings, ValuesWithAmpersandsAreValidXml)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    const auto isReadable = [](std::string a_text) {
        for (size_t open; (open = a_text.find("<![CDATA[")) != a_text.npos;) {
            a_text.erase(open, a_text.find("]]>", open) + 3 - open);
        }
        return !a_text.empty() && a_text.find('&') == a_text.npos;
    };
    EXPECT_TRUE(
        isReadable(driver
                       .SendCommands("<interfaceopen><callername>R&D scan</callername><simulate>"
                                     "<simflag><id>log</id><value>" +
                                     driver.Tree().Path("simulator.log") +
                                     "</value></simflag></simulate></interfaceopen>")
                       .text));
    const std::string colors = driver.Tree().Path("colors.xml");
    TemporaryRoot::Write(colors, "<task bytes='00000000000000000000' id='00000000000000000000' "
                                 "reply='00000000000000000000'><reportstatus><status>success"
                                 "</status></reportstatus><reportecdo><ecdo><![CDATA[R&D red]]>"
                                 "</ecdo><text><![CDATA[R&D red]]></text><algorithm>normal"
                                 "</algorithm></reportecdo></task>");
    RunningDriver::ControlSimulator("on getecdo reply " + colors);
    ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    const std::string text = "<![CDATA[Smith & Co]]>";
    for (const auto& [id, value] : {std::pair("printerenabled", std::string("true")),
                                    std::pair("printerwritesequencemessage1", text),
                                    std::pair("ecdoenum", std::string("<![CDATA[R&D red]]>"))}) {
        const DriverReply set = driver.Set(id, value);
        EXPECT_EQ(set.Status(), "success") << id;
        EXPECT_TRUE(isReadable(set.text)) << set.text;
        const DriverReply get = driver.Get(id);
        EXPECT_EQ("<![CDATA[" + get.GetSettingValue() + "]]>",
                  value.front() == '<' ? value : "<![CDATA[true]]>");
        EXPECT_TRUE(isReadable(get.text)) << get.text;
    }
    EXPECT_TRUE(isReadable(driver.Get("ecdolist").text));
    EXPECT_TRUE(isReadable(driver.Log()));
}

TEST(Settings, ReactToListsWithTheSameFirstValue)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto show = [&](const std::string& a_kinds) {
        return driver
            .SendCommands("<set><id>indicatorsmode</id><valuecurrent>warning</valuecurrent><enum>" +
                          a_kinds + "</enum></set>")
            .Status();
    };
    const std::string warmup = "<value>warning</value><value>warmup</value>";
    EXPECT_EQ(show(warmup), "success");
    EXPECT_EQ(driver.Get("uimessage").GetSettingValue(), "true");
    // The values in two <enum> elements are combined.
    EXPECT_EQ(show(warmup + "</enum><enum><value>info</value>"), "success");
    EXPECT_EQ(driver.Get("uimessage").GetSettingValue(), "false");
}

TEST(Settings, SettingsForMissingPartsAreNotOffered)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.SendCommands("<interfaceopen><callername>test</callername></interfaceopen>")
                  .Status(),
              "success");
    const std::string report = driver.Tree().Path("report.xml");
    TemporaryRoot::Write(report, "<reportinquiry></reportinquiry>");
    RunningDriver::ControlSimulator("inquiry " + report);
    ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    const std::string list = driver.Get("idlist").text;
    for (const char* const id : {"printerenabled", "printerposition", "printer", "imagemerge"}) {
        EXPECT_THAT(list, Not(HasSubstr("<id>" + std::string(id) + "</id>")));
    }
    EXPECT_THAT(driver.Get("papersource").text, Not(HasSubstr("elevator")));
    EXPECT_THAT(driver.Get("windowlist").text, Not(HasSubstr("rear")));
    EXPECT_EQ(driver.Get("inputdocument").GetSettingValue(), "onesidedfront");
    EXPECT_EQ(driver.RunScan().size(), 4u) << "three sheets of one side, and the end";
}
