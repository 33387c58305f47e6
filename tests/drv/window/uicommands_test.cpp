// Tests of the commands that the settings window sends to the driver.

#include <chrono>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "db/core/db_cdatabase.h"
#include "tests/support/other_model.h"
#include "tests/support/windowed_driver.h"
#include "tests/support/xml_values.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// A driver with an open settings window.
class Window : public WindowedDriver {
public:
    explicit Window(std::vector<std::string> a_lines = {"flatbed", "sheets 3"})
        : WindowedDriver(a_lines)
    {
        OpenWindow();
    }

    std::string Set(const std::string& a_id, const std::string& a_value,
                    const std::string& a_selection = {})
    {
        return Reply("<setvalue><id>" + a_id + "</id><value>" + a_value + "</value>" + a_selection +
                     "</setvalue>");
    }
    // Like Reply, but also closes all messages that are shown until the reply arrives.
    std::string ReplyWithBoxes(const std::string& a_command)
    {
        const std::string number = std::to_string(program->Say(a_command));
        std::string heard;
        do {
            heard = program->Hear();
            if (heard.find("<buttons>ok") != heard.npos) {
                program->Say("<dialogcleared><dialogtype>" + XmlValues(heard, "dialogtype").at(0) +
                             "</dialogtype><button>ok</button></dialogcleared>");
            }
        } while (!heard.empty() && heard.find("0" + number + "'>") == heard.npos);
        return heard;
    }
    std::string Value(const std::string& a_id)
    {
        return XmlValues(Reply("<getvalues><id>" + a_id + "</id></getvalues>"), "value").at(0);
    }
};

std::string Status(const std::string& a_reply) { return XmlValues(a_reply, "status").at(0); }

} // namespace

TEST(UiCommands, GiveTheRearTheFrontsSettingsOnceBothAreTheSame)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    const auto contrast = [](EDBBIN a_bin) { return DbAt(DB_ID_CONTRAST, a_bin, 0).Number(); };
    window.Set("sidesdifferent", "true");
    window.Set("contrast", "7");
    ASSERT_NE(contrast(DB_BIN_BITONAL_REAR), contrast(DB_BIN_BITONAL_FRONT));
    window.Set("sidesdifferent", "false");
    EXPECT_EQ(contrast(DB_BIN_BITONAL_REAR), contrast(DB_BIN_BITONAL_FRONT));
}

TEST(UiCommands, SetValuesAndTellWhatFollows)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    EXPECT_EQ(Status(window.Reply("<register><id>contrast</id><id>papersource</id><id>nothing</id>"
                                  "<id>imagecroppingmode</id><id>imageoffsetx</id>"
                                  "<id>multifeedresponse</id></register>")),
              "success");
    EXPECT_THAT(window.Reply("<getregistered></getregistered>"),
                AllOf(HasSubstr("<reportundefines>\n\t\t<id>nothing</id>"),
                      HasSubstr("<reportprofilelist>"), HasSubstr("<reportdebug>")));

    EXPECT_THAT(window.Set("contrast", "7"),
                AllOf(HasSubstr("success"), HasSubstr("<id>contrast</id>\n\t\t<value>7</value>"),
                      HasSubstr("<profilestate>modified</profilestate>")));
    EXPECT_EQ(window.Get("contrast").Value(), "7") << "what the front end sees";
    EXPECT_THAT(window.Set("documenttype", "photo"), HasSubstr("<value>photo</value>"))
        << "though it isn't shown";
    for (const char* const bad : {"12x", "99999", "99999999999999999999", "0x5"}) {
        EXPECT_THAT(window.Set("contrast", bad),
                    AllOf(HasSubstr("badvalue"), HasSubstr("<value>7</value>")))
            << bad;
    }
    EXPECT_THAT(window.Set("contrast", "7"), HasSubstr("<value>7</value>")) << "as it was";
    EXPECT_THAT(window.Set("contrast", ""), HasSubstr("<value>0</value>"));
    EXPECT_EQ(Status(window.Set("papersource", "moon")), "badvalue");
    EXPECT_THAT(window.Set("nothing", "1"),
                AllOf(HasSubstr("success"), HasSubstr("<id>nothing</id>")));
    EXPECT_THAT(window.Set("papersource", "flatbed"),
                AllOf(HasSubstr("<value>flatbed</value>"), HasSubstr("<reportaccesses>")));
    EXPECT_EQ(Status(window.Set("papersource", "adf")), "success");

    // Setting a frame turns off automatic cropping, but a refused value doesn't.
    EXPECT_EQ(Status(window.Set("imagecroppingmode", "automatic")), "success");
    EXPECT_EQ(Status(window.Set("imageoffsetx", "999999")), "badvalue");
    EXPECT_EQ(window.Value("imagecroppingmode"), "automatic");

    EXPECT_THAT(window.Reply("<getallcamerawindowvalues><id>contrast</id>"
                             "</getallcamerawindowvalues>"),
                HasSubstr("<cameratype>rear</cameratype>"));
    EXPECT_EQ(Status(window.Reply("<getallcamerawindowvalues><id>nothing</id>"
                                  "</getallcamerawindowvalues>")),
              "fail");
}

TEST(UiCommands, SetManyAtOnceOrNone)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    const std::string contrast = window.Value("contrast");
    const std::string source = window.Value("papersource");
    EXPECT_EQ(Status(window.Reply("<register><id>contrast</id></register>")), "success");

    EXPECT_EQ(Status(window.Reply("<updatesuspend></updatesuspend>")), "success");
    for (int i = 0; i < 10; ++i) {
        const std::string reply = window.Set("contrast", std::to_string(i + 10));
        EXPECT_EQ(Status(reply), "success");
        EXPECT_THAT(reply, Not(HasSubstr("<reportvalues>")));
    }
    EXPECT_THAT(window.Reply("<updateresume></updateresume>"), HasSubstr("<value>19</value>"));
    EXPECT_THAT(window.Set("contrast", contrast), HasSubstr("<reportvalues>"));

    const auto list = [](const char* a_id, const char* a_value) {
        return "<id>" + std::string(a_id) + "</id><windowtag>frontcolor_00</windowtag><value>" +
               a_value + "</value>";
    };
    for (const std::string& bad :
         {list("papersource", "moon"), std::string("<id>papersource</id><value>adf</value>"),
          list("nothing", "1"), list("contrast", "7x")}) {
        EXPECT_EQ(Status(window.Reply("<setvaluelist>" + list("papersource", "elevator100") +
                                      list("contrast", "33") + bad + "</setvaluelist>")),
                  "fail");
        EXPECT_EQ(window.Value("papersource"), source) << bad;
        EXPECT_EQ(window.Value("contrast"), contrast) << bad;
    }
    EXPECT_EQ(Status(window.Reply("<setvaluelist>" + list("papersource", "elevator100") +
                                  list("autocolorcontent", "none") + "</setvaluelist>")),
              "success");
    EXPECT_EQ(window.Value("papersource"), "elevator100");
    EXPECT_EQ(Status(window.Reply("<requestcancel></requestcancel>")), "success");
    EXPECT_EQ(window.Value("papersource"), source) << "people want nothing of it";
}

TEST(UiCommands, AddAndDeleteWindows)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    EXPECT_EQ(Status(window.Reply("<register><id>windowtag</id></register>")), "success");
    EXPECT_EQ(Status(window.Reply("<windowdelete></windowdelete>")), "fail") << "there is but one";
    EXPECT_EQ(XmlValues(window.Reply("<windowadd></windowadd>"), "windowid").size(), 2u);
    EXPECT_EQ(XmlValues(window.Reply("<windowdelete></windowdelete>"), "windowid").size(), 1u);
    int added = 0;
    while (Status(window.Reply("<windowadd></windowadd>")) == "success") {
        ++added;
    }
    EXPECT_EQ(added, 10);
}

TEST(UiCommands, KeepProfiles)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    const auto profile = [&](const char* a_command, const std::string& a_rest) {
        return window.Reply("<" + std::string(a_command) + "><id>profile</id>" + a_rest + "</" +
                            a_command + ">");
    };
    const std::string before = window.Value("contrast");
    EXPECT_EQ(Status(window.Set("contrast", "7")), "success");
    EXPECT_THAT(profile("create", "<text>Bills</text>"),
                AllOf(HasSubstr("<reportprofilelist>"), HasSubstr("<![CDATA[Bills]]>")));
    EXPECT_EQ(Status(profile("create", "<text>Default</text>")), "badvalue") << "it is there";
    EXPECT_THAT(profile("rename", "<text>Bills</text><filename>Invoices</filename>"),
                AllOf(HasSubstr("<![CDATA[Invoices]]>"), Not(HasSubstr("Bills"))));
    EXPECT_EQ(Status(window.Set("profile", "Default")), "success");
    EXPECT_EQ(window.Value("contrast"), before);
    EXPECT_EQ(Status(window.Set("profile", "nonsense")), "fail");
    EXPECT_EQ(Status(window.Set("profile", "Invoices")), "success");
    EXPECT_EQ(window.Value("contrast"), "7");

    const std::string package =
        "<id>profilelist</id><filename>" + window.Tree().Path("all") + "</filename>";
    EXPECT_EQ(Status(window.Reply("<export>" + package + "</export>")), "success");
    EXPECT_THAT(profile("destroy", "<text>Invoices</text>"), Not(HasSubstr("Invoices")));
    EXPECT_THAT(window.Reply("<import>" + package + "</import>"), HasSubstr("Invoices"));
    const std::string missing = window.Reply("<import><id>profilelist</id><filename>/no/file"
                                             "</filename></import>");
    EXPECT_EQ(Status(missing), "fail");
    EXPECT_THAT(window.program->Hear(), HasSubstr("Invoices")) << "all of them, once more";
    EXPECT_EQ(Status(window.Reply("<reset><id>profilelist</id></reset>")), "success");
    EXPECT_EQ(Status(window.Reply("<reset><id>snaptosize</id></reset>")), "success");
    EXPECT_EQ(Status(window.Reply("<reset><id>nonsense</id></reset>")), "fail");

    EXPECT_EQ(Status(window.Set("profile", "Invoices")), "success");
    EXPECT_EQ(Status(window.Reply("<requestcancel></requestcancel>")), "success");
    EXPECT_EQ(window.Do("<get><id>profile</id></get>")["value"], "Default");
}

TEST(UiCommands, TakeStampsBack)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    EXPECT_EQ(Status(window.Reply("<register><id>stamptextmessage1</id></register>")), "success");
    EXPECT_EQ(Status(window.Set("stamptextmessage1", "first")), "success");
    EXPECT_EQ(Status(window.Reply("<stamptextremember></stamptextremember>")), "success");
    EXPECT_EQ(Status(window.Set("stamptextmessage1", "second")), "success");
    EXPECT_THAT(window.Reply("<stamptextrestore></stamptextrestore>"),
                HasSubstr("<value><![CDATA[first]]></value>"));
    const std::string seal = window.Tree().Path("seal.png");
    std::ofstream(seal) << "\x89PNG\r\n\x1a\n" << std::string(24, '\0');
    EXPECT_EQ(Status(window.Reply("<register><id>stampgraphicfilename</id></register>")),
              "success");
    EXPECT_THAT(window.Reply("<stampgraphicadd><stampgraphicfilename>" + seal +
                             "</stampgraphicfilename></stampgraphicadd>"),
                HasSubstr("<reportenum>"))
        << "people choose from the new list";
    // If the user cancels, the date format is restored, even if the text was turned off in the
    // meantime.
    EXPECT_EQ(Status(window.Set("stamptext", "on")), "success");
    EXPECT_EQ(Status(window.Set("stamptextdateformat", "ddmmyyyy")), "success");
    EXPECT_EQ(Status(window.Reply("<stamptextremember></stamptextremember>")), "success");
    EXPECT_EQ(Status(window.Set("stamptextdateformat", "yymmdd")), "success");
    EXPECT_EQ(Status(window.Set("stamptext", "off")), "success");
    EXPECT_EQ(Status(window.Reply("<stamptextrestore></stamptextrestore>")), "success");
    EXPECT_EQ(window.Value("stamptextdateformat"), "ddmmyyyy");
    EXPECT_EQ(Status(window.Reply("<stampgraphicadd><stampgraphicfilename>/no/file"
                                  "</stampgraphicfilename></stampgraphicadd>")),
              "fail");
}

TEST(UiCommands, ServeTheScanner)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window({"sheets 0"});
    EXPECT_EQ(Status(window.Reply("<register><id>logtype</id><id>diaglampfront</id></register>")),
              "success");
    EXPECT_THAT(
        window.Set("logtype", "activity"),
        AllOf(HasSubstr("<reportlog>\n\t\t<logtype>activity"), HasSubstr("<logfilename>/")));
    EXPECT_EQ(Status(window.Reply("<clearlog><logtype>activity</logtype></clearlog>")), "success");
    EXPECT_EQ(Status(window.Reply("<clearlog><type>activity</type></clearlog>")), "fail");
    EXPECT_THAT(window.Reply("<getlogdirectory></getlogdirectory>"), HasSubstr("<directory>/"));
    EXPECT_THAT(window.Reply("<diagnosticbegin></diagnosticbegin>"),
                AllOf(HasSubstr("success"), HasSubstr("<reportaccesses>")));
    EXPECT_EQ(Status(window.Reply("<diagnosticrun><id>diaglampfront</id><value>on</value>"
                                  "</diagnosticrun>")),
              "success");
    EXPECT_EQ(Status(window.Reply("<diagnosticend></diagnosticend>")), "success");
    EXPECT_THAT(window.Reply("<calibratereset></calibratereset>"), HasSubstr("<reportvalues>"));

    // When the user ends the calibration, the driver no longer waits for the calibration sheet.
    EXPECT_EQ(Status(window.Set("adfautostart", "true")), "success");
    const auto start = std::chrono::steady_clock::now();
    window.program->Say("<calibratebegin></calibratebegin>");
    window.program->HearUntil("<messagetype>waitpaper</messagetype>");
    EXPECT_EQ(Status(window.Reply("<calibrateend></calibrateend>")), "success");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(UiCommands, KeepNobodyWaiting)
{
    Window window({"sheets 0"});
    const auto isQuick = [](const auto& a_task) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(a_task().Status(), "success");
        return std::chrono::steady_clock::now() - start < std::chrono::seconds(5);
    };
    const auto get = [&] { return window.Get("contrast"); };
    const auto end = [&] { return window.Do("<uiend/>"); };
    for (const std::string command : {"autocolorlearn", "calibratebegin"}) {
        SCOPED_TRACE(command);
        EXPECT_EQ(Status(window.Set("adfautostart", "true")), "success");
        window.program->Say("<" + command + "></" + command + ">");
        EXPECT_THAT(window.program->HearUntil("<messagetype>waitpaper</messagetype>"), Not(""));
        EXPECT_TRUE(isQuick(get));
        EXPECT_TRUE(isQuick(end)) << "nobody learns for a window that is closed";
        EXPECT_EQ(window.Do("<uibegin><uimode>scan</uimode></uibegin>").Status(), "success");
    }

    // New firmware is always sent completely, even if the front end closes the window.
    RunningDriver::Control("on downloadbegin delay 2000");
    auto begun = std::async(std::launch::async, [&] {
        return Status(window.Reply("<downloadbegin><datafile><filename>/dev/null</filename>"
                                   "<datasize>1</datasize></datafile></downloadbegin>"));
    });
    EXPECT_TRUE(
        WaitUntil([&] { return window.Log().find("downloadbegin waits") != std::string::npos; }));
    EXPECT_TRUE(isQuick(get));
    EXPECT_EQ(window.Log().find(" downloadbegin success"), std::string::npos);
    EXPECT_EQ(begun.get(), "success");
    RunningDriver::Control("on downloadrun 1 hang");
    window.program->Say("<downloadrun></downloadrun>");
    EXPECT_TRUE(
        WaitUntil([&] { return window.Log().find("downloadrun waits") != std::string::npos; }));
    EXPECT_TRUE(isQuick(get));
    auto ended = std::async(std::launch::async, end);
    EXPECT_EQ(ended.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
    RunningDriver::Control("release");
    EXPECT_EQ(ended.get().Status(), "success");
    const std::string log = window.Log();
    EXPECT_THAT(log.substr(log.find(" downloadrun success")), HasSubstr(" downloadend "));
}

TEST(UiCommands, TeachColors)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window({"sheets 6"});
    EXPECT_EQ(Status(window.Set("contrast", "7")), "success");
    EXPECT_EQ(Status(window.Reply("<requestpreview></requestpreview>")), "success");
    EXPECT_THAT(window.Reply("<ecdocustombegin></ecdocustombegin>"), // ends the preview
                HasSubstr("<reportprofilesdirectory>"));
    EXPECT_THAT(window.Reply("<getecdocustom></getecdocustom>"),
                HasSubstr("<ecdo>violet stamp</ecdo>"));
    EXPECT_EQ(Status(window.Reply("<ecdocustomdelete><ecdo>nothing</ecdo></ecdocustomdelete>")),
              "fail");
    EXPECT_EQ(Status(window.ReplyWithBoxes("<ecdocustomlearnvariability>"
                                           "</ecdocustomlearnvariability>")),
              "success");
    EXPECT_EQ(Status(window.Reply("<ecdocustomend></ecdocustomend>")), "success");

    RunningDriver::Control("sheets 6");
    EXPECT_EQ(Status(window.ReplyWithBoxes("<autocolorlearn></autocolorlearn>")), "fail");
    RunningDriver::Control("sheets 6");
    for (int sheet = 1; sheet <= 6; ++sheet) {
        RunningDriver::Control("sheet " + std::to_string(sheet) + " autocoloramount 40");
    }
    const auto amounts = [] {
        std::vector<int> numbers;
        for (const EDBBIN bin :
             {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
            numbers.push_back(DbAt(DB_ID_AUTOCOLORAMOUNT, bin).Number());
        }
        return numbers;
    };
    const std::vector<int> before = amounts();
    EXPECT_EQ(Status(window.ReplyWithBoxes("<autocolorlearn></autocolorlearn>")), "success");
    EXPECT_EQ(amounts(), before) << "which nobody goes by now";
}

// If the window closes during an operation, the driver ends the operation, and the scanner can
// scan.
TEST(UiCommands, EndWithTheWindow)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    const std::string contrast = window.Value("contrast");
    for (const char* const begin :
         {"diagnosticbegin", "ecdocustombegin", "calibratebegin", "updatesuspend"}) {
        SCOPED_TRACE(begin);
        const std::string name = begin;
        EXPECT_EQ(Status(window.Reply("<" + name + "></" + name + ">")), "success");
        EXPECT_EQ(window.Do("<uiend/>").Status(), "success");
        EXPECT_EQ(window.Scan().back().Status(), "endofoutput");
        EXPECT_EQ(window.Get("contrast").Value(), contrast);
        RunningDriver::Control("sheets 3");
        EXPECT_EQ(window.Do("<uibegin><uimode>scan</uimode></uibegin>").Status(), "success");
    }
    EXPECT_THAT(window.Log(), HasSubstr(" diagnosticend "));
    EXPECT_EQ(Status(window.Reply("<register><id>contrast</id></register>")), "success");
    EXPECT_THAT(window.Set("contrast", "3"), HasSubstr("<reportvalues>")) << "nothing is suspended";
    EXPECT_EQ(window.Do("<uiend/>").Status(), "success");
    for (const std::string late : {"requestscan", "requestpreview", "calibratebegin"}) {
        EXPECT_EQ(Status(window.Reply("<" + late + "></" + late + ">")), "fail") << late;
    }
}

// Every command gets a reply, even if it isn't allowed at the moment.
TEST(UiCommands, AreAllAnswered)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    for (const char* const command : {"calibratebegin",
                                      "calibrateend",
                                      "calibratereset",
                                      "calibraterun",
                                      "clearlog",
                                      "create",
                                      "destroy",
                                      "diagnosticbegin",
                                      "diagnosticend",
                                      "diagnosticrun",
                                      "dialogcleared",
                                      "downloadbegin",
                                      "downloadend",
                                      "downloadrun",
                                      "ecdocustombegin",
                                      "ecdocustomdelete",
                                      "ecdocustomend",
                                      "ecdocustomexport",
                                      "ecdocustomimport",
                                      "ecdocustomnew",
                                      "ecdocustomrename",
                                      "ecdocustomreset",
                                      "ecdocustomsave",
                                      "ecdocustomsettingsmultiple",
                                      "ecdocustomsettingssingle",
                                      "export",
                                      "get",
                                      "getallcamerawindowvalues",
                                      "getallversions",
                                      "getecdo",
                                      "getecdocustom",
                                      "getlabels",
                                      "getlogdirectory",
                                      "getregistered",
                                      "getvalues",
                                      "getvaluesregistered",
                                      "imageend",
                                      "import",
                                      "messagecleared",
                                      "passthroughmirel",
                                      "querysimulation",
                                      "querysupport",
                                      "register",
                                      "rename",
                                      "reportversionuser",
                                      "requestpreviewcancel",
                                      "requestscancancel",
                                      "reset",
                                      "set",
                                      "setdebug",
                                      "setsimulation",
                                      "setvalue",
                                      "setvaluelist",
                                      "sortmgrsend",
                                      "stampgraphicadd",
                                      "stampgraphicdelete",
                                      "stamptextremember",
                                      "stamptextrestore",
                                      "uiready",
                                      "uivisible",
                                      "updateresume",
                                      "updatesuspend",
                                      "windowadd",
                                      "windowdelete",
                                      "autocolorlearn",
                                      "ecdocustomlearnvariability",
                                      "requestpreview",
                                      "resetscanner",
                                      "requestscan",
                                      "requestok",
                                      "requestcancel"}) {
        const std::string name = command;
        const std::string reply = window.ReplyWithBoxes("<" + name + "></" + name + ">");
        EXPECT_THAT(reply, HasSubstr("<status>")) << name;
        EXPECT_THAT(reply, Not(HasSubstr("badcmd"))) << name;
    }
    EXPECT_EQ(Status(window.Reply("<getvalues></getvalues><nonsense></nonsense>")), "success");
    EXPECT_THAT(window.program->Hear(), HasSubstr("<status>badcmd</status>"));
}

TEST(UiCommands, TellOfTheScannerAndTheDriver)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    Window window;
    EXPECT_THAT(window.Reply("<querysupport></querysupport>"),
                AllOf(HasSubstr("<printer>preimagefront</printer>"),
                      HasSubstr("<value>png</value>"),
                      HasSubstr("<profilemax>65536</profilemax>")));
    const std::string labels = window.Reply("<getlabels><id>mainform</id><id>range_colorsharpen"
                                            "</id><id>nonsense</id></getlabels>");
    EXPECT_THAT(labels, AllOf(HasSubstr("<text><![CDATA[Morva tav900]]></text>"),
                              HasSubstr("<label>range_colorsharpen_1</label>\n"
                                        "\t\t<text><![CDATA[Normal]]></text>"),
                              HasSubstr("<text><![CDATA[???]]></text>")));
    EXPECT_THAT(window.Reply("<setsimulation><simulation>once</simulation><speed>3</speed>"
                             "</setsimulation>"),
                AllOf(HasSubstr("<simulation>false</simulation>"), HasSubstr("<speed>3</speed>")));
    EXPECT_THAT(window.Reply("<setdebug><logginglevel>x</logginglevel></setdebug>"),
                HasSubstr("<logginglevel>0</logginglevel>"));
    EXPECT_THAT(window.Reply("<getallversions></getallversions>"), HasSubstr("<driver>"));
    EXPECT_THAT(window.Reply("<sortmgrsend><nonsense></nonsense></sortmgrsend>"),
                HasSubstr("fail"));
}
