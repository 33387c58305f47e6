/*
 * Checks how COsCfg reads and changes environment variables and hands start arguments on through
 * them. The first tests cover truncation, parsing and changes while other threads call getenv. The
 * others follow the arguments: a call of OsCfgServicesArgumentsGet takes them from a variable and
 * stores them, and from there they reach child processes or are published again while a library
 * loads. The variables belong to the whole process, so values set by one test are still there for
 * the next unless something removes them.
 */
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/start/os_services.h"
#include "tests/support/wait_until.h"

namespace {

using testing::Contains;
using testing::Not;
using testing::StartsWith;

TEST(Environment, TruncatesValuesThatDoNotFit)
{
    // The buffer below has 8 bytes, which is room for seven characters and the terminator.
    // "12345678" is therefore cut to "1234567" and reported as OS_STS_NOROOM, whether it comes
    // from the variable or from the fallback. An empty variable counts as unset.
    const struct {
        const char* variable; // null: the variable isn't set
        const char* fallback;
        EOSSTS status;
        const char* value;
    } cases[] = {
        {"1234567", "x", OS_STS_SUCCESS, "1234567"},
        {"12345678", "x", OS_STS_NOROOM, "1234567"},
        {"", "x", OS_STS_SUCCESS, "x"},
        {nullptr, "x", OS_STS_SUCCESS, "x"},
        {nullptr, nullptr, OS_STS_SUCCESS, ""},
        {nullptr, "12345678", OS_STS_NOROOM, "1234567"},
    };
    for (const auto& [variable, fallback, status, expected] : cases) {
        SCOPED_TRACE(variable == nullptr ? "(unset)" : variable);
        // A null value removes the variable. This must also succeed if it is already unset, as in
        // the last two cases.
        EXPECT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv("TAV_TEST", variable));
        // The old content shows up in the comparison if GetEnv returns without writing to the
        // buffer.
        char value[8] = "garbage";
        EXPECT_EQ(status, COsCfg::GetEnv("TAV_TEST", fallback, sizeof value, value));
        EXPECT_STREQ(expected, value);
    }
    char value[8];
    EXPECT_EQ(OS_STS_BADARGUMENT, COsCfg::GetEnv("", "x", sizeof value, value));
    // A buffer of one byte could hold only the terminator, so it is refused instead of truncating
    // to nothing.
    EXPECT_EQ(OS_STS_BADARGUMENT, COsCfg::GetEnv("TAV_TEST", "x", 1, value));
    EXPECT_EQ(OS_STS_BADARGUMENT, COsCfg::SetEnv("", "x"));
}

TEST(Environment, ReadsNumbersAndSwitches)
{
    // Only an empty text gives the default, 42 or true. Text that isn't a number gives 0, even if
    // it is a valid switch such as "TRUE".
    const struct {
        const char* text;
        long number;
        bool isOn;
    } cases[] = {{"0x1000", 4096, true}, {"-5", -5, true},    {"TRUE", 0, true}, {"0", 0, false},
                 {"1", 1, true},         {"False", 0, false}, {"", 42, true},    {"yes", 0, true}};
    for (const auto& [text, number, isOn] : cases) {
        SCOPED_TRACE(text);
        setenv("TAV_TEST", text, 1);
        EXPECT_EQ(number, COsCfg::GetEnvLong("TAV_TEST", 42));
        EXPECT_EQ(isOn, COsCfg::GetEnvBool("TAV_TEST", true));
    }
}

const char* s_arguments = "<arguments>\n\t<logpath>/tmp/log</logpath>\n</arguments>";

// A std::string can't be made from the null pointer that getenv returns for an unset variable.
// Unset and empty variables both give "" here.
std::string GetEnvironmentValue(const char* a_name)
{
    const char* value = getenv(a_name);
    return value == nullptr ? "" : value;
}

// Other threads may read the environment at any time, for example in localtime.
TEST(Environment, CanGrowWhileOtherThreadsReadIt)
{
    std::atomic<bool> isOver = false;
    std::vector<std::jthread> readers;
    // The readers look for a name that is never set, so each search has to go through the whole
    // environment while it changes.
    for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&] {
            while (!isOver) {
                EXPECT_EQ(nullptr, getenv("SCANCORE_NOBODY"));
            }
        });
    }
    // Each round adds a variable, replaces its value and, for even numbers, removes it again. The
    // odd ones stay, so the environment grows by 1,000 variables and has to be enlarged while it
    // is being read.
    for (int i = 0; i < 2'000; ++i) {
        const std::string name = "SCANCORE_" + std::to_string(i);
        ASSERT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv(name.c_str(), "first"));
        ASSERT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv(name.c_str(), name.c_str()));
        ASSERT_EQ(name, getenv(name.c_str()));
        if (i % 2 == 0) {
            ASSERT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv(name.c_str(), nullptr));
        }
    }
    isOver = true;
    EXPECT_STREQ("SCANCORE_1", getenv("SCANCORE_1"));
    EXPECT_EQ(nullptr, getenv("SCANCORE_0"));
}

TEST(Environment, KeepsVariablesAfterADeletedOne)
{
    const auto name = [](int a_i) { return "SCANCORE_" + std::to_string(a_i); };
    constexpr int count = 2'000;
    for (int i = 0; i < count; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv(name(i).c_str(), "goes"));
    }
    // This variable is set after the 2,000 others. If a removal moved the later entries forward to
    // close the gap, a reader searching at that moment could miss it.
    ASSERT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv("SCANCORE_LAST", "stays"));
    std::atomic<bool> isOver = false;
    std::jthread reader([&] {
        while (!isOver) {
            ASSERT_STREQ("stays", getenv("SCANCORE_LAST"));
        }
    });
    for (int i = 0; i < count; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, COsCfg::SetEnv(name(i).c_str(), nullptr));
    }
    isOver = true;
}

TEST(InheritedArguments, ArePassedToChildProcesses)
{
    setenv("TAV_OSSERVICESARGUMENTS", s_arguments, 1);
    // Without a buffer, the call only stores the arguments. The variable is then removed, so the
    // child can get them only from the stored copy.
    COsCfg::OsCfgServicesArgumentsGet(nullptr, 0, false);
    unsetenv("TAV_OSSERVICESARGUMENTS");
    setenv("TAV_TEST", "ours", 1);

    // The passed entries replace variables of the same name in the returned list only. The
    // environment of this process keeps "ours".
    const std::vector<std::string> child =
        COsCfg::ChildEnvironment({"TAV_TEST=theirs", "TAV_OTHER=new"});
    EXPECT_THAT(child, Contains(std::string("TAV_OSSERVICESARGUMENTS=") + s_arguments));
    EXPECT_THAT(child, Contains("TAV_TEST=theirs"));
    EXPECT_THAT(child, Contains("TAV_OTHER=new"));
    EXPECT_THAT(child, Not(Contains("TAV_TEST=ours")));
    EXPECT_EQ("", GetEnvironmentValue("TAV_OSSERVICESARGUMENTS"));
    EXPECT_EQ("ours", GetEnvironmentValue("TAV_TEST"));

    COsCfg::OsCfgServicesArgumentsClear(1);
    EXPECT_THAT(COsCfg::ChildEnvironment(), Not(Contains(StartsWith("TAV_OSSERVICESARGUMENTS"))));
}

TEST(InheritedArguments, AreIgnoredIfIncomplete)
{
    char text[128] = "garbage";
    // The closing tag is missing, so the text is rejected and the buffer is emptied. Below, the
    // complete text in the second variable is used although this one was cut.
    setenv("TAV_OSSERVICESARGUMENTS", "<arguments> cut", 1);
    COsCfg::OsCfgServicesArgumentsGet(text, sizeof text, false);
    EXPECT_STREQ("", text);
    setenv("TAV_OSSERVICESARGUMENTSUNICODE", s_arguments, 1);
    COsCfg::OsCfgServicesArgumentsGet(text, sizeof text, false);
    EXPECT_STREQ(s_arguments, text);

    setenv("TAV_OSSERVICESARGUMENTSDISABLED", "1", 1);
    COsCfg::OsCfgServicesArgumentsGet(text, sizeof text, false);
    EXPECT_STREQ("", text);
    // The call also uses up the switch: afterwards the variable has no value.
    EXPECT_EQ("", GetEnvironmentValue("TAV_OSSERVICESARGUMENTSDISABLED"));
}

// The drivers in a process share its environment variables, through which they pass arguments to
// the libraries that they load. A thread must get its own arguments, even if other threads have
// changed the variables since.
TEST(InheritedArguments, AreStoredSeparatelyForEachThread)
{
    // Passing true publishes the arguments of the calling thread and takes the lock, and false
    // releases it. The calls must be paired on the same thread.
    const auto publish = [] {
        COsCfg::OsCfgServicesArgumentsSetAndLock(true);
        COsCfg::OsCfgServicesArgumentsSetAndLock(false);
    };
    const auto get = [] {
        char text[128];
        COsCfg::OsCfgServicesArgumentsGet(text, sizeof text, false);
        return std::string(text);
    };
    setenv("TAV_OSSERVICESARGUMENTS", s_arguments, 1);
    COsCfg::OsCfgServicesArgumentsGet(nullptr, 0, false);
    publish();
    const std::string others = "<arguments>others</arguments>";
    setenv("TAV_OSSERVICESARGUMENTSUNICODE", others.c_str(), 1);
    setenv("TAV_OSSERVICESARGUMENTS", others.c_str(), 1);
    EXPECT_EQ(s_arguments, get());

    // The variables of ended threads are removed.
    for (int i = 0; i < 10; ++i) {
        // Each thread ends before the next one starts. If its variables stayed behind, the count
        // below would grow with each thread instead of settling at 4.
        std::thread(publish).join();
    }
    const auto count = [] {
        int variables = 0;
        for (const OsCfgEnvRow* row = COsCfg::GetEnvList(); row->name != nullptr; ++row) {
            variables += std::string_view(row->name).starts_with("TAV_OSSERVICESARGUMENTS");
        }
        return variables;
    };
    EXPECT_TRUE(WaitUntil([&] {
        publish();
        return count() == 4;
    }));

    setenv("TAV_OSSERVICESARGUMENTSUNICODE", others.c_str(), 1);
    COsCfg::OsCfgServicesArgumentsClear(OS_CFGCLEAR_VARIABLES);
    // After the clear, this thread no longer gets its own arguments but the ones in the shared
    // variables, so the clear must leave those usable.
    EXPECT_EQ(others, get());
}

// The arguments are only in the environment variables while a library is being loaded, because the
// library reads them there. This library may load further libraries, so the same thread can publish
// its arguments again. Other threads have to wait until the loading has ended.
TEST(InheritedArguments, ArePublishedWhileALibraryLoads)
{
    setenv("TAV_OSSERVICESARGUMENTS", s_arguments, 1);
    COsCfg::OsCfgServicesArgumentsGet(nullptr, 0, false);
    unsetenv("TAV_OSSERVICESARGUMENTS");

    COsCfg::OsCfgServicesArgumentsSetAndLock(true);
    // The same thread enters a second time. With a lock that isn't recursive, the test would hang
    // here.
    COsCfg::OsCfgServicesArgumentsSetAndLock(true);
    char text[128];
    COsCfg::OsCfgServicesArgumentsGet(text, sizeof text, false);
    EXPECT_STREQ(s_arguments, text);
    // This ends only the inner level. The other thread must stay blocked until the outer level is
    // released too, and that has to happen before join(), which would otherwise wait forever.
    COsCfg::OsCfgServicesArgumentsSetAndLock(false);

    std::atomic<bool> hasEntered = false;
    std::thread other([&] {
        COsCfg::OsCfgServicesArgumentsSetAndLock(true);
        hasEntered = true;
        COsCfg::OsCfgServicesArgumentsSetAndLock(false);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_FALSE(hasEntered);
    COsCfg::OsCfgServicesArgumentsSetAndLock(false);
    other.join();
    EXPECT_TRUE(hasEntered);
}

} // namespace
