// Tests of DriverEntry, called as front ends do, with the simulator.

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "dev/dev_callerfolder.h"
#include "drv/driverentry.h"
#include "os/config/os_coscfg.h"
#include "tests/support/other_model.h"
#include "tests/support/pdf_encoder.h"
#include "tests/support/running_driver.h"
#include "tests/support/second_process.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

static const char* const s_color =
    "<set><id>windowenabledlist</id><list><value>frontcolor_00</value>"
    "<value>rearcolor_00</value></list></set>";

// Returns a summary of the images and the final status, such as "front bw, rear bw, endofoutput".
static std::string DescribeReplies(const std::vector<DriverReply>& a_replies)
{
    std::string summary;
    for (const DriverReply& reply : a_replies) {
        summary += summary.empty() ? "" : ", ";
        summary += reply.Status() == "success" ? reply["cameratype"] + " " + reply["imageformat"]
                                               : reply.Status();
    }
    return summary;
}

class EachModel : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Driver, EachModel, testing::Values("tav100", "tav900"),
                         [](const auto& a_info) { return std::string(a_info.param); });

TEST_P(EachModel, CanScanInSeveralSessions)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    RunningDriver driver({"sheets 2"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(DescribeReplies(driver.RunScan()),
              "front bw, rear bw, front bw, rear bw, endofoutput");

    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(driver.SendCommands(s_color).Status(), "success");
    EXPECT_EQ(driver.Set("imageresolutionx", "150_dpi").Status(), "success");
    const std::vector<DriverReply> replies = driver.RunScan();
    EXPECT_EQ(DescribeReplies(replies), "front rgb_24, rear rgb_24, endofoutput");
    EXPECT_EQ(replies[1]["imageresolutionx"], "150_dpi");
    EXPECT_EQ(replies[1]["outputsheetimagecount"], "2");

    // A new session begins with the default settings.
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    EXPECT_EQ(driver.Get("imageresolutionx").Status(), "invalidstate");
    EXPECT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    driver.ControlSimulator("sheets 1");
    EXPECT_EQ(DescribeReplies(driver.RunScan()), "front bw, rear bw, endofoutput");
}

TEST_P(EachModel, ClosingEndsAllOperations)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    const int threads = CountThreads();
    std::string log;
    {
        RunningDriver driver({"sheets 100"});
        ASSERT_EQ(driver.Open().Status(), "success");
        ASSERT_EQ(driver.SendCommands("<resourcelock/>").Status(), "success");
        ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
        ASSERT_EQ(driver.Next().Status(), "success");
        EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
        EXPECT_EQ(driver.SendCommands("<get><id>contrast</id></get>").Status(), "fail");
        log = driver.Log();
    }
    EXPECT_TRUE(WaitForThreadCount(threads));
    EXPECT_THAT(log.substr(log.rfind('\n', log.size() - 2)), HasSubstr("locks=0 interfaceclose"));
}

// ---- Settings

class DriverSettings : public testing::Test {
protected:
    DriverSettings() { EXPECT_EQ(driver.Open().Status(), "success"); }

    RunningDriver driver;
};

TEST_F(DriverSettings, AreSetAndReported)
{
    const DriverReply set = driver.Set("contrast", "30");
    EXPECT_EQ(set.Status(), "success");
    EXPECT_THAT(set.text, HasSubstr("<id>contrast</id>"));
    const DriverReply contrast = driver.Get("contrast");
    EXPECT_EQ(contrast.GetSettingValue(), "30");
    EXPECT_EQ(contrast["rangemax"], "50");
    EXPECT_THAT(contrast["reportrangedefault"], HasSubstr("<valuecurrent>0</valuecurrent>"));

    // The reply to a refused value contains all allowed values.
    const DriverReply refused = driver.Set("documenttype", "papyrus");
    EXPECT_EQ(refused.Status(), "badvalue");
    EXPECT_THAT(refused.text, HasSubstr("<value>photo</value>"));

    struct Case {
        const char* id;
        const char* value;
        const char* status;
    };
    for (const auto& [id, value, status] : {
             Case{"contrast", "999", "badvalue"},
             Case{"nosuchthing", "1", "fail"},
             Case{"outputimagecount", "1", "fail"},
             Case{"deviceserialnumber", "1", "fail"},
         }) {
        EXPECT_EQ(driver.Set(id, value).Status(), status) << id;
    }
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "30");
}

static std::string SetCommand(const std::string& a_id, const std::string& a_value)
{
    return "<set><id>" + a_id + "</id><valuecurrent>" + a_value + "</valuecurrent></set>";
}

TEST_F(DriverSettings, SetManyChangesAllSettingsOrNone)
{
    const std::string both = SetCommand("contrast", "20") + SetCommand("documenttype", "photo");
    EXPECT_EQ(driver.SendCommands("<setmany>" + both + "</setmany>").Status(), "success");
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "20");

    const std::string list = "<set><id>documenttype</id><valuecurrent>text</valuecurrent>"
                             "<enum><value>text</value></enum></set>";
    EXPECT_EQ(driver
                  .SendCommands("<setmany>" + SetCommand("contrast", "10") + list +
                                SetCommand("contrast", "999") + "</setmany>")
                  .Status(),
              "badvalue");
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "20");
    const DriverReply type = driver.Get("documenttype");
    EXPECT_EQ(type.GetSettingValue(), "photo");
    EXPECT_THAT(type["enum"], HasSubstr("textwithgraphics")) << "the list is cut";

    // A refused <set> doesn't change the list of allowed values, either.
    EXPECT_EQ(driver
                  .SendCommands("<set><id>documenttype</id><valuecurrent>photo</valuecurrent>"
                                "<enum><value>text</value></enum></set>")
                  .Status(),
              "badvalue");
    EXPECT_THAT(driver.Get("documenttype")["enum"], HasSubstr("textwithgraphics"));

    // During a scan, <setmany> is refused. This doesn't undo earlier changes.
    driver.Set("contrast", "5");
    driver.SendCommands("<scanbegin/>");
    EXPECT_EQ(driver.SendCommands("<setmany>" + both + "</setmany>").Status(), "invalidstate");
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "5");
}

TEST_F(DriverSettings, CanBeSetForAllImageTypesOfASide)
{
    const auto get = [this](const std::string& a_camera, const std::string& a_window) {
        driver.SendCommands("<set><id>windowtag</id><valuecurrent>" + a_camera + a_window +
                            "_00</valuecurrent></set>");
        return driver.Get("contrast").GetSettingValue();
    };
    driver.SendCommands("<set><id>sidesdifferent</id><valuecurrent>true</valuecurrent></set>");
    EXPECT_EQ(driver
                  .SendCommands("<set><id>contrast</id><cameratype>rear</cameratype><windowtype>all"
                                "</windowtype><valuecurrent>7</valuecurrent></set>")
                  .Status(),
              "success");
    EXPECT_THAT((std::vector{get("front", "bitonal"), get("rear", "bitonal"), get("front", "color"),
                             get("rear", "color")}),
                ElementsAre("0", "7", "0", "7"));
}

TEST_F(DriverSettings, RegionsAreSetCompletely)
{
    const std::string region = "<imageoffsetx>600</imageoffsetx><imageoffsety>1200</imageoffsety>"
                               "<imagewidth>6000</imagewidth><imageheight>7200</imageheight>";
    const std::string angle = "<imageskewangle>0</imageskewangle>";
    const auto set = [&](const std::string& a_region) {
        return driver.SendCommands("<set><id>imagecroppingregion</id><region>" + a_region +
                                   "</region></set>");
    };
    EXPECT_EQ(driver.Set("imagecroppingmode", "fixed").Status(), "success");
    EXPECT_EQ(set(region).Status(), "badvalue") << "without an angle";
    const DriverReply done = set(region + angle);
    EXPECT_EQ(done.Status(), "success");
    EXPECT_EQ(done["imageheight"], "7200");
    EXPECT_EQ(set("<imageoffsetx>60000</imageoffsetx>" +
                  region.substr(region.find("<imageoffsety")) + angle)
                  .Status(),
              "badvalue");
    EXPECT_EQ(driver.Get("imagecroppingregion")["imageoffsetx"], "600");
}

// ---- Tasks of all kinds

TEST(DriverEntry, RepliesToInvalidTasks)
{
    RunningDriver driver;
    EXPECT_EQ(driver.SendCommands("<get><id>contrast</id></get>").Status(), "fail") << "no driver";
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    ASSERT_EQ(driver.Open().Status(), "success");
    struct Case {
        const char* commands;
        const char* status;
    };
    for (const auto& [commands, status] : {
             Case{"<get><id>supported</id></get>", "success"},
             Case{"<nosuchcommand/>", "fail"},
             Case{"<uibegin/>", "fail"}, // there is no settings window, so the state doesn't change
             Case{"<get><id>contrast</id></get>", "success"},
             Case{"<getoutput/>", "invalidstate"},
             Case{"<get>", "fail"}, // invalid XML
             Case{"", "fail"},
         }) {
        const DriverReply reply = driver.SendCommands(commands);
        EXPECT_EQ(reply.Status(), status) << commands;
        EXPECT_THAT(reply.text, HasSubstr("reply='" + driver.GetLastTaskId() + "'")) << commands;
    }
    // Front ends may use the current time as the number of a task, which then has more than 32
    // bits.
    EXPECT_THAT(DriverEntry("<task bytes='0' id='00000001798761599123' reply='0'><get><id>supported"
                            "</id></get></task>"),
                HasSubstr("reply='00000001798761599123'"));
    EXPECT_EQ(driver.Open().Status(), "invalidstate") << "opened twice";
    EXPECT_EQ(driver.Get("contrast").Status(), "fail") << "which ends it";
}

TEST(DriverEntry, ReportsEventsDuringAnotherTask)
{
    RunningDriver driver({"on resourcebegin delay 1000"});
    ASSERT_EQ(driver.Open().Status(), "success");
    const size_t before = driver.Log().size();
    std::atomic<bool> isBusy = true;
    const std::jthread caller([&] {
        driver.SendCommands("<resourcebegin/>");
        isBusy = false;
    });
    ASSERT_TRUE(WaitUntil([&] { return driver.Log().size() > before; }));
    driver.ControlSimulator("button 3");
    std::string events;
    EXPECT_TRUE(WaitUntil([&] {
        events = DriverEntry("<task id='7' reply='9'><get><id>eventlist</id></get></task>");
        return events.find("devicebutton") != events.npos;
    }));
    EXPECT_TRUE(isBusy);
    EXPECT_THAT(events, HasSubstr("id='00000000000000000007' reply='00000000000000000009'"));
}

// After a failed <sessionbegin>, the driver loads the simulator again. This also ends the simulated
// problem, because the simulator has forgotten the test's instructions.
TEST_P(EachModel, GetsTheScannerOnceItIsFreeAndOn)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    const bool hasFlatbed = GetParam() == std::string("tav900");
    RunningDriver driver({}, "");
    ASSERT_EQ(driver
                  .SendCommands("<interfaceopen><simulate></simulate>" // there can be several
                                "<simulate><simflag><id>flatbed</id></simflag></simulate>"
                                "</interfaceopen>")
                  .Status(),
              "success");
    for (const auto& [problem, status] :
         {std::pair("on resourcelock answer busy", "busy"), std::pair("offline", "fail")}) {
        driver.ControlSimulator(problem);
        EXPECT_EQ(driver.SendCommands("<sessionbegin/>").Status(), status);
        EXPECT_EQ(driver.Get("contrast").Status(), "invalidstate");
        EXPECT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success") << problem;
        EXPECT_EQ(DescribeReplies(driver.RunScan()).substr(0, 18), "front bw, rear bw,");
        EXPECT_EQ(driver.Set("papersource", "flatbed").Status(),
                  hasFlatbed ? "success" : "badvalue");
        EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    }
}

TEST(DriverEntry, ReportsTheScannerAtAnAddress)
{
    RunningDriver driver;
    const DriverReply reply =
        driver.SendCommands("<interfaceopen><staticip><ipdns>scanner.local</ipdns>"
                            "</staticip></interfaceopen>");
    EXPECT_EQ(reply.Status(), "success");
    EXPECT_THAT(reply["reportdevicelist"], HasSubstr("<![CDATA[scanner.local]]>"));
    EXPECT_EQ(reply.text.find("reporteventname"), std::string::npos);
}

TEST(DriverEntry, AcceptsOnlyEndCommandsWhileOffline)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.ControlSimulator("offline");
    EXPECT_TRUE(WaitUntil([&] { return driver.Get("contrast").Status() == "disconnected"; }));
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
}

// A reply is valid until the same thread calls the same function again, even after the driver was
// closed.
TEST(DriverEntry, RepliesStayValidAfterClosing)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_THAT(DataEntry("<task><interfaceopen/></task>"), HasSubstr("success"));
    std::atomic<bool> hasReply = false;
    std::atomic<bool> isClosed = false;
    std::thread other([&] {
        const char* const replies[] = {
            DriverEntry("<task><get><id>eventlist</id></get></task>"),
            DataEntry("<task><debuginquiry/></task>"),
        };
        const std::vector<std::string> before(std::begin(replies), std::end(replies));
        hasReply = true;
        EXPECT_TRUE(WaitUntil([&] { return isClosed.load(); }));
        EXPECT_THAT(before, ElementsAre(replies[0], replies[1]));
        EXPECT_THAT(before, Each(HasSubstr("<status>")));
    });
    EXPECT_TRUE(WaitUntil([&] { return hasReply.load(); }));
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    EXPECT_THAT(DataEntry("<task><interfaceclose/></task>"), HasSubstr("status"));
    isClosed = true;
    other.join();
}

// A host process that exits while one of its threads sends tasks. The optional argument is a task,
// which the thread sends to DataEntry. Without an argument, the thread changes a setting.
SECOND_PROCESS(HostThatExits)
{
    auto* const driver = new RunningDriver; // never deleted, so open until the exit
    std::puts(driver->Tree().RootPath().c_str());
    const bool isOpen = a_args.empty() ? driver->Open().Status() == "success"
                                       : RunningDriver::KeepServicesRunning();
    if (!isOpen) {
        return 1;
    }
    std::atomic<int> tasks = 0;
    std::thread([&tasks, &a_args, driver] {
        for (;; ++tasks) {
            if (a_args.empty()) {
                driver->Set("contrast", tasks % 2 == 0 ? "10" : "20");
            } else {
                DataEntry(a_args[0].c_str());
            }
        }
    }).detach();
    WaitUntil([&tasks] { return tasks > 3; });
    std::exit(0);
}

TEST(DriverEntry, TheHostProcessCanExitDuringATask)
{
    const std::vector<std::string> hosts[] = {
        {},
        {"<task><export><id>qnlog</id></export></task>"},
        {"<task><debugget/></task>"},
    };
    for (int i = 0; i < 30; ++i) {
        SecondProcess host("HostThatExits", hosts[i % std::size(hosts)]);
        const std::string tree = host.ReadLine();
        EXPECT_EQ(0, host.WaitForExit()) << i;
        std::filesystem::remove_all(tree);
    }
}

// A host process whose scanner is busy at the first attempt, so the device library is loaded twice.
// The second time, the library creates its static objects after some objects of the driver. At the
// exit, the library's objects are therefore destroyed first, and the driver must not use the
// library after that. With an argument, the scanner is busy more often, and a call to the library
// hangs during the exit.
SECOND_PROCESS(HostWhoseScannerWasBusy)
{
    const std::string script = "/tmp/" + std::to_string(getpid()) + ".script";
    TemporaryRoot::Write(script, "on resourcelock answer busy\n");
    // Never deleted, so the driver is open until the process ends.
    auto* const driver = new RunningDriver({"script " + script});
    std::puts(driver->Tree().RootPath().c_str());
    const std::string first = driver->Open().Status();
    for (size_t i = 0; i < 4 * a_args.size(); ++i) {
        driver->SendCommands("<sessionbegin/>");
    }
    TemporaryRoot::Write(script, "pace 0\n");
    const std::string second = driver->SendCommands("<sessionbegin/>").Status();
    std::filesystem::remove(script);
    if (!a_args.empty()) {
        RunningDriver::ControlSimulator("on setupbegin hang");
        std::thread([driver] { driver->SendCommands("<scanbegin/>"); }).detach();
        WaitUntil([driver] { return driver->Log().find("setupbegin waits") != std::string::npos; });
    }
    std::puts("exits");
    std::fflush(stdout);
    std::exit(first == "busy" && second == "success" ? 0 : 1);
}

TEST(DriverEntry, TheHostProcessCanExitInItsSecondSession)
{
    SecondProcess host("HostWhoseScannerWasBusy");
    const std::string tree = host.ReadLine();
    EXPECT_EQ(0, host.WaitForExit());
    const std::string log = TemporaryRoot::Read(tree + "/simulator.log");
    EXPECT_THAT(log.substr(log.rfind("sessionbegin")), HasSubstr("interfaceclose"));
    std::filesystem::remove_all(tree);
}

// A host process that exits during a scan. A device library can create objects whenever it does
// something for the first time, as the simulator does for its first image. At the exit, these new
// objects are destroyed before all older ones. The thread-local objects of the thread that exits
// are destroyed even earlier.
SECOND_PROCESS(HostThatScans)
{
    static RunningDriver& s_driver = *new RunningDriver; // never deleted, so open until the exit
    std::puts(s_driver.Tree().RootPath().c_str());
    if (s_driver.Open().Status() != "success") {
        return 1;
    }
    std::atexit([] { // simulates the destructor of an object in the host process
        const std::string log = s_driver.Log();
        const std::string last = log.substr(log.rfind('\n', log.size() - 2));
        const bool isClosed = last.find("interfaceclose") != last.npos;
        const bool isHere = last.find(" " + std::to_string(gettid()) + " ") != last.npos;
        _exit(isClosed && !isHere && s_driver.SendCommands("<scanend/>").Status() == "success" ? 0
                                                                                               : 2);
    });
    s_driver.SendCommands("<scanbegin/>");
    // Wait until the device library has returned an image, and the driver has requested the next
    // one.
    WaitUntil([] {
        const std::string log = s_driver.Log();
        return log.find(" getoutput ") != log.rfind(" getoutput ");
    });
    std::exit(3);
}

TEST(DriverEntry, TheHostProcessCanExitDuringAScan)
{
    SecondProcess host("HostThatScans");
    const std::string tree = host.ReadLine();
    EXPECT_EQ(0, host.WaitForExit());
    std::filesystem::remove_all(tree);
}

// A host process that exits in a signal handler. The signal arrives on the scan thread, which is
// waiting because no images are fetched.
SECOND_PROCESS(HostThatExitsInASignal)
{
    auto* const driver = new RunningDriver; // never deleted, so open until the exit
    std::puts(driver->Tree().RootPath().c_str());
    driver->Open();
    driver->SendCommands("<scanbegin/>");
    std::string log;
    WaitUntil([&] {
        const std::string before = std::exchange(log, driver->Log());
        usleep(200'000);
        return log == before && log.find(" getoutput ") != log.npos;
    });
    const std::string line = log.substr(log.rfind('\n', log.rfind(" getoutput ")) + 1);
    const pid_t scanThread = std::atoi(line.c_str() + line.find(' '));
    std::signal(SIGUSR1, [](int) { std::exit(0); });
    tgkill(getpid(), scanThread, SIGUSR1);
    for (;;) {
        pause();
    }
}

TEST(DriverEntry, TheHostProcessCanExitInASignalHandler)
{
    SecondProcess host("HostThatExitsInASignal");
    const std::string tree = host.ReadLine();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(0, host.WaitForExit());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    std::filesystem::remove_all(tree);
}

SECOND_PROCESS(HostThatExitsAtCtrlC)
{
    const std::string problem = a_args.empty() ? "delay 1000" : a_args[0];
    auto* const driver = new RunningDriver({"pace 60000", "on sessionend " + problem});
    std::puts(driver->Tree().RootPath().c_str());
    driver->Open(); // isn't closed before the exit
    driver->SendCommands(a_args.empty()
                             ? "<scanbegin/>"
                             : "<downloadbegin><datafile><filename>/dev/null</filename><datasize>1"
                               "</datasize></datafile></downloadbegin>");
    std::signal(SIGTERM, [](int) { std::exit(1); });
    std::signal(SIGINT, [](int) {
        [[maybe_unused]] const ssize_t written = write(STDOUT_FILENO, "handler\n", 8);
        usleep(200'000);
        std::exit(0);
    });
    std::puts("scans");
    std::fflush(stdout);
    for (;;) {
        pause();
    }
}

// Further signals arrive while the handler is running, and while the driver closes the scanner.
TEST(DriverEntry, TheHostProcessCanExitOnRepeatedCtrlC)
{
    SecondProcess host("HostThatExitsAtCtrlC");
    const std::string tree = host.ReadLine();
    const auto readLog = [&tree] { return TemporaryRoot::Read(tree + "/simulator.log"); };
    EXPECT_EQ("scans", host.ReadLine());
    kill(host.Pid(), SIGINT);
    EXPECT_EQ("handler", host.ReadLine());
    kill(host.Pid(), SIGINT);
    EXPECT_TRUE(WaitUntil([&] { return readLog().find("sessionend waits") != tree.npos; }));
    kill(host.Pid(), SIGINT);
    kill(host.Pid(), SIGTERM);
    EXPECT_EQ(0, host.WaitForExit());
    EXPECT_THAT(readLog(), HasSubstr("interfaceclose success"));
    std::filesystem::remove_all(tree);
}

// This also works if the host process hasn't ended a firmware update, for example because the
// update has failed.
TEST(DriverEntry, CtrlCEndsAHostProcessThatHangsWhileItExits)
{
    SecondProcess host("HostThatExitsAtCtrlC", {"hang"});
    const std::string tree = host.ReadLine();
    EXPECT_EQ("scans", host.ReadLine());
    EXPECT_TRUE(WaitUntil(
        [&] {
            kill(host.Pid(), SIGINT);
            siginfo_t end = {};
            waitid(P_PID, static_cast<id_t>(host.Pid()), &end, WEXITED | WNOHANG | WNOWAIT);
            return end.si_pid != 0;
        },
        std::chrono::seconds(20)));
    std::filesystem::remove_all(tree);
}

TEST(DriverEntry, TheHostProcessExitsSoonIfTheScannerHangs)
{
    SecondProcess host("HostWhoseScannerWasBusy", {"hangs"});
    const std::string tree = host.ReadLine();
    EXPECT_EQ("exits", host.ReadLine());
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(0, host.WaitForExit());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    std::filesystem::remove_all(tree);
}

// The files of a killed front end have unique names, so no later front end replaces them. The
// driver must delete them.
TEST(DriverEntry, DeletesFilesOfAKilledFrontEnd)
{
    RunningDriver driver;
    const auto count = [&driver](const std::string& a_beginning) {
        const std::filesystem::path root = driver.Tree().Path("var");
        return std::ranges::count_if(
            std::filesystem::recursive_directory_iterator(root), [&](const auto& a_entry) {
                return a_entry.path().filename().string().starts_with(a_beginning);
            });
    };
    for (int i = 0; i < 2; ++i) {
        const pid_t killed = fork();
        if (killed == 0) {
            driver.Open();
            kill(getpid(), SIGKILL);
        }
        waitpid(killed, nullptr, 0);
    }
    EXPECT_EQ(count("event_DriverEvent_"), 1);
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(count("event_DriverEvent_"), 1);
    const std::string log = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    TemporaryRoot::Write(log + "/tmp/.exp012345.1.1.new", "half a package");
    TemporaryRoot::Write(log + "/.rdf012345.1.1.new", "half a profile");
    EXPECT_EQ(driver.Get("profileall").Status(), "success");
    DataEntry("<task><interfaceopen/></task>");
    EXPECT_THAT(DataEntry("<task><export><id>devicelist</id></export></task>"),
                HasSubstr("success"));
    EXPECT_EQ(count(".exp") + count(".rdf"), 0);
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    EXPECT_EQ(count("event_DriverEvent_"), 0);
}

// Once the driver has fetched a page to encrypt it, there is no other copy. The page must not be
// lost if the encryption fails.
TEST(DriverEntry, KeepsAPageUntilItsEncryptedCopyIsWritten)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.SendCommands("<scanbegin/>");
    DbGetDatabase().SetEncryptionProfile(
        "<name>office</name><profile>office</profile><type>password</type>"
        "<passwordUser>reader</passwordUser>"
        "<passwordOwner>owner</passwordOwner>");
    EXPECT_EQ(driver.Next().Status(), "fail") << "there is no encoder";
    AllowPdfPages();
    EXPECT_EQ(driver.Next()["cameratype"], "front");
    EXPECT_EQ(driver.Next()["cameratype"], "rear");
    EXPECT_EQ(driver.Next().Status(), "endofoutput");
    const std::string page = TemporaryRoot::Read(DevFrontEndFilePath("tmp00000001.pdf"));
    EXPECT_THAT(page, HasSubstr("/Encrypt"));
}

// A forked child process has a copy of the driver, but none of its threads. When the child exits,
// it must not send anything to the scanner.
TEST(DriverEntry, IsNotClosedByAForkedChild)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the child would look for leaks, and wait for threads that it doesn't have";
#endif
    RunningDriver driver({"sheets 3"}, "");
    // With this value, the imaging component is loaded into this process.
    TemporaryRoot::Write(driver.Tree().Path("var/morva/tav100/driver/const.ini"),
                         "[dsIdentity]\nForceMirelCall=1\n");
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto fork = [] {
        const pid_t child = ::fork();
        if (child == 0) {
            std::exit(0);
        }
        const bool hasEnded = WaitUntil([&] { return waitpid(child, nullptr, WNOHANG) != 0; });
        EXPECT_TRUE(hasEnded);
        if (!hasEnded) {
            kill(child, SIGKILL);
        }
    };
    fork();
    ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    driver.ReleaseImage(driver.Next());
    fork();
    DriverReply image = driver.Next();
    int images = 1;
    for (; image.Status() == "success"; image = driver.Next()) {
        driver.ReleaseImage(image);
        ++images;
    }
    EXPECT_EQ(images, 6);
    EXPECT_EQ(image.Status(), "endofoutput");
    fork();
    EXPECT_THAT(driver.Log(), Not(HasSubstr("interfaceclose")));
}
