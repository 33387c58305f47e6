// Tests of the commands that the settings window sends to the driver.

#include <array>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "db/core/db_cdatabase.h"
#include "tests/support/other_model.h"
#include "tests/support/second_process.h"
#include "tests/support/windowed_driver.h"
#include "tests/support/xml_values.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

class DriverWithOpenWindow : public DriverWithSettingsWindow {
public:
    explicit DriverWithOpenWindow(std::vector<std::string> a_simulatorLines = {"flatbed",
                                                                               "sheets 3"})
        : DriverWithSettingsWindow(a_simulatorLines)
    {
        OpenSettingsWindow();
    }

    void OpenAgain()
    {
        EXPECT_EQ(SendCommands("<uiend/><uibegin><uimode>setup</uimode></uibegin>").Status(),
                  "success");
    }
    std::string Set(const std::string& a_settingId, const std::string& a_value,
                    const std::string& a_selection = {})
    {
        return SendAndReceive("<setvalue><id>" + a_settingId + "</id><value>" + a_value +
                              "</value>" + a_selection + "</setvalue>");
    }
    // Like SendAndReceive, but also closes all messages that are shown until the reply arrives.
    std::string SendAndReceiveClosingMessages(const std::string& a_command)
    {
        const std::string replyAttribute = SendAndGetReplyAttribute(a_command);
        std::string heard;
        do {
            heard = program->ReceiveTask();
            if (heard.find("<buttons>ok") != heard.npos) {
                program->SendTask("<dialogcleared><dialogtype>" +
                                  GetXmlValues(heard, "dialogtype").at(0) +
                                  "</dialogtype><button>ok</button></dialogcleared>");
            }
        } while (!heard.empty() && heard.find(replyAttribute) == heard.npos);
        return heard;
    }
    std::string GetValue(const std::string& a_id)
    {
        return GetXmlValues(SendAndReceive("<getvalues><id>" + a_id + "</id></getvalues>"), "value")
            .at(0);
    }
};

std::string GetStatus(const std::string& a_reply) { return GetXmlValues(a_reply, "status").at(0); }

} // namespace

TEST(UiCommands, CopyFrontSettingsToTheRearIfTheSidesMustNotDiffer)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    const auto contrast = [](EDBBIN a_bin) {
        return DbGetSetting(DB_ID_CONTRAST, a_bin, 0).GetNumber();
    };
    window.Set("sidesdifferent", "true");
    window.Set("contrast", "7");
    ASSERT_NE(contrast(DB_BIN_BITONAL_REAR), contrast(DB_BIN_BITONAL_FRONT));
    window.Set("sidesdifferent", "false");
    EXPECT_EQ(contrast(DB_BIN_BITONAL_REAR), contrast(DB_BIN_BITONAL_FRONT));

    // If such a copy has set a value back, Cancel must not leave an unsaved change in the profile.
    window.Set("contrast", "0");
    window.Set("sidesdifferent", "true");
    window.Set("windowtag", "rearbitonal_00");
    window.Set("contrast", "7");
    window.Set("sidesdifferent", "false");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<requestcancel></requestcancel>")), "success");
    EXPECT_THAT(window.SendCommands("<get><id>profilelist</id></get>").text,
                Not(HasSubstr("modified</profilestate>")));
}

TEST(UiCommands, SetValuesAndReportDependentSettings)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    EXPECT_EQ(GetStatus(window.SendAndReceive(
                  "<register><id>contrast</id><id>papersource</id><id>nothing</id>"
                  "<id>imagecroppingmode</id><id>imageoffsetx</id>"
                  "<id>multifeedresponse</id></register>")),
              "success");
    EXPECT_THAT(window.SendAndReceive("<getregistered></getregistered>"),
                AllOf(HasSubstr("<reportundefines>\n\t\t<id>nothing</id>"),
                      HasSubstr("<reportprofilelist>"), HasSubstr("<reportdebug>")));

    EXPECT_THAT(window.Set("contrast", "7"),
                AllOf(HasSubstr("success"), HasSubstr("<id>contrast</id>\n\t\t<value>7</value>"),
                      HasSubstr("<profilestate>modified</profilestate>")));
    EXPECT_EQ(window.Get("contrast").GetSettingValue(), "7") << "what the front end sees";
    EXPECT_EQ(GetStatus(window.Set("indexingformat", "singlepage")), "success");
    EXPECT_EQ(GetStatus(window.Set("indexingdocument", "60")), "success");
    EXPECT_EQ(window.Get("indexingdocument").GetSettingValue(), "60") << "the scanner has it, too";
    EXPECT_THAT(window.Set("documenttype", "photo"), HasSubstr("<value>photo</value>"))
        << "though it isn't shown";
    for (const char* const bad : {"12x", "99999", "99999999999999999999", "0x5"}) {
        EXPECT_THAT(window.Set("contrast", bad),
                    AllOf(HasSubstr("badvalue"), HasSubstr("<value>7</value>")))
            << bad;
    }
    EXPECT_THAT(window.Set("contrast", "7"), HasSubstr("<value>7</value>")) << "as it was";
    EXPECT_THAT(window.Set("contrast", ""), HasSubstr("<value>0</value>"));
    EXPECT_EQ(GetStatus(window.Set("papersource", "moon")), "badvalue");
    EXPECT_THAT(window.Set("nothing", "1"),
                AllOf(HasSubstr("success"), HasSubstr("<id>nothing</id>")));
    EXPECT_THAT(window.Set("papersource", "flatbed"),
                AllOf(HasSubstr("<value>flatbed</value>"), HasSubstr("<reportaccesses>")));
    EXPECT_EQ(GetStatus(window.Set("papersource", "adf")), "success");

    // Changing the frame turns off automatic cropping. If the new value is refused, automatic
    // cropping must remain on.
    EXPECT_EQ(GetStatus(window.Set("imagecroppingmode", "automatic")), "success");
    EXPECT_EQ(GetStatus(window.Set("imageoffsetx", "999999")), "badvalue");
    EXPECT_EQ(window.GetValue("imagecroppingmode"), "automatic");

    EXPECT_THAT(window.SendAndReceive("<getallcamerawindowvalues><id>contrast</id>"
                                      "</getallcamerawindowvalues>"),
                HasSubstr("<cameratype>rear</cameratype>"));
    EXPECT_EQ(GetStatus(window.SendAndReceive("<getallcamerawindowvalues><id>nothing</id>"
                                              "</getallcamerawindowvalues>")),
              "fail");
}

TEST(UiCommands, SetAllValuesOfATaskOrNone)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    const std::string contrast = window.GetValue("contrast");
    const std::string source = window.GetValue("papersource");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<register><id>contrast</id></register>")),
              "success");

    EXPECT_EQ(GetStatus(window.SendAndReceive("<updatesuspend></updatesuspend>")), "success");
    for (int i = 0; i < 10; ++i) {
        const std::string reply = window.Set("contrast", std::to_string(i + 10));
        EXPECT_EQ(GetStatus(reply), "success");
        EXPECT_THAT(reply, Not(HasSubstr("<reportvalues>")));
    }
    EXPECT_THAT(window.SendAndReceive("<updateresume></updateresume>"),
                HasSubstr("<value>19</value>"));
    EXPECT_THAT(window.Set("contrast", contrast), HasSubstr("<reportvalues>"));

    const auto list = [](const char* a_id, const char* a_value) {
        return "<id>" + std::string(a_id) + "</id><windowtag>frontcolor_00</windowtag><value>" +
               a_value + "</value>";
    };
    for (const std::string& bad :
         {list("papersource", "moon"), std::string("<id>papersource</id><value>adf</value>"),
          list("nothing", "1"), list("contrast", "7x")}) {
        EXPECT_EQ(
            GetStatus(window.SendAndReceive("<setvaluelist>" + list("papersource", "elevator100") +
                                            list("magnificationfrontx", "10040") +
                                            list("contrast", "33") + bad + "</setvaluelist>")),
            "fail");
        EXPECT_EQ(window.GetValue("magnificationfrontx"), "10000") << bad;
        EXPECT_EQ(window.GetValue("papersource"), source) << bad;
        EXPECT_EQ(window.GetValue("contrast"), contrast) << bad;
    }
    EXPECT_EQ(
        GetStatus(window.SendAndReceive("<setvaluelist>" + list("papersource", "elevator100") +
                                        list("autocolorcontent", "none") + "</setvaluelist>")),
        "success");
    EXPECT_EQ(window.GetValue("papersource"), "elevator100");
    EXPECT_EQ(GetStatus(window.Set("magnificationfrontx", "10040")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<requestcancel></requestcancel>")), "success");
    EXPECT_EQ(window.GetValue("papersource"), source) << "people want nothing of it";
    EXPECT_EQ(window.GetValue("magnificationfrontx"), "10040") << "the scanner has stored it";
    EXPECT_THAT(window.Log(),
                AllOf(Not(HasSubstr("<metertransport>")), Not(HasSubstr("<magnificationfronty>")),
                      Not(HasSubstr("<serialnumber>")), Not(HasSubstr(" <indexingdocument>"))))
        << "the scanner keeps its meters, its calibration and its counters";
}

TEST(UiCommands, AddAndDeleteWindows)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    EXPECT_EQ(GetStatus(window.SendAndReceive("<register><id>windowtag</id></register>")),
              "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<windowdelete></windowdelete>")), "fail")
        << "there is but one";
    const std::string paperSize = window.GetValue("imagepreset");
    EXPECT_EQ(GetXmlValues(window.SendAndReceive("<windowadd></windowadd>"), "windowid").size(),
              2u);
    EXPECT_EQ(window.GetValue("imagepreset"), paperSize) << "the new window shows the whole sheet";
    EXPECT_EQ(
        GetXmlValues(window.SendAndReceive("<windowdelete></windowdelete>"), "windowid").size(),
        1u);
    int added = 0;
    while (GetStatus(window.SendAndReceive("<windowadd></windowadd>")) == "success") {
        ++added;
    }
    EXPECT_EQ(added, 10);
}

TEST(UiCommands, CreateRenameAndSelectProfiles)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    const auto profile = [&](const char* a_command, const std::string& a_rest) {
        return window.SendAndReceive("<" + std::string(a_command) + "><id>profile</id>" + a_rest +
                                     "</" + a_command + ">");
    };
    const std::string before = window.GetValue("contrast");
    EXPECT_EQ(GetStatus(window.Set("contrast", "7")), "success");
    EXPECT_THAT(profile("create", "<text>Bills</text>"),
                AllOf(HasSubstr("<reportprofilelist>"), HasSubstr("<![CDATA[Bills]]>")));
    EXPECT_EQ(GetStatus(profile("create", "<text>Default</text>")), "badvalue") << "it is there";
    EXPECT_THAT(profile("rename", "<text>Bills</text><filename>Invoices</filename>"),
                AllOf(HasSubstr("<![CDATA[Invoices]]>"), Not(HasSubstr("Bills"))));
    EXPECT_EQ(GetStatus(window.Set("profile", "Default")), "success");
    EXPECT_EQ(window.GetValue("contrast"), before);
    EXPECT_EQ(GetStatus(window.Set("profile", "nonsense")), "fail");
    EXPECT_EQ(GetStatus(window.Set("profile", "Invoices")), "success");
    EXPECT_EQ(window.GetValue("contrast"), "7");

    const std::string package =
        "<id>profilelist</id><filename>" + window.Tree().Path("all") + "</filename>";
    EXPECT_EQ(GetStatus(window.SendAndReceive("<export>" + package + "</export>")), "success");
    EXPECT_THAT(profile("destroy", "<text>Invoices</text>"), Not(HasSubstr("Invoices")));
    EXPECT_THAT(window.SendAndReceive("<import>" + package + "</import>"), HasSubstr("Invoices"));
    const std::string missing =
        window.SendAndReceive("<import><id>profilelist</id><filename>/no/file"
                              "</filename></import>");
    EXPECT_EQ(GetStatus(missing), "fail");
    EXPECT_THAT(window.program->ReceiveTask(), HasSubstr("Invoices")) << "all of them, once more";
    EXPECT_EQ(GetStatus(window.SendAndReceive("<reset><id>profilelist</id></reset>")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<reset><id>snaptosize</id></reset>")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<reset><id>nonsense</id></reset>")), "fail");

    EXPECT_EQ(GetStatus(window.Set("profile", "Invoices")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<requestcancel></requestcancel>")), "success");
    EXPECT_EQ(window.SendCommands("<get><id>profile</id></get>")["value"], "Default");
}

// After Cancel, the profile has the same state as before: with or without unsaved changes.
TEST(UiCommands, CancelKeepsTheStateOfTheProfile)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    const auto getProfiles = [&] {
        return window.SendCommands("<get><id>profilelist</id></get>").text;
    };
    EXPECT_EQ(GetStatus(window.Set("imagepreset", "a4")), "success");
    EXPECT_EQ(GetStatus(window.Set("snaptosizeenabled", "true")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<create><id>profile</id><text>Bills</text>"
                                              "</create>")),
              "success");
    EXPECT_THAT(getProfiles(), Not(HasSubstr("modified</profilestate>")));
    for (const auto& [id, value, order] :
         {std::array{"profile", "Default", ""},
          {"windowtag", "frontcolor_00",
           "<enum><value>frontcolor_00</value><value>frontbitonal_00</value></enum>"}}) {
        window.OpenAgain();
        EXPECT_EQ(GetStatus(window.Set(id, value, order)), "success");
        EXPECT_EQ(GetStatus(window.SendAndReceive("<requestcancel></requestcancel>")), "success");
        EXPECT_THAT(getProfiles(), Not(HasSubstr("modified</profilestate>"))) << id;
    }

    const std::string size = window.GetValue("snaptosize");
    EXPECT_EQ(GetStatus(window.Set("snaptosize", size,
                                   "<enum><value>" + size + "</value><value>a5</value></enum>")),
              "success");
    window.OpenAgain();
    EXPECT_EQ(GetStatus(window.SendAndReceive("<requestcancel></requestcancel>")), "success");
    EXPECT_THAT(getProfiles(), HasSubstr("modified</profilestate>"));
}

// If a color is learned or a graphic is deleted, the numbers of the others change. Learning a color
// also resets all settings.
TEST(UiCommands, CancelRestoresSettingsAfterChangesOfColorsAndGraphics)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window({"sheets 3"});
    const auto send = [&](const std::string& a_command, const std::string& a_content = {}) {
        EXPECT_EQ(GetStatus(window.SendAndReceive("<" + a_command + ">" + a_content + "</" +
                                                  a_command + ">")),
                  "success")
            << a_command;
    };
    const auto getSelectedColor = [] {
        const DbSetting color = DbGetSetting(DB_ID_ECDOCUSTOM, DB_BIN_BITONAL_FRONT, 0);
        return std::string(color.FindValueNames(color.GetNumber())->label);
    };
    EXPECT_EQ(GetStatus(window.Set("contrast", "7")), "success");
    EXPECT_EQ(DbGetSetting(DB_ID_ECDOCUSTOM, DB_BIN_BITONAL_FRONT, 0).Set(3), DB_STS_SUCCESS);
    EXPECT_EQ(GetStatus(window.Set("stampgraphic", "on")), "success");
    for (const char* const name : {"seal.png", "logo.png"}) {
        const std::string file = window.Tree().Path(name);
        std::ofstream(file) << "\x89PNG\r\n\x1a\n" << std::string(24, '\0');
        send("stampgraphicadd", "<stampgraphicfilename>" + file + "</stampgraphicfilename>");
    }
    const DbSetting graphic = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
    EXPECT_EQ(graphic.Set(3), DB_STS_SUCCESS); // the second one in the list
    const std::string colorBefore = getSelectedColor();
    const std::string graphicBefore = window.GetValue("stampgraphicfilename");
    window.OpenAgain();

    send("ecdocustombegin");
    send("ecdocustomnew", "<ecdo>Amber</ecdo>");
    send("ecdocustomend");
    EXPECT_EQ(GetStatus(window.Set("stampgraphic", "on")), "success");
    OsGuard guard(g_dbLock);
    const std::string first = graphic.FindValueNames(2)->lexicon;
    guard.Unlock();
    send("stampgraphicdelete", "<stampgraphicfilename>" + first + "</stampgraphicfilename>");
    send("requestcancel");
    EXPECT_EQ(window.GetValue("contrast"), "7");
    EXPECT_EQ(getSelectedColor(), colorBefore);
    EXPECT_EQ(window.GetValue("stampgraphicfilename"), graphicBefore);

    // The new number of a graphic isn't a change of the profile.
    send("create", "<id>profile</id><text>Bills</text>");
    window.OpenAgain();
    send("stampgraphicadd",
         "<stampgraphicfilename>" + window.Tree().Path("logo.png") + "</stampgraphicfilename>");
    send("requestcancel");
    EXPECT_THAT(window.SendCommands("<get><id>profilelist</id></get>").text,
                Not(HasSubstr("modified</profilestate>")));

    // If the graphic of a profile is missing, none is selected, and Cancel must not select another.
    send("stampgraphicdelete",
         "<stampgraphicfilename>" + graphicBefore + "</stampgraphicfilename>");
    EXPECT_EQ(GetStatus(window.Set("profile", "Bills")), "success");
    EXPECT_EQ(window.GetValue("stampgraphicfilename"), "");
    window.OpenAgain();
    send("requestcancel");
    EXPECT_EQ(window.GetValue("stampgraphicfilename"), "");

    // The same applies if the user deletes the selected graphic.
    send("stampgraphicadd",
         "<stampgraphicfilename>" + window.Tree().Path("logo.png") + "</stampgraphicfilename>");
    const std::string selected = window.GetValue("stampgraphicfilename");
    EXPECT_NE(selected, "");
    window.OpenAgain();
    send("stampgraphicdelete", "<stampgraphicfilename>" + selected + "</stampgraphicfilename>");
    EXPECT_NE(window.GetValue("stampgraphicfilename"), "") << "there are others";
    send("requestcancel");
    EXPECT_EQ(window.GetValue("stampgraphicfilename"), "");
}

TEST(UiCommands, RestoreStamps)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    EXPECT_EQ(GetStatus(window.SendAndReceive("<register><id>stamptextmessage1</id></register>")),
              "success");
    EXPECT_EQ(GetStatus(window.Set("stamptextmessage1", "first")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<stamptextremember></stamptextremember>")),
              "success");
    EXPECT_EQ(GetStatus(window.Set("stamptextmessage1", "second")), "success");
    EXPECT_THAT(window.SendAndReceive("<stamptextrestore></stamptextrestore>"),
                HasSubstr("<value><![CDATA[first]]></value>"));
    const std::string seal = window.Tree().Path("seal.png");
    std::ofstream(seal) << "\x89PNG\r\n\x1a\n" << std::string(24, '\0');
    EXPECT_EQ(
        GetStatus(window.SendAndReceive("<register><id>stampgraphicfilename</id></register>")),
        "success");
    EXPECT_THAT(window.SendAndReceive("<stampgraphicadd><stampgraphicfilename>" + seal +
                                      "</stampgraphicfilename></stampgraphicadd>"),
                HasSubstr("<reportenum>"))
        << "people choose from the new list";
    // If the user cancels, the date format is restored, even if the new message leaves too little
    // space for it, or if the text was turned off in the meantime.
    EXPECT_EQ(GetStatus(window.Set("stamptext", "on")), "success");
    EXPECT_EQ(GetStatus(window.Set("stamptextdateformat", "ddmmyyyy")), "success");
    EXPECT_EQ(GetStatus(window.Set("stamptexttemplate", "1Y")), "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<stamptextremember></stamptextremember>")),
              "success");
    for (const char* const state : {"on", "off"}) {
        EXPECT_EQ(GetStatus(window.Set("stamptextdateformat", "ddd")), "success");
        EXPECT_EQ(GetStatus(window.Set("stamptextmessage1", std::string(60, 'x'))), "success");
        EXPECT_EQ(GetStatus(window.Set("stamptext", state)), "success");
        EXPECT_EQ(GetStatus(window.SendAndReceive("<stamptextrestore></stamptextrestore>")),
                  "success");
        EXPECT_EQ(window.GetValue("stamptextdateformat"), "ddmmyyyy") << state;
    }
    EXPECT_EQ(GetStatus(window.SendAndReceive("<stampgraphicadd><stampgraphicfilename>/no/file"
                                              "</stampgraphicfilename></stampgraphicadd>")),
              "fail");
}

TEST(UiCommands, HandleLogsAndDiagnostics)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window({"sheets 0"});
    EXPECT_EQ(GetStatus(window.SendAndReceive(
                  "<register><id>logtype</id><id>diaglampfront</id></register>")),
              "success");
    EXPECT_THAT(
        window.Set("logtype", "activity"),
        AllOf(HasSubstr("<reportlog>\n\t\t<logtype>activity"), HasSubstr("<logfilename>/")));
    EXPECT_EQ(GetStatus(window.SendAndReceive("<clearlog><logtype>activity</logtype></clearlog>")),
              "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<clearlog><type>activity</type></clearlog>")),
              "fail");
    EXPECT_THAT(window.SendAndReceive("<getlogdirectory></getlogdirectory>"),
                HasSubstr("<directory>/"));
    EXPECT_THAT(window.SendAndReceive("<diagnosticbegin></diagnosticbegin>"),
                AllOf(HasSubstr("success"), HasSubstr("<reportaccesses>")));
    EXPECT_EQ(
        GetStatus(window.SendAndReceive("<diagnosticrun><id>diaglampfront</id><value>on</value>"
                                        "</diagnosticrun>")),
        "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<diagnosticend></diagnosticend>")), "success");
    EXPECT_THAT(window.SendAndReceive("<calibratereset></calibratereset>"),
                HasSubstr("<reportvalues>"));
    RunningDriver::ControlSimulator("sheets 1");
    RunningDriver::ControlSimulator("on calibratebegin 1 answer busy");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<calibratebegin></calibratebegin>")), "fail");
    RunningDriver::ControlSimulator("sheets 0");

    // When the user ends the calibration, the driver no longer waits for the calibration sheet.
    EXPECT_EQ(GetStatus(window.Set("adfautostart", "true")), "success");
    const auto start = std::chrono::steady_clock::now();
    window.program->SendTask("<calibratebegin></calibratebegin>");
    window.program->ReceiveTaskContaining("<messagetype>waitpaper</messagetype>");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<calibrateend></calibrateend>")), "success");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(UiCommands, DoNotBlockTheFrontEnd)
{
    DriverWithOpenWindow window({"sheets 0"});
    const auto isQuick = [](const auto& a_task) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(a_task().Status(), "success");
        return std::chrono::steady_clock::now() - start < std::chrono::seconds(5);
    };
    const auto get = [&] { return window.Get("contrast"); };
    const auto end = [&] { return window.SendCommands("<uiend/>"); };
    for (const std::string command : {"autocolorlearn", "calibratebegin"}) {
        SCOPED_TRACE(command);
        EXPECT_EQ(GetStatus(window.Set("adfautostart", "true")), "success");
        window.program->SendTask("<" + command + "></" + command + ">");
        EXPECT_THAT(window.program->ReceiveTaskContaining("<messagetype>waitpaper</messagetype>"),
                    Not(""));
        EXPECT_TRUE(isQuick(get));
        EXPECT_TRUE(isQuick(end)) << "nobody learns for a window that is closed";
        EXPECT_EQ(window.SendCommands("<uibegin><uimode>scan</uimode></uibegin>").Status(),
                  "success");
    }

    // New firmware is always sent completely, even if the front end closes the window.
    RunningDriver::ControlSimulator("on downloadbegin delay 2000");
    auto begun = std::async(std::launch::async, [&] {
        return GetStatus(
            window.SendAndReceive("<downloadbegin><datafile><filename>/dev/null</filename>"
                                  "<datasize>1</datasize></datafile></downloadbegin>"));
    });
    EXPECT_TRUE(
        WaitUntil([&] { return window.Log().find("downloadbegin waits") != std::string::npos; }));
    EXPECT_TRUE(isQuick(get));
    EXPECT_EQ(window.Log().find(" downloadbegin success"), std::string::npos);
    EXPECT_EQ(begun.get(), "success");
    RunningDriver::ControlSimulator("on downloadrun 1 hang");
    window.program->SendTask("<downloadrun></downloadrun>");
    EXPECT_TRUE(
        WaitUntil([&] { return window.Log().find("downloadrun waits") != std::string::npos; }));
    EXPECT_TRUE(isQuick(get));
    auto ended = std::async(std::launch::async, end);
    EXPECT_EQ(ended.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
    RunningDriver::ControlSimulator("release");
    EXPECT_EQ(ended.get().Status(), "success");
    const std::string log = window.Log();
    EXPECT_THAT(log.substr(log.find(" downloadrun success")), HasSubstr(" downloadend "));
}

SECOND_PROCESS(HostThatUpdatesFirmware)
{
    auto* const window = new DriverWithOpenWindow({"on downloadrun delay 12000"});
    std::puts(window->Tree().RootPath().c_str());
    window->SendAndReceive("<downloadbegin><datafile><filename>/dev/null</filename>"
                           "<datasize>1</datasize></datafile></downloadbegin>");
    window->program->SendTask("<downloadrun></downloadrun>");
    WaitUntil([&] { return window->Log().find("downloadrun waits") != std::string::npos; });
    std::signal(SIGINT, [](int) { std::exit(0); });
    std::puts("updates");
    std::fflush(stdout);
    for (;;) {
        pause();
    }
}

// After 10 seconds, Ctrl-C ends a process that is exiting, but not during an update.
TEST(UiCommands, FirmwareUpdatesAreNotInterruptedByCtrlC)
{
    SecondProcess host("HostThatUpdatesFirmware");
    const std::string tree = host.ReadLine();
    EXPECT_EQ("updates", host.ReadLine());
    kill(host.Pid(), SIGINT);
    sleep(11);
    kill(host.Pid(), SIGINT);
    EXPECT_EQ(0, host.WaitForExit());
    EXPECT_THAT(TemporaryRoot::Read(tree + "/simulator.log"), HasSubstr("downloadrun success"));
    std::filesystem::remove_all(tree);
}

TEST(UiCommands, LearnDropoutColors)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window({"sheets 9"});
    EXPECT_EQ(GetStatus(window.Set("contrast", "7")), "success");
    // The image of a preview must exist until the window has loaded it, even if the window has
    // already sent the next command.
    window.program->SendTask("<requestpreview></requestpreview>");
    window.program->SendTask("<getecdo></getecdo>");
    const std::string image =
        DriverReply{window.program->ReceiveTaskContaining("<imagefilename>")}["imagefilename"];
    const auto isDeleted = [&] { return !std::filesystem::exists(image); };
    EXPECT_FALSE(WaitUntil(isDeleted, std::chrono::seconds(1)));
    window.program->SendTask("<imageend></imageend>");
    EXPECT_THAT(window.program->ReceiveTaskContaining("<reportecdo>"), Not(""));
    EXPECT_EQ(GetStatus(window.SendAndReceive("<requestpreview></requestpreview>")), "success");
    EXPECT_THAT(window.SendAndReceive("<ecdocustombegin></ecdocustombegin>"), // ends the preview
                HasSubstr("<reportprofilesdirectory>"));
    EXPECT_THAT(window.SendAndReceive("<getecdocustom></getecdocustom>"),
                HasSubstr("<ecdo>violet stamp</ecdo>"));
    EXPECT_EQ(GetStatus(window.SendAndReceive(
                  "<ecdocustomdelete><ecdo>nothing</ecdo></ecdocustomdelete>")),
              "fail");
    EXPECT_EQ(GetStatus(window.SendAndReceiveClosingMessages("<ecdocustomlearnvariability>"
                                                             "</ecdocustomlearnvariability>")),
              "success");
    EXPECT_EQ(GetStatus(window.SendAndReceive("<ecdocustomend></ecdocustomend>")), "success");

    RunningDriver::ControlSimulator("on setconfig 1 answer fail");
    window.program->SendTask("<autocolorlearn></autocolorlearn>");
    EXPECT_THAT(window.program->ReceiveTaskContaining("<buttons>ok"), HasSubstr("The scan failed"));
    window.program->SendTask("<dialogcleared><dialogtype>message</dialogtype><button>ok</button>"
                             "</dialogcleared>");

    RunningDriver::ControlSimulator("sheets 6");
    EXPECT_EQ(GetStatus(window.SendAndReceiveClosingMessages("<autocolorlearn></autocolorlearn>")),
              "fail");
    RunningDriver::ControlSimulator("sheets 6");
    for (int sheet = 1; sheet <= 6; ++sheet) {
        RunningDriver::ControlSimulator("sheet " + std::to_string(sheet) + " autocoloramount 40");
    }
    const auto amounts = [] {
        std::vector<int> numbers;
        for (const EDBBIN bin :
             {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
            numbers.push_back(DbGetSetting(DB_ID_AUTOCOLORAMOUNT, bin).GetNumber());
        }
        return numbers;
    };
    const std::vector<int> before = amounts();
    EXPECT_EQ(GetStatus(window.SendAndReceiveClosingMessages("<autocolorlearn></autocolorlearn>")),
              "success");
    EXPECT_EQ(amounts(), before) << "which nobody goes by now";
}

// If the window closes during an operation, such as a calibration, the driver must end this
// operation. Otherwise, the front end couldn't scan.
TEST(UiCommands, ClosingTheWindowEndsTheirOperations)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    const std::string contrast = window.GetValue("contrast");
    for (const char* const begin :
         {"diagnosticbegin", "ecdocustombegin", "calibratebegin", "updatesuspend"}) {
        SCOPED_TRACE(begin);
        const std::string name = begin;
        EXPECT_EQ(GetStatus(window.SendAndReceive("<" + name + "></" + name + ">")), "success");
        EXPECT_EQ(window.SendCommands("<uiend/>").Status(), "success");
        EXPECT_EQ(window.RunScan().back().Status(), "endofoutput");
        EXPECT_EQ(window.Get("contrast").GetSettingValue(), contrast);
        RunningDriver::ControlSimulator("sheets 3");
        EXPECT_EQ(window.SendCommands("<uibegin><uimode>scan</uimode></uibegin>").Status(),
                  "success");
    }
    EXPECT_THAT(window.Log(), HasSubstr(" diagnosticend "));

    // If the user was changing a sorting rule, this change ends, too.
    const std::string rule = "<sortpatchconfig><sortpatchrule/></sortpatchconfig>";
    window.SendAndReceive("<sortmgrsend><sortmgrset>" + rule + "</sortmgrset></sortmgrsend>");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(GetStatus(window.SendAndReceive("<sortmgrsend><sortmgrchangebegin>" + rule +
                                                  "</sortmgrchangebegin></sortmgrsend>")),
                  "success");
        EXPECT_EQ(window.SendCommands("<uiend/><uibegin><uimode>scan</uimode></uibegin>").Status(),
                  "success");
    }

    EXPECT_EQ(GetStatus(window.SendAndReceive("<register><id>contrast</id></register>")),
              "success");
    EXPECT_THAT(window.Set("contrast", "3"), HasSubstr("<reportvalues>")) << "nothing is suspended";
    EXPECT_EQ(window.SendCommands("<uiend/>").Status(), "success");
    for (const std::string late : {"requestscan", "requestpreview", "calibratebegin"}) {
        EXPECT_EQ(GetStatus(window.SendAndReceive("<" + late + "></" + late + ">")), "fail")
            << late;
    }
}

// Every command gets a reply, even if it isn't allowed at the moment.
TEST(UiCommands, AlwaysGetAReply)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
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
        const std::string reply =
            window.SendAndReceiveClosingMessages("<" + name + "></" + name + ">");
        EXPECT_THAT(reply, HasSubstr("<status>")) << name;
        EXPECT_THAT(reply, Not(HasSubstr("badcmd"))) << name;
    }
    EXPECT_EQ(GetStatus(window.SendAndReceive("<getvalues></getvalues><nonsense></nonsense>")),
              "success");
    EXPECT_THAT(window.program->ReceiveTask(), HasSubstr("<status>badcmd</status>"));
}

TEST(UiCommands, ReportPropertiesOfTheScannerAndTheDriver)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    DriverWithOpenWindow window;
    EXPECT_THAT(window.SendAndReceive("<querysupport></querysupport>"),
                AllOf(HasSubstr("<printer>preimagefront</printer>"),
                      HasSubstr("<value>png</value>"),
                      HasSubstr("<profilemax>65536</profilemax>")));
    const std::string labels =
        window.SendAndReceive("<getlabels><id>mainform</id><id>range_colorsharpen"
                              "</id><id>nonsense</id></getlabels>");
    EXPECT_THAT(labels, AllOf(HasSubstr("<text><![CDATA[Morva tav900]]></text>"),
                              HasSubstr("<label>range_colorsharpen_1</label>\n"
                                        "\t\t<text><![CDATA[Normal]]></text>"),
                              HasSubstr("<text><![CDATA[???]]></text>")));
    EXPECT_THAT(window.SendAndReceive("<setsimulation><simulation>once</simulation><speed>3</speed>"
                                      "</setsimulation>"),
                AllOf(HasSubstr("<simulation>false</simulation>"), HasSubstr("<speed>3</speed>")));
    EXPECT_THAT(window.SendAndReceive("<setdebug><logginglevel>x</logginglevel></setdebug>"),
                HasSubstr("<logginglevel>0</logginglevel>"));
    EXPECT_THAT(window.SendAndReceive("<getallversions></getallversions>"), HasSubstr("<driver>"));
    EXPECT_THAT(window.SendAndReceive("<sortmgrsend><nonsense></nonsense></sortmgrsend>"),
                HasSubstr("fail"));
}
