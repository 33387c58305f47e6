#include "os/base/os_coslog.h"

#include <cerrno>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <mutex>
#include <set>
#include <sstream>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_fd.h"
#include "os/process/os_costhread.h"
#include "tests/support/installed_tree.h"
#include "tests/support/scarce_memory.h"

namespace {

using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

class LogTest : public testing::Test {
protected:
    void TearDown() override { delete g_poslog; }

    void Start(unsigned a_level = 0, const char* a_filter = nullptr)
    {
        delete g_poslog;
        g_poslog = new COsLog("test", m_path.c_str(), a_level, a_filter);
    }
    static void Write(const char* a_text, unsigned a_flag = OS_LOGFLAG_EXCHANGE,
                      const char* a_file = "test.cpp")
    {
        g_poslog->Message(a_file, 1, a_flag, "%s", a_text);
    }
    std::string Log() const { return TemporaryRoot::Read(m_path); }

    TemporaryRoot m_tree;
    std::string m_path = m_tree.Path("tav.log");
};

TEST_F(LogTest, ShowsSingleBits)
{
    Start();
    const unsigned char bytes[] = {0x40, 0x83};
    EXPECT_EQ(0, COsMem::DisplayBits(bytes, sizeof bytes, 0, 0, false));
    EXPECT_THAT(Log(), HasSubstr("dspbits>>> 01000000 10000011"));
}

TEST_F(LogTest, LinesContainTheirSourceAndErrnoIsPreserved)
{
    Start();
    errno = ENOENT;
    g_poslog->Message("/a/folder/OS_CosFile.cpp", 123, OS_LOGFLAG_ERROR, "failed...<%s>", "x");
    EXPECT_EQ(ENOENT, errno);
    EXPECT_THAT(Log(), ContainsRegex("\r\n00004 [0-9]{9} os_cosfile {22}   123     2 T[0-9]+ S9 VE "
                                     "failed...<x>\r\n$"));
}

TEST_F(LogTest, ANewLogBeginsWithSystemInformation)
{
    TemporaryRoot::Write(m_path, "old\n");
    Start();
    Write("first");
    EXPECT_THAT(
        Log(),
        ContainsRegex("^00000 .* ### \\([0-9/]{10} .*\\) Debug=0 DebugFilter=<> Version=~.*\r\n"
                      "00001 .* ### systemInfo <arch:.*>\r\n"
                      "00002 .* ### osInfo <Os:.* Kernel:.*>\r\n"
                      "00003 .* ### dllInfo <.*/scancore_tests_inside.so> .*versionsimple=.*\r\n"
                      "00004 .* first\r\n$"));

    g_poslog->Setup(m_path.c_str(), 2, nullptr, nullptr);
    Write("same file");
    EXPECT_THAT(Log(), HasSubstr("\r\n00005 "));
    m_path = m_tree.Path("other.log");
    TemporaryRoot::Write(m_path, "old\n");
    g_poslog->Setup(m_path.c_str(), 2, nullptr, nullptr);
    Write("preserved");
    EXPECT_THAT(Log(), testing::StartsWith("old\n00000 "));
}

TEST_F(LogTest, LevelAndFilterSelectTheMessages)
{
    const struct {
        unsigned level;
        const char* filter;
        unsigned flag;
        const char* source;
        bool isKept;
    } rows[] = {
        {0, nullptr, 2, "a.cpp", true},
        {0, nullptr, 32, "a.cpp", false},
        {0x400, nullptr, 32, "a.cpp", true},
        {0xC00, nullptr, 32, "a.cpp", true},
        {0x800, nullptr, 2, "a.cpp", false},
        {0x800, nullptr, 128, "a.cpp", true},
        {0x800, nullptr, 64, "a.cpp", true},
        {0x10, nullptr, 8, "a.cpp", true},
        {0x50, nullptr, 256, "a.cpp", false},
        {0x40, nullptr, 256, "a.cpp", true},
        {0x40, nullptr, 0x1100, "a.cpp", true},
        {0x40, nullptr, 128, "a.cpp", false},
        {0x40, nullptr, 1, "a.cpp", true},
        {0, "xml ~GUI", 2, "img_cimgmirel.cpp", true},
        {0, "xml ~GUI", 2, "/x/twn_ctwngui.cpp", false},
        {0, "xml ~GUI", 2, "os_cosfile.cpp", false},
        {0, "xml ~GUI", 1, "os_cosfile.cpp", true},
        {0, "xml ~GUI", 64, "os_cosfile.cpp", false},
        {0, "~cos", 2, "os_cosfile.cpp", false},
        {0, "~cos", 2, "db_core.cpp", true},
    };
    for (const auto& row : rows) {
        unlink(m_path.c_str());
        Start();
        g_poslog->EnableAssert(0);
        g_poslog->Setup(m_path.c_str(), row.level, row.filter, nullptr);
        Write("the line", row.flag, row.source);
        EXPECT_EQ(row.isKept, Log().ends_with(" the line\r\n"))
            << row.level << " " << row.flag << " " << row.source;
    }
}

TEST_F(LogTest, WritesLongTextsToOneLine)
{
    Start();
    Write("first");
    for (const size_t size : {4000U, 4096U, 100'000U, 1'048'000U}) {
        const std::string text(size, 'x');
        Write(text.c_str());
        EXPECT_TRUE(Log().ends_with(" VP " + text + "\r\n")) << size;
    }
    Write(std::string(1024 * 1024, 'x').c_str());
    EXPECT_TRUE(Log().ends_with(" VP\r\n"));
}

// All users can read the log.
TEST_F(LogTest, HidesSecretsInTasks)
{
    const std::string key = "<task><forceset><tag>PfxPassword00</tag><text>";
    const std::string profile =
        "<force><text>********</text><tag>EncryptionProfile00</tag></force>";
    const std::string open = "<forceset><tag>Debug</tag><text>1</text></forceset>";
    const std::string longText(5000, 'x');
    const struct {
        std::string text;
        std::string logged;
    } rows[] = {
        {key + "secret</text></forceset></task>", key + "********</text></forceset></task>"},
        {key + "sec", key + "********"},
        {open +
             "<force><text><![CDATA[<name>a</name><passwordUser>secret</passwordUser>]]></text>"
             "<tag>EncryptionProfile00</tag></force>" +
             open,
         open + profile + open},
        {longText + "<a><securitypin>1</securitypin><b>2</b></a><securitypin>3</securitypin>",
         longText + "<a><securitypin>********</securitypin><b>2</b></a>"
                    "<securitypin>********</securitypin>"},
    };
    Start();
    for (const auto& row : rows) {
        Write(row.text.c_str());
        EXPECT_THAT(Log(), EndsWith(" VP " + row.logged + "\r\n"));
    }
}

TEST_F(LogTest, CanOmitCountersForComparison)
{
    Start(0x20);
    errno = 5;
    Write("line");
    EXPECT_THAT(Log(), ContainsRegex("\r\n00000 000000000 test  *1     0 T.* line"));
}

TEST_F(LogTest, WritesNothingUntilItsFolderExists)
{
    m_path = m_tree.Path("logs/deep/tav.log");
    Start();
    Write("lost");
    EXPECT_FALSE(std::filesystem::exists(m_tree.Path("logs")));
    std::filesystem::create_directories(m_tree.Path("logs/deep"));
    Write("kept");
    EXPECT_THAT(Log(), testing::StartsWith("00000 "));
    EXPECT_THAT(Log(), EndsWith("kept\r\n"));
    EXPECT_THAT(Log(), Not(HasSubstr("lost")));
    // If the log folder existed before and was deleted, the log creates it again.
    std::filesystem::remove_all(m_tree.Path("logs"));
    Write("again");
    EXPECT_THAT(Log(), EndsWith("again\r\n"));
}

TEST_F(LogTest, ALackOfMemoryLosesOnlySingleLines)
{
    Start();
    {
        const FailingAllocations scarce(0);
        Write("lost");
    }
    Write("kept");
    EXPECT_THAT(Log(), EndsWith(" kept\r\n"));
}

TEST_F(LogTest, UsesAFallbackFileIfTheLogCannotBeOpened)
{
    const char* fallback = "/tmp/tav.log";
    // All processes on this computer use the same fallback file, so tests that run at the same time
    // take turns.
    const OsFd turn(open("/tmp", O_RDONLY));
    ASSERT_EQ(0, flock(turn.Get(), LOCK_EX));
    unlink(fallback);
    ASSERT_EQ(0, symlink(m_tree.Path("victim").c_str(), fallback));
    m_path = m_tree.RootPath();
    Start();
    Write("line");
    EXPECT_FALSE(std::filesystem::exists(m_tree.Path("victim")));
    unlink(fallback);
    Start();
    Write("line");
    EXPECT_THAT(TemporaryRoot::Read(fallback), EndsWith(" line\r\n"));
    unlink(fallback);
}

TEST_F(LogTest, ThePathCanBeginWithAnEnvironmentVariable)
{
    setenv("LOGHOME", (m_tree.RootPath() + "/j.doe").c_str(), 1);
    char name[512];
    const auto pathOf = [&](const char* a_text) {
        COsLog log("test", a_text, 0, nullptr);
        EXPECT_EQ(OS_STS_SUCCESS, log.GetLogFile(name, sizeof(name)));
        return std::string(name);
    };
    EXPECT_EQ(m_tree.Path("j.doe/x_scancore_tests_inside.so.log"), pathOf("@LOGHOME@/x.log"));
    EXPECT_EQ("./x_scancore_tests_inside.so.log", pathOf("@NOTSET@\\x"));
    EXPECT_EQ("/plain/x.log", pathOf("/plain/x.log"));
    EXPECT_EQ("/home/jane@corp.example/x.log", pathOf("/home/jane@corp.example/x.log"));

    Start();
    g_poslog->Setup("@LOGHOME@/x.log", 0, nullptr, nullptr);
    EXPECT_EQ(OS_STS_SUCCESS, g_poslog->GetFilename(name, sizeof(name)));
    EXPECT_EQ(m_tree.Path("j.doe/x.log"), name);
    EXPECT_EQ(OS_STS_BADARGUMENT, g_poslog->GetLogFile(name, std::strlen(name) + 1));
}

TEST_F(LogTest, EachStartCanCreateAFileInTheDebugFolder)
{
    const std::string folder = m_tree.Path("debug/logs");
    setenv("TAV_DEBUGDIR", folder.c_str(), 1);
    Start();
    Write("line");
    unsetenv("TAV_DEBUGDIR");
    char name[512];
    ASSERT_EQ(OS_STS_SUCCESS, g_poslog->GetLogFile(name, sizeof(name)));
    EXPECT_THAT(name, ContainsRegex("/debug/logs/20[0-9]{15}[.]log$"));
    EXPECT_THAT(TemporaryRoot::Read(name), EndsWith(" line\r\n"));
    EXPECT_FALSE(std::filesystem::exists(m_path));
}

TEST_F(LogTest, ThreadsWriteCompleteLinesWithUniqueNumbers)
{
    constexpr int threads = 8;
    constexpr int lines = 500;
    Start();
    std::vector<std::thread> writers;
    for (int i = 0; i < threads; i++) {
        writers.emplace_back([] {
            for (int line = 0; line < lines; line++) {
                Write("some text");
            }
        });
    }
    for (std::thread& writer : writers) {
        writer.join();
    }
    std::istringstream log(Log());
    std::set<std::string> numbers;
    for (std::string line; std::getline(log, line);) {
        if (line.find(" ### ") == std::string::npos) {
            EXPECT_THAT(line, EndsWith(" S9 VP some text\r"));
            EXPECT_EQ(line.find(" VP "), line.rfind(" VP "));
            numbers.insert(line.substr(0, line.find(' ')));
        }
    }
    EXPECT_EQ(size_t{threads * lines}, numbers.size());
}

TEST_F(LogTest, SupportsSixtyFourThreads)
{
    Start();
    std::mutex mutex;
    std::condition_variable change;
    int ready = 0;
    bool mayEnd = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 64; i++) {
        threads.emplace_back([&] {
            Write("one of many");
            std::unique_lock lock(mutex);
            ready++;
            change.notify_all();
            change.wait(lock, [&] { return mayEnd; });
        });
    }
    {
        std::unique_lock lock(mutex);
        change.wait(lock, [&] { return ready == 64; });
        Write("too many");
        mayEnd = true;
        change.notify_all();
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_THAT(Log(), Not(HasSubstr("too many")));
    Write("room again");
    EXPECT_THAT(Log(), HasSubstr("room again"));
}

// A thread that is cancelled while it writes to the log must not leave the log locked.
TEST_F(LogTest, ACancelledThreadLeavesTheLogUsable)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address sanitizer can't follow a cancel";
#endif
    Start();
    const auto writeForEver = [](void*) -> void* {
        const std::string text(10'000, 'x');
        for (;;) {
            Write(text.c_str());
            OsExitThreadIfCancelled();
        }
    };
    COsThread thread;
    for (int i = 0; i < 50; i++) {
        ASSERT_EQ(OS_STS_SUCCESS, thread.Start("writes", writeForEver, nullptr));
        EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 0));
    }
    Write(std::string(10'000, 'y').c_str());
    EXPECT_THAT(Log(), EndsWith("yyy\r\n"));
}

} // namespace
