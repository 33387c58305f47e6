// What the driver takes in each of its states, and that neither nonsense nor faults keep it in one.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <sstream>

#include "drv/driverentry.h"
#include "tests/support/damage.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;

static std::set<std::string> Words(const std::string& a_text)
{
    std::istringstream text(a_text);
    return {std::istream_iterator<std::string>(text), {}};
}

struct State {
    const char* name;
    const char* begin;    // leads there from a session that has begun
    const char* commands; // that are allowed, beside those that always are
};

static const State s_states[] = {
    {"Opened", "<sessionend/>", "sessionbegin sessionbounce"},
    {"Initialized", "",
     "appinput autocolorlearn calibratebegin calibratereset create destroy diagnosticbegin "
     "diagnosticend downloadbegin ecdocustombegin ecdocustomend export get imageend import "
     "notifydevicestatus reset resourcebegin resourceend scanbegin scanend sessionbounce set "
     "setmany setocpbuttons setupbegin setupend sortappconfig sortmgrsend stampgraphicadd "
     "stampgraphicdelete twaindirect uibegin uiend"},
    {"Scan", "<scanbegin/>",
     "appinput get getoutput imageend scanbegin scanend scanrequeststop sessionbounce uiend"},
    {"Calibrate", "<calibratebegin/>",
     "calibrateend calibraterun calibratestatus get sessionbounce"},
    {"Diagnostic", "<diagnosticbegin/>", "diagnosticend diagnosticrun get sessionbounce"},
    {"Download",
     "<downloadbegin><datafile><filename>/dev/null</filename><datasize>1</datasize></datafile>"
     "</downloadbegin>",
     "downloadend downloadrun get sessionbounce"},
    {"Ecdocustom", "<ecdocustombegin/>",
     "ecdocustomdelete ecdocustomend ecdocustomexport ecdocustomimport ecdocustomnew "
     "ecdocustomrename ecdocustomreset ecdocustomsave ecdocustomsettingsmultiple "
     "ecdocustomsettingssingle get getecdocustom sessionbounce"},
};
static const char* const s_always =
    "ecdocustomlearnvariability getconsumablemeters interfaceclose rename resetconsumablemeter "
    "resourcelock resourceunlock sessionend setconsumablemeter";

class CommandsIn : public testing::TestWithParam<State> {};
INSTANTIATE_TEST_SUITE_P(EachState, CommandsIn, testing::ValuesIn(s_states),
                         [](const auto& a_info) { return std::string(a_info.param.name); });

TEST_P(CommandsIn, AreTakenOrRefused)
{
    std::set<std::string> allowed = Words(s_always);
    allowed.merge(Words(GetParam().commands));
    std::set<std::string> others;
    for (const State& state : s_states) {
        others.merge(Words(state.commands));
    }
    RunningDriver driver;
    ASSERT_TRUE(RunningDriver::KeepServices());
    const auto enter = [&] {
        driver.Do("<sessionend/>");
        if (driver.Do("<sessionbegin/>").Status() != "success") {
            driver.Do("<interfaceclose/>");
            ASSERT_EQ(driver.Open().Status(), "success");
        }
        if (*GetParam().begin != '\0') {
            ASSERT_EQ(driver.Do(GetParam().begin).Status(), "success");
        }
    };
    const auto send = [&](const std::string& a_command) {
        return driver.Do("<" + a_command + "></" + a_command + ">").Status();
    };
    enter();
    for (const std::string& command : others) {
        if (!allowed.contains(command)) {
            EXPECT_EQ(send(command), "invalidstate") << command;
        }
    }
    for (const std::string& command : allowed) { // the first shows that no refused one led away
        const std::string status = send(command);
        EXPECT_NE(status, "") << command;
        // Without a begin it is the scanner itself that has nothing to end.
        EXPECT_TRUE(status != "invalidstate" || command == "ecdocustomend") << command;
        enter();
    }
    EXPECT_EQ(driver.Do("<interfaceopen/>").Status(), "invalidstate") << "and the driver ends";
}

// ---- Nonsense

TEST(DamagedTasks, EndInAStatus)
{
    const std::string tasks[] = {
        "<sessionend/>",
        "<sessionbegin><language>en_usa</language></sessionbegin>",
        "<scanbegin/>",
        "<getoutput/>",
        "<imageend><imagefilename><![CDATA[x]]></imagefilename></imageend>",
        "<scanend/>",
        "<get><id>eventlist</id></get>",
        "<get><id>windowlist</id></get>",
        "<set><id>contrast</id><cameratype>rear</cameratype><windowtype>all</windowtype>"
        "<valuecurrent>5</valuecurrent></set>",
        "<set><id>contrast</id><valuecurrent>5</valuecurrent><range><rangemin>0</rangemin>"
        "<rangemax>9</rangemax><rangestep>1</rangestep></range></set>",
        "<setmany><set><id>imagecount</id><valuecurrent>2</valuecurrent></set><set>"
        "<id>windowenabledlist</id><list><value>frontcolor_00</value></list></set></setmany>",
        "<set><id>imagecroppingregion</id><region><imageoffsetx>0</imageoffsetx><imageoffsety>0"
        "</imageoffsety><imagewidth>4800</imagewidth><imageheight>3600</imageheight>"
        "<imageskewangle>0</imageskewangle></region></set>",
        "<create><id>window</id><cameratype>rear</cameratype></create>",
        "<destroy><id>window</id><windowtag>frontcolor_01</windowtag></destroy>",
        "<reset><id>contrast</id></reset>",
        "<appinput><paperdestination>accept</paperdestination></appinput>",
        "<twaindirect><task><![CDATA[{\"actions\":[{\"action\":\"configure\"}]}]]></task>"
        "</twaindirect>",
    };
    RunningDriver driver({"sheets 1"});
    ASSERT_TRUE(RunningDriver::KeepServices());
    ASSERT_EQ(driver.Open().Status(), "success");
    std::minstd_rand random(18);
    for (int round = 0; round < 2000; ++round) {
        const std::string task =
            "<task id='7' reply='0'>" + tasks[random() % std::size(tasks)] + "</task>";
        const std::string sent = round % 2 == 0 ? task : Damage(task, random);
        EXPECT_NE(DriverReply{DriverEntry(sent.c_str())}.Status(), "") << sent;
    }
    driver.Do("<interfaceclose/>");
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Scan().size(), 3U) << "two sides and the end";
}

// Whatever a device library answers, a caller hears a status, and can close the driver.
TEST(DamagedReplies, EndInAStatus)
{
    const char* const tasks[] = {
        "interfaceopen", "resourcelock",   "sessionbegin",     "querysupport",    "getversionuser",
        "resourcebegin", "setupbegin",     "createcamera",     "setconfig",       "setupend",
        "scanbegin",     "getoutput",      "imageend",         "scanend",         "getconfig",
        "getlog",        "calibratebegin", "registercallback", "diagnosticbegin", "getecdo",
        "diagnosticrun", "getmeter",       "messagerelay",     "resourceend",     "sessionend",
    };
    const char* const commands[] = {
        "<sessionbegin/>",
        "<get><id>papersource</id></get>",
        "<get><id>logactivity</id></get>",
        "<getconsumablemeters/>",
        "<diagnosticbegin/>",
        "<diagnosticrun><diagnostictype>diaglampfront</diagnostictype></diagnosticrun>",
        "<diagnosticend/>",
        "<calibratebegin/>",
        "<calibrateend/>",
        "<scanbegin/>",
        "<getoutput/>",
        "<getoutput/>",
        "<getoutput/>",
        "<scanend/>",
        "<sessionend/>",
        "<interfaceclose/>",
    };
    RunningDriver driver;
    ASSERT_TRUE(RunningDriver::KeepServices());
    for (int round = 1; round <= 50; ++round) {
        const std::string line = std::string(tasks[static_cast<size_t>(round) % std::size(tasks)]) +
                                 " spoil " + std::to_string(round);
        SCOPED_TRACE(line);
        const std::string open = "<interfaceopen><simulate><simflag><id>on</id><value>" + line +
                                 "</value></simflag></simulate></interfaceopen>";
        EXPECT_NE(driver.Do(open).Status(), "");
        for (const char* const command : commands) {
            EXPECT_NE(driver.Do(command).Status(), "") << command;
        }
    }
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Scan().back().Status(), "endofoutput");
}

// ---- Faults

static const std::string s_mirelInProcess = "[dsIdentity]\nForceMirelCall=1\n";

static bool IsScanWhole(RunningDriver& a_driver)
{
    a_driver.Control("sheets 1");
    const std::vector<DriverReply> replies = a_driver.Scan();
    return replies.size() == 3 && replies.back().Status() == "endofoutput";
}

// Who may have begun something although nobody heard so is told the end.
TEST(LostReplies, CostOneCommand)
{
    struct Case {
        const char* library;
        const char* task; // whose reply is lost
        std::string begin;
        const char* end;
    };
    const char* const scanner = "device.so";
    const char* const component = "mirel.so";
    const Case cases[] = {
        {scanner, "resourcelock", "<get><id>papersource</id></get>", ""},
        {scanner, "resourcebegin", "<scanbegin/>", ""},
        {scanner, "setupbegin", "<scanbegin/>", ""},
        {scanner, "scanbegin", "<scanbegin/>", ""},
        {scanner, "setupbegin", "<setupbegin/>", "<setupend/>"},
        {scanner, "calibratebegin", "<calibratebegin/>", "<calibrateend/>"},
        {scanner, "diagnosticbegin", "<diagnosticbegin/>", "<diagnosticend/>"},
        {scanner, "downloadbegin", s_states[5].begin, "<downloadend/>"},
        {scanner, "ecdocustombegin", "<ecdocustombegin/>", "<ecdocustomend/>"},
        {scanner, "sessionbegin", "<sessionbegin/>", ""},
        {component, "sessionbegin", "<sessionbegin/>", ""},
        {component, "resourcebegin", "<scanbegin/>", ""},
        {component, "setupbegin", "<scanbegin/>", ""},
        {component, "scanbegin", "<scanbegin/>", ""},
    };
    RunningDriver driver({}, "");
    InstalledTree::Write(driver.Tree().Path("var/morva/tav100/driver/const.ini"), s_mirelInProcess);
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [library, task, begin, end] : cases) {
        SCOPED_TRACE(std::string(library) + " " + task + " " + begin);
        const auto isDone = [&, &begin = begin, &end = end] {
            if (begin == "<scanbegin/>") {
                return IsScanWhole(driver);
            }
            if (begin == "<sessionbegin/>") {
                driver.Do("<sessionend/>");
            }
            driver.Control("sheets 1");
            const bool hasBegun = driver.Do(begin).Status() == "success";
            driver.Do(end);
            return hasBegun;
        };
        driver.Control(std::string("on ") + task + " 1 mute", library);
        EXPECT_FALSE(isDone());
        EXPECT_TRUE(isDone());
    }
    driver.Do("<sessionend/>");
    const std::string log = driver.Log();
    EXPECT_THAT(log.substr(log.rfind("locks=")), testing::StartsWith("locks=0"));
}
