// The functions of COsTime for calendar time. os_costimer.cpp contains the timers.

#include "os/base/os_costime.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <tuple>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"

namespace {

constexpr int64_t s_nanosecondsPerSecond = 1'000'000'000;
constexpr int s_secondsPerYear = 365 * 24 * 60 * 60;

bool LogIfNull(const OsTimeRecord* a_record)
{
    if (a_record == nullptr) {
        OS_LOG_ERROR("a_ptimerecord is NULL...");
    }
    return a_record == nullptr;
}

timespec GetRealTime()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return now;
}

OsTimeRecord ConvertToRecord(const tm& a_tm, long a_nanoseconds)
{
    return {.year = static_cast<uint16_t>(a_tm.tm_year + 1900),
            .month = static_cast<uint16_t>(a_tm.tm_mon + 1),
            .dayOfWeek = static_cast<uint16_t>(a_tm.tm_wday),
            .day = static_cast<uint16_t>(a_tm.tm_mday),
            .hour = static_cast<uint16_t>(a_tm.tm_hour),
            .minute = static_cast<uint16_t>(a_tm.tm_min),
            .second = static_cast<uint16_t>(a_tm.tm_sec),
            .milliseconds = static_cast<uint16_t>(a_nanoseconds / 1'000'000)};
}

OsTimeRecord ConvertToLocal(const timespec& a_time)
{
    tm local{};
    localtime_r(&a_time.tv_sec, &local);
    return ConvertToRecord(local, a_time.tv_nsec);
}

tm ConvertToTm(const OsTimeRecord& a_record, int a_yearsSince1900)
{
    tm result{};
    result.tm_year = a_yearsSince1900;
    result.tm_mon = a_record.month - 1;
    result.tm_mday = a_record.day;
    result.tm_hour = a_record.hour;
    result.tm_min = a_record.minute;
    result.tm_sec = a_record.second;
    result.tm_isdst = -1; // mktime() determines whether daylight saving time applies
    return result;
}

// Converts local time to seconds since 1970. Old records contain the year as the number of years
// since 1900.
int64_t ConvertLocalToSeconds(const OsTimeRecord& a_record)
{
    tm local = ConvertToTm(a_record, a_record.year > 1900 ? a_record.year - 1900 : a_record.year);
    return mktime(&local);
}

bool IsSameDay(const OsTimeRecord& a_first, const OsTimeRecord& a_second)
{
    return a_first.year == a_second.year && a_first.month == a_second.month &&
           a_first.day == a_second.day;
}

int64_t GetMillisecondOfDay(const OsTimeRecord& a_record)
{
    return ((a_record.hour * 60 + a_record.minute) * 60 + a_record.second) * int64_t{1000} +
           a_record.milliseconds;
}

EOSSTS WriteTimeDigits(const OsTimeRecord* a_record, const char* a_suffix, char* a_buffer,
                       int a_size, int a_minimumSize)
{
    if (LogIfNull(a_record)) {
        return OS_STS_BADARGUMENT;
    }
    if (a_buffer == nullptr) {
        OS_LOG_SEVERE("a_szTime is null...");
        return OS_STS_FAILED;
    }
    if (a_size < a_minimumSize) {
        OS_LOG_SEVERE("a_lTimeSize must be at least %d...%d", a_minimumSize - 1, a_size);
        return OS_STS_FAILED;
    }
    std::memset(a_buffer, 0, a_size);
    const int length =
        COsString::SStrPrintf(a_buffer, a_size, "%04d%02d%02d%02d%02d%02d%03d%s", a_record->year,
                              a_record->month, a_record->day, a_record->hour, a_record->minute,
                              a_record->second, a_record->milliseconds, a_suffix);
    return length < 0 ? OS_STS_FAILED : OS_STS_SUCCESS;
}

} // namespace

EOSSTS COsTime::GetSystemTime(OsTimeRecord* a_record, uint64_t* a_reserved)
{
    if (LogIfNull(a_record)) {
        return OS_STS_BADARGUMENT;
    }
    if (a_reserved != nullptr) {
        *a_reserved = 0;
    }
    *a_record = OsSystemTime();
    return OS_STS_SUCCESS;
}

EOSSTS COsTime::GetLocalTime(OsTimeRecord* a_record, int64_t a_seconds, uint64_t* a_reserved)
{
    if (LogIfNull(a_record)) {
        return OS_STS_BADARGUMENT;
    }
    if (a_reserved != nullptr) {
        *a_reserved = 0;
    }
    *a_record =
        a_seconds == 0 ? OsLocalTime() : ConvertToLocal({static_cast<time_t>(a_seconds), 0});
    return OS_STS_SUCCESS;
}

int64_t COsTime::GetTimeStamp() { return time(nullptr); }

EOSSTS COsTime::ConvertTimetToSystem(const int64_t* a_seconds, OsTimeRecord* a_record)
{
    if (LogIfNull(a_record) || a_seconds == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    const time_t seconds = static_cast<time_t>(*a_seconds);
    tm utc{};
    if (gmtime_r(&seconds, &utc) == nullptr || utc.tm_year < -1900 ||
        utc.tm_year > UINT16_MAX - 1900) {
        return OS_STS_FAILED;
    }
    *a_record = ConvertToRecord(utc, 0);
    return OS_STS_SUCCESS;
}

EOSSTS COsTime::ConvertSystemToTimet(const OsTimeRecord* a_record, int64_t* a_seconds)
{
    if (a_record == nullptr || a_seconds == nullptr) {
        OS_LOG_ERROR("a_ptimerecord or a_ptimet are NULL...");
        return OS_STS_BADARGUMENT;
    }
    tm utc = ConvertToTm(*a_record, a_record->year - 1900);
    const time_t seconds = timegm(&utc);
    if (seconds == -1) {
        return OS_STS_FAILED;
    }
    *a_seconds = seconds;
    return OS_STS_SUCCESS;
}

void COsTime::CalculateTimeSpec(timespec* a_out, int a_milliseconds, const timespec* a_base)
{
    *a_out = a_base == nullptr ? GetRealTime() : *a_base;
    if (a_milliseconds == -1) {
        // The value -1 means "no time limit". Waiting for a year comes close enough.
        a_out->tv_sec += s_secondsPerYear;
        a_out->tv_nsec = 0;
        return;
    }
    const int64_t nanoseconds = a_out->tv_nsec + std::max(a_milliseconds, 0) * int64_t{1'000'000};
    a_out->tv_sec += nanoseconds / s_nanosecondsPerSecond;
    a_out->tv_nsec = static_cast<long>(nanoseconds % s_nanosecondsPerSecond);
}

int64_t COsTime::GetDifference(const OsTimeRecord* a_first, const OsTimeRecord* a_second)
{
    if (a_first == nullptr || a_second == nullptr) {
        OS_LOG_SEVERE("argument is null...");
        return -1;
    }
    if (IsSameDay(*a_first, *a_second)) {
        return GetMillisecondOfDay(*a_first) - GetMillisecondOfDay(*a_second);
    }
    return (ConvertLocalToSeconds(*a_first) - ConvertLocalToSeconds(*a_second)) * 1000;
}

EOSSTS COsTime::GetStringTime(const OsTimeRecord* a_record, char* a_buffer, int a_size)
{
    return WriteTimeDigits(a_record, "", a_buffer, a_size, 19);
}

EOSSTS COsTime::GetStringTimeEx(const OsTimeRecord* a_record, uint64_t a_number, char* a_buffer,
                                int a_size)
{
    char number[16];
    COsString::SStrPrintf(number, sizeof(number), "%03u", static_cast<uint32_t>(a_number));
    return WriteTimeDigits(a_record, number, a_buffer, a_size, 22);
}

EOSSTS COsTime::GetTimeFromLexiconString(const char* a_text, OsTimeRecord* a_record)
{
    if (a_text == nullptr || a_record == nullptr) {
        OS_LOG_SEVERE("a_szTime or a_ptimerecord are null...");
        return OS_STS_FAILED;
    }
    const size_t length = std::strlen(a_text);
    if (length != 19 && length != 23) {
        OS_LOG_ERROR("a_lTimeSize not proper length...<%s> %ld", a_text, static_cast<long>(length));
        return OS_STS_FAILED;
    }
    *a_record = {};
    static constexpr struct {
        char separator; // the character before the digits; 0: none
        uint8_t at;
        uint8_t digits;
        uint16_t OsTimeRecord::*field;
    } parts[] = {
        {0, 0, 4, &OsTimeRecord::year},
        {'/', 5, 2, &OsTimeRecord::month},
        {'/', 8, 2, &OsTimeRecord::day},
        {' ', 11, 2, &OsTimeRecord::hour},
        {':', 14, 2, &OsTimeRecord::minute},
        {':', 17, 2, &OsTimeRecord::second},
        {'.', 20, 3, &OsTimeRecord::milliseconds},
    };
    for (const auto& part : parts) {
        if (part.at >= length) {
            break;
        }
        if (part.separator != 0 && a_text[part.at - 1] != part.separator) {
            OS_LOG_ERROR("a_lTimeSize not format...<%s>", a_text);
            return OS_STS_FAILED;
        }
        const std::string digits(a_text + part.at, part.digits);
        a_record->*part.field = static_cast<uint16_t>(std::strtoul(digits.c_str(), nullptr, 10));
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsTime::ParseNetworkTime(char* a_text, OsTimeRecord* a_record)
{
    if (a_text == nullptr || a_text[0] == 0 || LogIfNull(a_record)) {
        return OS_STS_BADARGUMENT;
    }
    const std::string_view text = a_text;
    const size_t unit = text.find_last_not_of("\r\n\t ");
    if (unit == std::string_view::npos || text[unit] != 's') {
        return OS_STS_FAILED;
    }
    const size_t point = text.rfind('.', unit);
    if (point == std::string_view::npos) {
        return OS_STS_FAILED;
    }
    a_text[point] = 0;
    const size_t start = text.substr(0, point).find_last_not_of("0123456789");
    if (start == std::string_view::npos || std::strchr("-+ ", text[start]) == nullptr) {
        return OS_STS_FAILED;
    }
    int64_t seconds = GetTimeStamp();
    if (__builtin_add_overflow(seconds, std::strtoll(a_text + start, nullptr, 10), &seconds)) {
        return OS_STS_FAILED;
    }
    return ConvertTimetToSystem(&seconds, a_record);
}

EOSSTS COsTime::GetNetworkTime(OsTimeRecord* a_record, const char* /*a_server*/)
{
    if (LogIfNull(a_record)) {
        return OS_STS_BADARGUMENT;
    }
    *a_record = {};
    return OS_STS_FAILED; // time servers aren't supported on this platform
}

void COsTime::Sleep(int a_milliseconds, const char* /*a_file*/, int /*a_line*/)
{
    if (a_milliseconds < 0) {
        return;
    }
    timespec rest{.tv_sec = a_milliseconds / 1000,
                  .tv_nsec = a_milliseconds == 0 ? 1000 : a_milliseconds % 1000 * 1'000'000};
    const OsAllowCancelScope here;
    while (clock_nanosleep(CLOCK_MONOTONIC, 0, &rest, &rest) == EINTR) {
    }
}

OsTimeRecord OsSystemTime()
{
    const timespec now = GetRealTime();
    tm utc{};
    gmtime_r(&now.tv_sec, &utc);
    return ConvertToRecord(utc, now.tv_nsec);
}

OsTimeRecord OsLocalTime() { return ConvertToLocal(GetRealTime()); }

OsTimeText OsTimeDigits(const OsTimeRecord& a_time)
{
    OsTimeText text{};
    std::ignore = COsTime::GetStringTime(&a_time, text.text, sizeof(text.text)); // always succeeds
    return text;
}

int64_t OsTimeGetPerformanceResolution() { return s_nanosecondsPerSecond; }

int64_t OsTimeGetPerformanceTick()
{
    const timespec now = GetRealTime();
    return now.tv_sec * s_nanosecondsPerSecond + now.tv_nsec;
}

double OsTimeGetPerformanceDiff(int64_t a_startTick)
{
    return static_cast<double>(OsTimeGetPerformanceTick() - a_startTick) /
           static_cast<double>(s_nanosecondsPerSecond);
}
