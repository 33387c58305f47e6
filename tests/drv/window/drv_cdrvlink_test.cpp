// Tests of CDrvLink, the connection between the driver and a program such as the settings window.
#include "drv/window/drv_cdrvlink.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <mqueue.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

#include "os/base/os_fd.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"
#include "tests/support/played_program.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

constexpr int s_settings = 10'000;

// A program that CDrvLink starts. The argument selects what it does.
SECOND_PROCESS(UiProgram)
{
    const std::string& way = a_args.front();
    if (way == "leaves") {
        return 0;
    }
    if (way == "strays") {
        std::ignore = setuid(65'534);
    }
    if (way.starts_with('/')) { // never connects, and writes its process ID to this file
        signal(SIGTERM, SIG_IGN);
        TemporaryRoot::Write(way, std::to_string(getpid()) + "\n");
        sleep(20);
        return 0;
    }
    FakeUiProgram program(true);
    program.Connect();
    if (way == "dies") {
        program.Write(program.CreateTask("<whole/>") +
                      "<task bytes='00000000000000000099' id='0000");
        raise(SIGKILL);
    }
    if (way == "babbles") {
        program.Write(std::string(1'000, 'x'));
    } else if (way == "lies") {
        program.Write("<task bytes='00000000000000000000' id='00000000000000000001'></task>");
    } else if (way == "stumbles") {
        program.SendTask("<open>");
    } else if (way == "hurries") {
        for (int i = 0; i < s_settings; ++i) {
            program.SendTask("<setvalue><id>contrast</id><value>5</value></setvalue>");
        }
        for (int i = 0; i < s_settings; ++i) {
            program.ReceiveTask();
        }
    } else if (way == "freezes") {
        program.SendTask("<ready>" + std::to_string(getpid()) + "</ready>");
        raise(SIGSTOP);
    }
    program.SendTask("<ready/>");
    program.ReceiveTaskContaining("<leave/>");
    return 0;
}

constexpr DrvLinkNames s_names = {"GUI",      "DRV2GUI",    "GUI2DRV", "drv2g>>>",
                                  "g2drv>>>", "dispatcher", "writer",  "reader"};

class Link : public testing::Test, public RunningServices, public DrvLinkOwner {
protected:
    void TearDown() override { link.Stop({}); } // the threads of the link call this object

    void ExecuteQueuedTask(const DrvLinkTask& a_task) override
    {
        for (OsXmlNode one = a_task.task.GetFirstChild(); one; one = one.Next()) {
            const OsGuard guard(lock);
            done.push_back(std::to_string(a_task.id) + " " + std::string(one.Name()));
            size += one.Content().size();
            last = one.Text();
        }
        link.QueueReply(a_task.id, "<done/>");
    }
    bool TryExecuteImmediately(const DrvLinkTask& a_task) override
    {
        return a_task.task["now"].operator bool();
    }
    void OnProgramEnded() override { ++endedProgramCount; }

    size_t CountCommands()
    {
        const OsGuard guard(lock);
        return done.size();
    }
    bool Start(const std::string& a_behavior)
    {
        return link.Start({.path = "/proc/self/exe",
                           .arguments = {"--role", "UiProgram", a_behavior},
                           .environment = {}});
    }

    OsMutex lock;
    std::vector<std::string> done;
    size_t size = 0;  // total size of the content of all commands
    std::string last; // the content of the last command
    std::atomic<int> endedProgramCount = 0;
    CDrvLink link{*this, s_names};
};

TEST_F(Link, AcceptsTasksInPieces)
{
    FakeUiProgram program;
    ASSERT_TRUE(link.Start({.path = "*", .arguments = {}, .environment = {}}));
    link.QueueMessageToProgram("<early/>");
    ASSERT_TRUE(program.Connect());
    const std::string first = program.CreateTask("<a/>");
    program.Write(first + program.CreateTask("<b/><c/>"));
    const std::string halves = program.CreateTask("<d>" + std::string(100'000, 'x') + "</d>");
    for (size_t at = 0; at < halves.size(); at += 30'000) {
        program.Write(halves.substr(at, 30'000));
    }
    program.SendTask("<now/>"); // handled by TryExecuteImmediately, not by ExecuteQueuedTask
    program.Write("<task bytes='00000000000000000071' reply='00000000000000000000'></task>");
    program.SendTask("<e/>");
    ASSERT_TRUE(WaitUntil([&] { return CountCommands() == 5; }));
    EXPECT_THAT(done, ElementsAre("1 a", "2 b", "2 c", "3 d", "5 e"));
    EXPECT_EQ(size, 100'000u);

    EXPECT_THAT(program.ReceiveTask(),
                MatchesRegex("<task id='0{19}1' reply='0{20}' bytes='0{17}106'>\n"
                             "<early/></task>"));
    EXPECT_THAT(program.ReceiveTask(),
                MatchesRegex("<task bytes='0{17}105' id='0{19}2' reply='0{19}1'>\n"
                             "<done/></task>"));
    link.QueueReply(-5, "<x/>");
    EXPECT_THAT(program.ReceiveTaskContaining("<x/>"),
                testing::HasSubstr("reply='-0000000000000000005'>"));

    std::thread leaver([&] {
        EXPECT_THAT(program.ReceiveTaskContaining("<leave/>"), StartsWith("<task id="));
        program.CloseConnections();
    });
    link.Stop("<leave/>");
    leaver.join();
    EXPECT_EQ(endedProgramCount, 1);
    EXPECT_FALSE(link.IsProgramRunning());
    link.QueueMessageToProgram("<late/>"); // there is no program, so nothing happens
}

TEST_F(Link, EndsAfterAnyFailureOfItsProgram)
{
    for (const char* const sockets : {"0", "1"}) {
        ASSERT_EQ(g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_GUI_SOCKETS, sockets),
                  OS_STS_SUCCESS);
        for (const char* const way : {"leaves", "dies", "babbles", "lies", "stumbles"}) {
            endedProgramCount = 0;
            ASSERT_TRUE(Start(way));
            EXPECT_TRUE(WaitUntil([&] { return endedProgramCount == 1; })) << way;
            EXPECT_FALSE(link.IsProgramRunning());
        }
        ASSERT_TRUE(link.Start({.path = "/no/program", .arguments = {}, .environment = {}}));
        EXPECT_TRUE(WaitUntil([&] { return endedProgramCount == 2; }));

        done.clear(); // after the failures, another program can be started
        ASSERT_TRUE(Start("hurries"));
        // Tasks are logged, which is slow on a busy disk. Wait as long as the number of tasks
        // increases.
        size_t before = 0;
        while (before <= s_settings && WaitUntil([&] { return CountCommands() != before; })) {
            before = CountCommands();
        }
        ASSERT_EQ(s_settings + 1, CountCommands());
        EXPECT_EQ(done.back(), std::to_string(s_settings + 1) + " ready");
        const auto start = std::chrono::steady_clock::now();
        link.Stop("<leave/>");
        EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
        EXPECT_EQ(endedProgramCount, 3);
    }
}

TEST_F(Link, RefusesProcessesOfOtherUsers)
{
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root can be somebody else";
    }
    ASSERT_EQ(g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_GUI_SOCKETS, "1"),
              OS_STS_SUCCESS);
    ASSERT_TRUE(Start("strays"));
    EXPECT_TRUE(WaitUntil([&] { return endedProgramCount == 1; }));
    EXPECT_EQ(CountCommands(), 0u);
}

// When the driver gives up, other users can take over its TCP ports. The program must not connect
// to them.
TEST_F(Link, KillsAProgramThatHasNotConnected)
{
    ASSERT_EQ(g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_GUI_SOCKETS, "1"),
              OS_STS_SUCCESS);
    const std::string file = Tree().Path("pid");
    ASSERT_TRUE(Start(file));
    std::string pid;
    ASSERT_TRUE(WaitUntil([&] {
        pid = TemporaryRoot::Read(file);
        return pid.ends_with('\n');
    }));
    link.Stop({});
    EXPECT_TRUE(WaitUntil([&] { return !OsProcessIsAlive(std::stoul(pid)); }));
}

TEST_F(Link, CreatesQueuesThatOtherUsersCannotOpen)
{
    umask(0);
    const FakeUiProgram program; // sets the names of the queues, but doesn't connect
    ASSERT_TRUE(link.Start({.path = "*", .arguments = {}, .environment = {}}));
    for (const char* const name : {"/wplayed", "/rplayed"}) {
        OsFd queue;
        ASSERT_TRUE(WaitUntil([&] {
            queue.Reset(mq_open((name + std::to_string(getpid())).c_str(), O_RDONLY));
            return static_cast<bool>(queue);
        }));
        struct stat status = {};
        ASSERT_EQ(0, fstat(queue.Get(), &status));
        EXPECT_EQ(0600u, status.st_mode & 0777);
    }
}

TEST_F(Link, CanAlwaysBeStopped)
{
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(link.Start({.path = "*", .arguments = {}, .environment = {}}));
    link.Stop("<leave/>");
    EXPECT_EQ(endedProgramCount, 1) << "nobody came";

    ASSERT_TRUE(Start("freezes"));
    ASSERT_TRUE(WaitUntil([&] { return CountCommands() == 1; }));
    const pid_t program = std::stoi(last);
    EXPECT_EQ(getpgid(program), program) << "Ctrl-C in the front end is for that alone";
    for (int i = 0; i < 1'000; ++i) {
        link.QueueMessageToProgram("<more>" + std::string(1'000, 'x') + "</more>");
    }
    link.Stop("<leave/>");
    EXPECT_EQ(endedProgramCount, 2);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 8s);
    EXPECT_TRUE(WaitUntil([&] { return !OsProcessIsAlive(std::stoul(last)); }))
        << "nobody could tell it that it isn't needed any more";
}

} // namespace
