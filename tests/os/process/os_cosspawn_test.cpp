#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <grp.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pwd.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "os/process/os_cosprocess.h"
#include "os/process/os_cosspawn.h"
#include "os/process/os_costhread.h"
#include "tests/support/installed_tree.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

SECOND_PROCESS(ChildWriter)
{
    for (const std::string& text : a_args) {
        if (write(STDOUT_FILENO, text.data(), text.size()) < 0) {
            return 1;
        }
    }
    return 3;
}

// Writes a line with a_args[0] letters to standard error, and then a short line.
SECOND_PROCESS(ChildChatterbox)
{
    const std::string text = std::string(std::stoul(a_args[0]), 'x') + "\nnext\n";
    for (size_t done = 0; done < text.size();) {
        done += static_cast<size_t>(write(STDERR_FILENO, text.data() + done, text.size() - done));
    }
    return 0;
}

SECOND_PROCESS(ChildStubborn)
{
    signal(SIGTERM, SIG_IGN);
    std::puts("ready");
    for (;;) {
        pause();
    }
}

// Ends immediately, but leaves a child process running that keeps the output open.
SECOND_PROCESS(ChildParent)
{
    if (fork() == 0) {
        sleep(5);
    }
    return 0;
}

SECOND_PROCESS(ChildShowsVariable)
{
    const char* value = std::getenv(a_args[0].c_str());
    std::printf("%s\n", value == nullptr ? "(none)" : value);
    return 0;
}

// Starts a program that must end when the thread that has started it ends. Prints the program's
// process id.
SECOND_PROCESS(ChildOfAThread)
{
    const TemporaryRoot tree;
    COsThread child;
    if (child.Spawn(OS_SPAWNFLAGS_ENDSWITHTHREAD, "/bin/sleep", "sleep", "60", nullptr) !=
        OS_STS_SUCCESS) {
        return 1;
    }
    std::printf("%llu\n", static_cast<unsigned long long>(child.SpawnProcessId()));
    return std::getchar();
}

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr const char* s_self = "/proc/self/exe";

class Child : public testing::Test {
protected:
    template <class... Args>
    EOSSTS Spawn(unsigned a_flags, const char* a_role, Args... a_args)
    {
        return m_child.Spawn(a_flags, s_self, "scancore_tests", "--role", a_role, a_args...,
                             static_cast<char*>(nullptr));
    }
    EOSSTS ReadLine(int a_milliseconds = 10'000, unsigned a_size = 512)
    {
        unsigned char buffer[512];
        unsigned length = 0;
        const EOSSTS status = m_child.SpawnReadLine(buffer, a_size, &length, a_milliseconds);
        m_line = reinterpret_cast<const char*>(buffer);
        EXPECT_TRUE(status != OS_STS_SUCCESS || m_line.size() == length);
        return status;
    }

    TemporaryRoot m_tree;
    COsThread m_child;
    std::string m_line;
};

TEST_F(Child, OutputAndExitCodeCanBeRead)
{
    EXPECT_EQ(OS_STS_FAILED, ReadLine());
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildWriter", "a\n", "b"));
    EXPECT_EQ(OS_STS_FAILED, ReadLine(10'000, 1));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    EXPECT_EQ("a\n", m_line);
    EXPECT_EQ(OS_STS_PEERDIED, ReadLine(-1));
    EXPECT_EQ(OS_STS_SUCCESS, m_child.SpawnWait(10'000));
    EXPECT_EQ(0u, m_child.SpawnProcessId());
    EXPECT_EQ(3, m_child.SpawnExitCode());
}

TEST_F(Child, LongLinesAreTruncated)
{
    for (const char* length : {"15", "600", "200000"}) { // number of letters in the line
        ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildChatterbox", length));
        EXPECT_EQ(OS_STS_NOROOM, ReadLine(10'000, 16));
        EXPECT_EQ(std::string(15, 'x'), m_line);
        EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
        EXPECT_EQ("next\n", m_line);
        EXPECT_EQ(OS_STS_SUCCESS, m_child.SpawnWait(10'000));
    }
}

TEST_F(Child, ACancelEndsOnlyOneRead)
{
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildStubborn"));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    std::thread canceller([this] {
        std::this_thread::sleep_for(milliseconds(50));
        m_child.SpawnReadCancel();
    });
    EXPECT_EQ(OS_STS_CANCELLED, ReadLine(-1));
    canceller.join();
    EXPECT_EQ(OS_STS_TIMEOUT, ReadLine(10));

    m_child.SpawnStop(0);
    m_child.SpawnReadCancel();
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildStubborn"));
    EXPECT_EQ(OS_STS_CANCELLED, ReadLine(-1));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    m_child.SpawnStop(0);
}

TEST_F(Child, CanEndWithItsThread)
{
    SecondProcess parent("ChildOfAThread");
    const uint64_t child = std::stoull(parent.ReadLine());
    EXPECT_TRUE(OsProcessIsAlive(child));
    parent.Kill();
    parent.WaitForExit();
    EXPECT_TRUE(WaitUntil([&] { return !OsProcessIsAlive(child); }));
    EXPECT_EQ(OS_STS_FAILED, m_child.Spawn(OS_SPAWNFLAGS_ENDSWITHTHREAD, "/etc/hostname", "x",
                                           static_cast<char*>(nullptr)));
}

TEST_F(Child, SurvivesALackOfMemory)
{
    int good = 0;
    do {
        const FailingAllocations scarce(good, 1);
        COsThread child;
        std::ignore = child.Spawn(0, "/bin/true", "a name that is too long for a string itself",
                                  static_cast<char*>(nullptr));
        ++good;
    } while (FailingAllocations::HasFailed());
}

TEST_F(Child, StopKillsItAfterTheTimeOut)
{
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildStubborn"));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    // An object can run only one process at a time.
    EXPECT_EQ(OS_STS_FAILED, Spawn(0, "ChildWriter"));
    EXPECT_EQ(OS_STS_TIMEOUT, m_child.SpawnWait(0));
    const uint64_t pid = m_child.SpawnProcessId();
    EXPECT_TRUE(COsThread::IsProcessRunning(pid, false));

    const auto begin = Clock::now();
    m_child.SpawnStop(100);
    EXPECT_GE(Clock::now() - begin, milliseconds(100));
    EXPECT_LT(Clock::now() - begin, milliseconds(5'000));
    EXPECT_FALSE(m_child.SpawnIsRunning());
    EXPECT_FALSE(OsProcessIsAlive(pid));
    EXPECT_EQ(128 + SIGKILL, m_child.SpawnExitCode());
}

TEST_F(Child, IsReportedAsJustEndedOnlyOnce)
{
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(0, "ChildStubborn"));
    const uint64_t pid = m_child.SpawnProcessId();
    kill(static_cast<pid_t>(pid), SIGKILL);
    EXPECT_TRUE(WaitUntil([pid] { return !OsProcessIsAlive(pid); }));
    m_child.SpawnStop(0);
    EXPECT_FALSE(COsThread::IsProcessRunning(pid, true));
}

TEST_F(Child, EndIsDetectedEvenIfItsOutputStaysOpen)
{
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildParent"));
    const auto begin = Clock::now();
    EXPECT_EQ(OS_STS_PEERDIED, ReadLine(-1));
    EXPECT_LT(Clock::now() - begin, milliseconds(10'000));
}

TEST_F(Child, MissingAndInvalidProgramsAreRefused)
{
    EXPECT_EQ(OS_STS_FAILED, m_child.Spawn(0, "/nowhere/program", "program", nullptr));
    EXPECT_EQ(OS_STS_FAILED, m_child.Spawn(0, nullptr, "program", nullptr));
    TemporaryRoot::Write(m_tree.Path("text"), "no program");
    EXPECT_EQ(OS_STS_FAILED, m_child.Spawn(0, m_tree.Path("text").c_str(), "text", nullptr));
    EXPECT_EQ(0u, m_child.SpawnProcessId());
}

TEST_F(Child, HasASeparateEnvironment)
{
    setenv("TAV_TEST", "inherited", 1);
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES, "ChildShowsVariable", "TAV_TEST"));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    EXPECT_EQ("inherited\n", m_line);
    EXPECT_EQ(OS_STS_SUCCESS, m_child.SpawnWait(10'000));

    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_PIPES | OS_SPAWNFLAGS_ALTSEARCH,
                                    "ChildShowsVariable", "LD_LIBRARY_PATH"));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    EXPECT_EQ("/proc/self\n", m_line);
    EXPECT_EQ(nullptr, std::getenv("LD_LIBRARY_PATH"));
}

// If the host process has closed its standard input, the new pipe has descriptor 0.
TEST_F(Child, HasAnInputEvenIfTheHostProcessHasNone)
{
    close(STDIN_FILENO);
    ASSERT_EQ(OS_STS_SUCCESS,
              m_child.Spawn(OS_SPAWNFLAGS_PIPES | OS_SPAWNFLAGS_ENDSWITHTHREAD, "/bin/readlink",
                            "readlink", "/proc/self/fd/0", nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, ReadLine());
    EXPECT_TRUE(m_line.starts_with("pipe:")) << m_line;
}

// A service must not keep files of the host process open. Otherwise locks and ports would remain in
// use when the host process has ended.
TEST_F(Child, AServiceInheritsNoFiles)
{
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(OS_SPAWNFLAGS_SERVICE, "ChildStubborn"));
    close(ends[1]);
    pollfd hasClosed = {ends[0], POLLIN, 0};
    EXPECT_EQ(1, poll(&hasClosed, 1, 10'000));
    close(ends[0]);
    m_child.SpawnStop(0);
}

// Some computers hide the processes of other users. The library must still detect whether such a
// process is running.
TEST_F(Child, IsDetectedIfProcessesAreHidden)
{
    if (unshare(CLONE_NEWNS) != 0 ||
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("proc", "/proc", "proc", 0, "hidepid=2") != 0) {
        GTEST_SKIP() << "needs a /proc of its own";
    }
    ASSERT_EQ(OS_STS_SUCCESS, Spawn(0, "ChildStubborn"));
    const OsProcessIdentity ended = OsProcessGetIdentity(m_child.SpawnProcessId());
    m_child.SpawnStop(0);
    const OsProcessIdentity mark = OsProcessGetIdentity(COsThread::GetProcessId());
    const pid_t stranger = fork();
    if (stranger == 0) {
        const bool isStranger = setgroups(0, nullptr) == 0 && setgid(1) == 0 && setuid(1) == 0;
        _exit(isStranger && OsProcessIsRunning(mark) && !OsProcessIsRunning(ended) ? 0 : 1);
    }
    int status = 0;
    EXPECT_EQ(stranger, waitpid(stranger, &status, 0));
    EXPECT_EQ(0, status);
}

TEST_F(Child, CanRunLongerThanItsObjectExists)
{
    // The name must be unique on this computer, even if this test runs twice at the same time.
    const std::string name = "lonelychild" + std::to_string(getpid());
    const std::string names = "/bin/absent" + name + "|/usr/L" + name.substr(1);
    uint64_t pid = 0;
    {
        COsThread starter;
        ASSERT_EQ(OS_STS_SUCCESS, starter.Spawn(0, s_self, "scancore_tests", "--role",
                                                "ChildStubborn", name.c_str(), nullptr));
        pid = starter.SpawnProcessId();
    }
    EXPECT_TRUE(OsProcessIsAlive(pid));
    uint64_t found = 0;
    const std::string user = getpwuid(geteuid())->pw_name;
    // The arguments of a program become visible a moment after its start.
    EXPECT_TRUE(WaitUntil([&] {
        return COsThread::FindProcessByName(names.c_str(), 0, &found, 1, user.c_str()) ==
               OS_STS_SUCCESS;
    }));
    EXPECT_EQ(pid, found);
    const char* const stranger = user == "root" ? "nobody" : "root";
    EXPECT_EQ(OS_STS_FAILED, COsThread::FindProcessByName(name.c_str(), 0, &found, 1, stranger));
    EXPECT_NEAR(static_cast<double>(std::time(nullptr)),
                static_cast<double>(COsThread::GetProcessStartTime(pid)), 30);

    kill(static_cast<pid_t>(pid), SIGKILL);
    EXPECT_TRUE(WaitUntil([pid] { return !OsProcessIsAlive(pid); }));
    EXPECT_EQ(0, COsThread::GetProcessStartTime(pid));
    EXPECT_EQ(OS_STS_FAILED, COsThread::FindProcessByName(name.c_str(), 0, &found, 1, nullptr));
    OsProcessReapEndedChildren();
    EXPECT_EQ(-1, waitpid(static_cast<pid_t>(pid), nullptr, WNOHANG));
}

TEST_F(Child, LeavesExitStatusOfTheHostsChildren)
{
    const pid_t pid = fork();
    if (pid == 0) {
        _exit(7);
    }
    EXPECT_TRUE(WaitUntil(
        [pid] { return !COsThread::IsProcessRunning(static_cast<uint64_t>(pid), false); }));
    EXPECT_FALSE(OsProcessIsAlive(static_cast<uint64_t>(pid)));
    OsProcessReapEndedChildren();
    int status = 0;
    EXPECT_EQ(pid, waitpid(pid, &status, 0));
    EXPECT_EQ(7, WEXITSTATUS(status));
}

} // namespace
