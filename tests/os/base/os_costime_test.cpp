#include "os/base/os_costime.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>

#include "tests/support/wait_until.h"

namespace {

const OsTimeRecord s_moment = {2024, 1, 2, 2, 3, 4, 5, 6}; // Tuesday, 2024-01-02 03:04:05.006

TEST(Time, IsFormattedAsDigits)
{
    char text[32];
    EXPECT_EQ(OS_STS_FAILED, COsTime::GetStringTime(&s_moment, text, 18));
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetStringTime(&s_moment, text, 19));
    EXPECT_STREQ("20240102030405006", text);
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetStringTimeEx(&s_moment, 7, text, 22));
    EXPECT_STREQ("20240102030405006007", text);
    EXPECT_EQ(OS_STS_FAILED, COsTime::GetStringTimeEx(&s_moment, 7, text, 21));
    EXPECT_EQ(17u, std::strlen(OsTimeDigits(OsSystemTime()).text));
}

TEST(Time, IsConvertedToSecondsAndBack)
{
    int64_t seconds = 0;
    ASSERT_EQ(OS_STS_SUCCESS, COsTime::ConvertSystemToTimet(&s_moment, &seconds));
    EXPECT_EQ(1704164645, seconds);
    OsTimeRecord back{};
    ASSERT_EQ(OS_STS_SUCCESS, COsTime::ConvertTimetToSystem(&seconds, &back));
    back.milliseconds = s_moment.milliseconds;
    EXPECT_EQ(0, std::memcmp(&s_moment, &back, sizeof(back)));

    const int64_t farAway = INT64_MAX;
    EXPECT_EQ(OS_STS_FAILED, COsTime::ConvertTimetToSystem(&farAway, &back));

    // Times after 2038 must work even in the 32-bit build.
    setenv("TZ", "UTC-2", 1);
    tzset();
    ASSERT_EQ(OS_STS_SUCCESS, COsTime::GetLocalTime(&back, 4102444800));
    EXPECT_EQ(2100, back.year);
    EXPECT_EQ(2, back.hour);
}

TEST(Time, CalculatesTheDifferenceOfTwoRecords)
{
    const OsTimeRecord late = {2024, 1, 2, 2, 10, 0, 0, 500};
    const OsTimeRecord early = {2024, 1, 2, 2, 9, 59, 59, 0};
    EXPECT_EQ(1500, COsTime::GetDifference(&late, &early));
    const OsTimeRecord today = {2024, 3, 5, 1, 0, 0, 0, 900};
    const OsTimeRecord yesterday = {2024, 2, 4, 29, 23, 59, 59, 0};
    EXPECT_EQ(1000, COsTime::GetDifference(&today, &yesterday));
    EXPECT_EQ(-1, COsTime::GetDifference(nullptr, &early));
}

TEST(Time, IsParsedFromText)
{
    OsTimeRecord record{};
    EXPECT_EQ(OS_STS_SUCCESS,
              COsTime::GetTimeFromLexiconString("2024/01/02 03:04:05.006", &record));
    record.dayOfWeek = s_moment.dayOfWeek;
    EXPECT_EQ(0, std::memcmp(&s_moment, &record, sizeof(record)));
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetTimeFromLexiconString("2024/01/02 03:04:05", &record));
    EXPECT_EQ(0, record.milliseconds);
    EXPECT_EQ(OS_STS_FAILED, COsTime::GetTimeFromLexiconString("2024-01-02 03:04:05", &record));
    EXPECT_EQ(2024, record.year);
    EXPECT_EQ(0, record.month);
    EXPECT_EQ(OS_STS_FAILED, COsTime::GetTimeFromLexiconString("2024/01/02", &record));
}

TEST(Time, AppliesTheOffsetOfATimeServer)
{
    const struct {
        const char* text;
        int64_t offset;
    } good[] = {{"server 1.2.3.4 offset +12.345s\r\n", 12}, {"-3600.5s", -3600}, {"x .5s ", 0}};
    for (const auto& row : good) {
        std::string text = row.text;
        OsTimeRecord record{};
        int64_t seconds = 0;
        const int64_t before = COsTime::GetTimeStamp();
        ASSERT_EQ(OS_STS_SUCCESS, COsTime::ParseNetworkTime(text.data(), &record)) << row.text;
        ASSERT_EQ(OS_STS_SUCCESS, COsTime::ConvertSystemToTimet(&record, &seconds));
        EXPECT_NEAR(static_cast<double>(before + row.offset), static_cast<double>(seconds), 2);
    }
    OsTimeRecord record{};
    for (std::string text :
         {"s", "12.5", "12.5s", "+12s", "+1x2.5s", "+9999999999999999999.5s", "\r\n"}) {
        EXPECT_EQ(OS_STS_FAILED, COsTime::ParseNetworkTime(text.data(), &record)) << text;
    }
    std::string empty;
    EXPECT_EQ(OS_STS_BADARGUMENT, COsTime::ParseNetworkTime(empty.data(), &record));
}

TEST(Time, CalculatesTheEndOfAWait)
{
    const timespec base = {.tv_sec = 1, .tv_nsec = 600'000'000};
    timespec end{};
    COsTime::CalculateTimeSpec(&end, 1500, &base);
    EXPECT_EQ(3, end.tv_sec);
    EXPECT_EQ(100'000'000, end.tv_nsec);
    COsTime::CalculateTimeSpec(&end, -1, &base);
    EXPECT_EQ(31'536'001, end.tv_sec);
    EXPECT_EQ(0, end.tv_nsec);

    const int64_t start = OsTimeGetPerformanceTick();
    COsTime::Sleep(-5);
    COsTime::Sleep(20);
    EXPECT_GE(OsTimeGetPerformanceDiff(start), 0.019);
}

// Counts down the calls of a timer. When `remainingCalls` reaches 0, OnTimer returns an error
// status, which ends the timer.
struct Countdown {
    std::atomic<int> remainingCalls;
    static EOSSTS OnTimer(void* a_self)
    {
        return --static_cast<Countdown*>(a_self)->remainingCalls == 0 ? OS_STS_FAILED
                                                                      : OS_STS_SUCCESS;
    }
};

TEST(Timer, CallsItsCallbackUntilItIsStopped)
{
    COsTime timer;
    const auto hasEnded = [&timer] { return timer.TimerStatus() == 1; };
    EXPECT_EQ(1, timer.TimerStatus());
    EXPECT_EQ(OS_STS_FAILED, timer.TimerStart(0, &Countdown::OnTimer, nullptr));
    EXPECT_EQ(OS_STS_FAILED, timer.TimerStart(1, nullptr, nullptr));

    for (int round = 0; round < 2; ++round) { // a timer that ended can start again
        Countdown three{3};
        ASSERT_EQ(OS_STS_SUCCESS, timer.TimerStart(2, &Countdown::OnTimer, &three));
        EXPECT_TRUE(WaitUntil(hasEnded));
        EXPECT_EQ(0, three.remainingCalls);
    }

    Countdown never{1};
    ASSERT_EQ(OS_STS_SUCCESS, timer.TimerStart(600'000, &Countdown::OnTimer, &never));
    EXPECT_EQ(2, timer.TimerStatus());
    EXPECT_EQ(&never, timer.TimerGetArg());
    EXPECT_EQ(OS_STS_FAILED, timer.TimerStart(1, &Countdown::OnTimer, &never));
    EXPECT_EQ(OS_STS_SUCCESS, timer.TimerStop());
    EXPECT_TRUE(WaitUntil(hasEnded));
    EXPECT_EQ(1, never.remainingCalls);
    EXPECT_EQ(nullptr, timer.TimerGetArg());
}

} // namespace
