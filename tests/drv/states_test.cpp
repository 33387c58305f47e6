// Tests of the commands that the driver accepts in each state. They also check that the driver
// continues to work after damaged tasks, damaged replies and other failures.

#include <array>
#include <atomic>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <optional>
#include <set>
#include <sstream>
#include <thread>
#include <unistd.h>

#include "drv/driverentry.h"
#include "os/base/os_mutex.h"
#include "os/document/os_xmlelement.h"
#include "tests/simulator/mirel_script.h"
#include "tests/support/damage.h"
#include "tests/support/other_model.h"
#include "tests/support/played_program.h"
#include "tests/support/random_seed.h"
#include "tests/support/running_driver.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

static std::set<std::string> SplitWords(const std::string& a_text)
{
    std::istringstream text(a_text);
    return {std::istream_iterator<std::string>(text), {}};
}

struct State {
    const char* name;
    const char* begin;    // command that leads from a new session to this state, or empty
    const char* commands; // commands that are allowed in this state, in addition to s_always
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

TEST_P(CommandsIn, AreAcceptedOnlyIfTheStateAllowsThem)
{
    std::set<std::string> allowed = SplitWords(s_always);
    allowed.merge(SplitWords(GetParam().commands));
    std::set<std::string> others;
    for (const State& state : s_states) {
        others.merge(SplitWords(state.commands));
    }
    RunningDriver driver;
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    const auto enter = [&] {
        driver.SendCommands("<sessionend/>");
        if (driver.SendCommands("<sessionbegin/>").Status() != "success") {
            driver.SendCommands("<interfaceclose/>");
            ASSERT_EQ(driver.Open().Status(), "success");
        }
        if (*GetParam().begin != '\0') {
            ASSERT_EQ(driver.SendCommands(GetParam().begin).Status(), "success");
        }
    };
    const auto send = [&](const std::string& a_command) {
        return driver.SendCommands("<" + a_command + "></" + a_command + ">").Status();
    };
    enter();
    for (const std::string& command : others) {
        if (!allowed.contains(command)) {
            EXPECT_EQ(send(command), "invalidstate") << command;
        }
    }
    // The first of these commands also shows that the refused ones haven't changed the state.
    for (const std::string& command : allowed) {
        const std::string status = send(command);
        EXPECT_NE(status, "") << command;
        // The driver always sends <ecdocustomend> to the scanner, which refuses it here.
        EXPECT_TRUE(status != "invalidstate" || command == "ecdocustomend") << command;
        enter();
    }
    EXPECT_EQ(driver.SendCommands("<interfaceopen/>").Status(), "invalidstate")
        << "and the driver ends";
}

// ---- Damaged tasks and replies

TEST(DamagedTasks, FrontEndsStillGetAStatus)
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
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    ASSERT_EQ(driver.Open().Status(), "success");
    std::minstd_rand random(18);
    for (int round = 0; round < 2000; ++round) {
        const std::string task =
            "<task id='7' reply='0'>" + tasks[random() % std::size(tasks)] + "</task>";
        const std::string sent = round % 2 == 0 ? task : DamageText(task, random);
        EXPECT_NE(DriverReply{DriverEntry(sent.c_str())}.Status(), "") << sent;
    }
    driver.SendCommands("<interfaceclose/>");
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.RunScan().size(), 3U) << "two sides and the end";
}

// Even if a device library returns damaged replies, the front end gets a status, and can close the
// driver.
TEST(DamagedReplies, FrontEndsStillGetAStatus)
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
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    for (int round = 1; round <= 50; ++round) {
        const std::string line = std::string(tasks[static_cast<size_t>(round) % std::size(tasks)]) +
                                 " spoil " + std::to_string(round);
        SCOPED_TRACE(line);
        const std::string open = "<interfaceopen><simulate><simflag><id>on</id><value>" + line +
                                 "</value></simflag></simulate></interfaceopen>";
        EXPECT_NE(driver.SendCommands(open).Status(), "");
        for (const char* const command : commands) {
            EXPECT_NE(driver.SendCommands(command).Status(), "") << command;
        }
    }
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
}

// ---- Faults

static const std::string s_mirelInProcess = "[dsIdentity]\nForceMirelCall=1\n";

// Scans one sheet. Returns the number of images, and the status that ended the scan.
static std::string ScanOneSheet(RunningDriver& a_driver)
{
    a_driver.ControlSimulator("sheets 1");
    const std::vector<DriverReply> replies = a_driver.RunScan();
    return std::to_string(replies.size() - 1) + " " + replies.back().Status();
}
static const char* const s_whole = "2 endofoutput";

// If the reply to a task is lost, the operation may have begun anyway. The driver must then send
// the task that ends the operation.
TEST(LostReplies, AffectOnlyOneCommand)
{
    struct Case {
        const char* library;
        const char* task; // the task whose reply is lost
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
    TemporaryRoot::Write(driver.Tree().Path("var/morva/tav100/driver/const.ini"), s_mirelInProcess);
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [library, task, begin, end] : cases) {
        SCOPED_TRACE(std::string(library) + " " + task + " " + begin);
        const auto isDone = [&, &begin = begin, &end = end] {
            if (begin == "<scanbegin/>") {
                return ScanOneSheet(driver) == s_whole;
            }
            if (begin == "<sessionbegin/>") {
                driver.SendCommands("<sessionend/>");
            }
            driver.ControlSimulator("sheets 1");
            const bool hasBegun = driver.SendCommands(begin).Status() == "success";
            driver.SendCommands(end);
            return hasBegun;
        };
        driver.ControlSimulator(std::string("on ") + task + " 1 mute", library);
        EXPECT_FALSE(isDone());
        EXPECT_TRUE(isDone());
    }
    driver.SendCommands("<sessionend/>");
    const std::string log = driver.Log();
    EXPECT_THAT(log.substr(log.rfind("locks=")), testing::StartsWith("locks=0"));
}

TEST(OddAnswers, AffectOnlyOneScan)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const std::string line :
         {"on scanend 1 answer invalidstate\non scanend 2 answer busy\non scanend 3 answer busy",
          "on resourcebegin 1 answer lampswarming", "on resourcebegin 1 answer notcomplete"}) {
        SCOPED_TRACE(line);
        driver.ControlSimulator(line);
        ScanOneSheet(driver);
        EXPECT_EQ(ScanOneSheet(driver), s_whole);
    }
}

// The parameter of the test AnyFault: the scanner model, and how the imaging component runs.
struct Installation {
    const char* name;
    const char* model;
    bool isHosted; // the imaging component runs in a separate process
};

// A settings window that sends random commands while it is open, until it ends or hangs.
SECOND_PROCESS(RestlessWindow)
{
    // The list doesn't contain <requestscancancel>, because this command could arrive after the
    // window has ended, and cancel the next scan.
    static constexpr const char* s_clicks[] = {
        "requestscan",  "requestpreview",  "requestpreviewcancel", "imageend",
        "requestok",    "requestcancel",   "getregistered",        "calibratebegin",
        "calibrateend", "diagnosticbegin", "diagnosticend",        "ecdocustombegin",
        "ecdocustomend"};
    std::minstd_rand random(static_cast<unsigned>(getpid()));
    FakeUiProgram program(true);
    if (!program.Connect()) {
        return 1;
    }
    OsMutex lock;
    const auto say = [&](const std::string& a_command) {
        const OsGuard guard(lock);
        program.SendTask(a_command);
    };
    say("<uiready></uiready>");
    std::atomic<bool> isOpen = false;
    std::atomic<bool> isFrozen = random() % 10 == 0; // hangs instead of ending
    std::thread([&] {
        std::string task = program.ReceiveTask();
        for (; !task.empty() && task.find("<uiexit>") == task.npos; task = program.ReceiveTask()) {
            if (task.find("<uicreate>") != task.npos) {
                say("<uivisible></uivisible>");
                isOpen = true;
            }
            isOpen = isOpen && task.find("<uidestroy>") == task.npos;
            if (task.find("<buttons>") != task.npos) {
                say("<dialogcleared><dialogtype>" + OsXmlReadElement(task, "dialogtype") +
                    "</dialogtype><button>ok</button></dialogcleared>");
            }
        }
        while (isFrozen) {
            pause();
        }
        _exit(0);
    }).detach();
    while (true) {
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 10));
        const std::string click = s_clicks[random() % std::size(s_clicks)];
        if (isOpen) {
            say("<" + click + "></" + click + ">");
            if (random() % 40 == 0) {
                _exit(1);
            }
        }
    }
}

// Sends random commands from the front end and from the settings window. At the same time, the
// scanner, the imaging component and the window fail, lose replies or disconnect. To run the test
// for longer, with other commands each time:
//     SCANCORE_ROUNDS=500 GTEST_SHUFFLE=1 ctest --preset native -R AnyFault
class AnyFault : public testing::TestWithParam<Installation> {
protected:
    int PickNumber(int a_max)
    {
        return 1 + static_cast<int>(m_random() % static_cast<unsigned>(a_max));
    }
    template <size_t t_count>
    const char* Pick(const char* const (&a_choices)[t_count])
    {
        return a_choices[m_random() % t_count];
    }
    std::string CreateRandomFault();
    std::string CreateMirelScript(const std::string& a_faults) const;
    void AddFault();
    void RemoveFaults();
    void ExecuteCommand(const std::string& a_command);

    std::minstd_rand m_random{GetRandomSeed()};
    std::optional<RunningDriver> m_driver;
    std::string m_stepLog; // all steps of the round, for error messages
};

std::string AnyFault::CreateRandomFault()
{
    static constexpr const char* s_tasks[] = {
        "resourcelock",   "resourceunlock",  "resourcebegin",    "resourceend",
        "setupbegin",     "createcamera",    "windowadd",        "setwindoworder",
        "setconfig",      "setupend",        "scanbegin",        "getoutput",
        "imageend",       "scanrequeststop", "scanend",          "getconfig",
        "calibratebegin", "calibraterun",    "calibrateend",     "diagnosticbegin",
        "diagnosticend",  "downloadbegin",   "downloadend",      "ecdocustombegin",
        "ecdocustomend",  "sessionbegin",    "sessionend",       "sessionbounce",
        "querysupport",   "getecdo",         "registercallback", "getversion",
    };
    static constexpr const char* s_answers[] = {
        "fail",      "busy",     "notowner",     "paperjam", "multifeed",
        "coveropen", "nomemory", "disconnected", "success",  "endofoutput"};
    const std::string number = std::to_string(PickNumber(50));
    const std::string line = std::array<std::string, 6>{"answer " + std::string(Pick(s_answers)),
                                                        "mute",
                                                        "spoil " + number,
                                                        "delay " + number,
                                                        "blink " + number,
                                                        "taken " + number}[m_random() % 6];
    return std::string("on ") + Pick(s_tasks) + " " + std::to_string(PickNumber(4)) + " " + line;
}

// Returns the script of an imaging component that runs in a separate process. The component reads
// the file with the faults again at the start of each scan.
std::string AnyFault::CreateMirelScript(const std::string& a_faults) const
{
    return "forget\non setupbegin script " + m_driver->Tree().Path("faults.txt") + "\n" + a_faults;
}

void AnyFault::AddFault()
{
    static constexpr const char* s_tasks[] = {
        "setwindoworder", "setupend", "scanbegin",   "setinput", "getoutput",
        "imageend",       "scanend",  "resourceend", "setinput", "getoutput"};
    const bool isOfComponent = PickNumber(3) == 1;
    std::string fault = CreateRandomFault();
    if (!isOfComponent) {
        m_driver->ControlSimulator(fault);
    } else if (!GetParam().isHosted) {
        m_driver->ControlSimulator(fault, "mirel.so");
    } else {
        fault = std::string("on ") + Pick(s_tasks) + " " + std::to_string(PickNumber(4)) +
                std::array{" die", " answer fail", " delay 20"}[m_random() % 3];
        TemporaryRoot::Write(m_driver->Tree().Path("faults.txt"), CreateMirelScript(fault));
    }
    m_stepLog += (isOfComponent ? "component: " : "scanner: ") + fault + "\n";
}

void AnyFault::ExecuteCommand(const std::string& a_command)
{
    const DriverReply reply = m_driver->SendCommands(a_command);
    m_stepLog += a_command + " " + reply.Status() + "\n";
}

// Removes all faults, and ends all operations that the front end may have begun.
void AnyFault::RemoveFaults()
{
    TemporaryRoot::Write(m_driver->Tree().Path("faults.txt"), CreateMirelScript(""));
    m_driver->ControlSimulator("forget", GetParam().isHosted ? "device.so" : "mirel.so");
    m_driver->ControlSimulator("forget\ntaken 0\nonline");
    const auto state = [this] { return m_driver->Get("papersource").Status(); };
    EXPECT_TRUE(WaitUntil([&] { return state() != "disconnected"; })) << m_stepLog;
    for (const char* const end : {"<uiend/>", "<scanend/>", "<calibrateend/>", "<diagnosticend/>",
                                  "<downloadend/>", "<ecdocustomend/>"}) {
        ExecuteCommand(end);
    }
    if (state() == "invalidstate") {
        ExecuteCommand("<sessionbegin/>");
    } else if (state() != "success") {
        EXPECT_EQ(m_driver->Open().Status(), "success") << m_stepLog;
    }
}

TEST_P(AnyFault, DoesNotAffectLaterScans)
{
    static constexpr const char* s_commands[] = {
        "<scanbegin/>",
        "<scanbegin/>",
        "<scanbegin/>",
        "<scanbegin/>",
        "<getoutput/>",
        "<getoutput/>",
        "<getoutput/>",
        "<getoutput/>",
        "<getoutput/>",
        "<imageend/>",
        "<imageend/>",
        "<scanrequeststop/>",
        "<scanend/>",
        "<scanend/>",
        "<calibratebegin/>",
        "<calibraterun/>",
        "<calibratestatus/>",
        "<calibrateend/>",
        "<diagnosticbegin/>",
        "<diagnosticrun><diagnostictype>diaglampfront</diagnostictype></diagnosticrun>",
        "<diagnosticend/>",
        "<downloadbegin><datafile><filename>/dev/null</filename><datasize>1</datasize></datafile>"
        "</downloadbegin>",
        "<downloadrun/>",
        "<downloadend/>",
        "<ecdocustombegin/>",
        "<getecdocustom/>",
        "<ecdocustomend/>",
        "<setupbegin/>",
        "<setupend/>",
        "<uibegin><uimode>scan</uimode></uibegin>",
        "<uibegin><uimode>scan</uimode></uibegin>",
        "<uiend/>",
        "<resourcebegin/>",
        "<resourceend/>",
        "<resourcelock/>",
        "<resourceunlock/>",
        "<get><id>papersource</id></get>",
        "<get><id>eventlist</id></get>",
        "<get><id>meterpagecount</id></get>",
        "<set><id>contrast</id><valuecurrent>5</valuecurrent></set>",
        "<getconsumablemeters/>",
        "<export><id>qnlogprogress</id><action>begin</action><filename>/dev/null</filename>"
        "</export>",
        "<interfaceclose/>",
        "<sessionbounce/>",
        "<sessionend/>",
        "<sessionbegin/>",
        "<sessionbegin/>",
        "<sessionbegin/>",
    };
    if (!IsModelOrRerunTest(GetParam().model)) {
        return;
    }
    const char* const wish = std::getenv("SCANCORE_ROUNDS");
    const int rounds = wish == nullptr ? 10 : std::atoi(wish);
    m_driver.emplace(std::vector<std::string>{"flatbed", "pace 1"}, "");
    TemporaryRoot::Write(m_driver->Tree().Path("faults.txt"), CreateMirelScript(""));
    SetMirelScript(m_driver->Tree(), m_driver->Tree().Path("simulator.log"), CreateMirelScript(""));
    if (!GetParam().isHosted) {
        TemporaryRoot::Write(m_driver->Tree().Path(std::string("var/morva/") + GetParam().model +
                                                   "/driver/const.ini"),
                             s_mirelInProcess);
    }
    const std::string window = m_driver->Tree().Path("window");
    TemporaryRoot::Write(window, "#!/bin/sh\nexec " + fs::read_symlink("/proc/self/exe").string() +
                                     " --role RestlessWindow\n");
    fs::permissions(window, fs::perms::owner_all);
    setenv("TAV_FORCEPELLOGUI", window.c_str(), 1);
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    ASSERT_EQ(m_driver->Open().Status(), "success");
    for (int round = 0; round < rounds; ++round) {
        m_stepLog = "round " + std::to_string(round) + "\n";
        m_driver->ControlSimulator("sheets 50"); // without sheets, a scan would wait for 10 seconds
        for (int left = PickNumber(15); left > 0; --left) {
            if (PickNumber(3) == 1) {
                AddFault();
            }
            ExecuteCommand(Pick(s_commands));
        }
        RemoveFaults();
        std::string scan = ScanOneSheet(*m_driver);
        if (scan.ends_with("disconnected")) { // the loss of the connection was reported late
            scan = ScanOneSheet(*m_driver);
        }
        ASSERT_EQ(scan, s_whole) << m_stepLog << m_driver->Log();
    }
}

INSTANTIATE_TEST_SUITE_P(Each, AnyFault,
                         testing::Values(Installation{"Hosted", "tav100", true},
                                         Installation{"InProcess", "tav100", false},
                                         Installation{"BesideAFlatbed", "tav900", false}),
                         [](const auto& a_info) { return std::string(a_info.param.name); });
