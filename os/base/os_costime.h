// COsTime: calendar time and its conversion to and from strings, sleeping, and periodic timers.

#pragma once

#include <cstdint>
#include <ctime>
#include <memory>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

// A date and time. Exported functions use this structure, so its layout must not change.
struct OsTimeRecord {
    uint16_t year;
    uint16_t month;     // 1 to 12
    uint16_t dayOfWeek; // 0 is Sunday
    uint16_t day;
    uint16_t hour;
    uint16_t minute;
    uint16_t second;
    uint16_t milliseconds;
};

class COsTimeImpl;

// Calendar time, and a timer. If a required pointer is null, the returned status is
// OS_STS_BADARGUMENT or OS_STS_FAILED.
class OS_EXPORT COsTime {
public:
    using Callback = EOSSTS (*)(void* a_arg);

    COsTime();
    ~COsTime();

    // Calls a_callback periodically on a separate thread, until the callback returns a status other
    // than OS_STS_SUCCESS or TimerStop is called. Each object has only one timer.
    EOSSTS TimerStart(int a_milliseconds, Callback a_callback, void* a_arg);
    // Stops the timer, but doesn't wait for a callback that is still running.
    EOSSTS TimerStop();
    int TimerStatus(); // 2 while the timer is running, else 1
    Callback TimerGetCallBack();
    void* TimerGetArg();

    // Returns the current time in UTC.
    static EOSSTS GetSystemTime(OsTimeRecord* a_record, uint64_t* a_reserved = nullptr);
    // Converts a_seconds (since 1970, UTC) to local time. If a_seconds is 0, returns the current
    // local time.
    static EOSSTS GetLocalTime(OsTimeRecord* a_record, int64_t a_seconds = 0,
                               uint64_t* a_reserved = nullptr);
    static int64_t GetTimeStamp(); // seconds since 1970, UTC
    // Converts seconds since 1970 to a date and time in UTC.
    static EOSSTS ConvertTimetToSystem(const int64_t* a_seconds, OsTimeRecord* a_record);
    // Converts a date and time in UTC to seconds since 1970.
    static EOSSTS ConvertSystemToTimet(const OsTimeRecord* a_record, int64_t* a_seconds);
    // Adds a_milliseconds to *a_base, or to the current time if a_base is null. -1 adds a year,
    // which stands for "no time limit".
    static void CalculateTimeSpec(timespec* a_out, int a_milliseconds,
                                  const timespec* a_base = nullptr);
    // Returns *a_first minus *a_second in milliseconds. If the two times are on different days,
    // fractions of a second are ignored. Returns -1 if a pointer is null.
    static int64_t GetDifference(const OsTimeRecord* a_first, const OsTimeRecord* a_second);

    // Writes the time as 17 digits and a NUL: YYYYMMDDhhmmssmmm. a_size must be at least 19, one
    // more than necessary.
    static EOSSTS GetStringTime(const OsTimeRecord* a_record, char* a_buffer, int a_size);
    // Like GetStringTime, but appends the lower 32 bits of a_number as a decimal number with at
    // least three digits. a_size must be at least 22. 28 is enough for any number.
    static EOSSTS GetStringTimeEx(const OsTimeRecord* a_record, uint64_t a_number, char* a_buffer,
                                  int a_size);
    // Reads a time in the form "YYYY/MM/DD hh:mm:ss" or "YYYY/MM/DD hh:mm:ss.mmm".
    static EOSSTS GetTimeFromLexiconString(const char* a_text, OsTimeRecord* a_record);
    // Returns the current time of a time server in UTC. a_text is the server's response. It ends
    // with the number of seconds by which the server is ahead of this computer, such as "+12.345s".
    // Ignores fractions of a second. Changes a_text.
    static EOSSTS ParseNetworkTime(char* a_text, OsTimeRecord* a_record);
    // Not available on this platform: always fails.
    static EOSSTS GetNetworkTime(OsTimeRecord* a_record, const char* a_server);

    static void Sleep(int a_milliseconds, const char* a_file = nullptr, int a_line = 0);

private:
    OsPtr<COsTimeImpl> m_impl;
};

OS_EXPORT OsTimeRecord OsSystemTime(); // the current time in UTC
OS_EXPORT OsTimeRecord OsLocalTime();  // the current local time

// The 17 digits of COsTime::GetStringTime, terminated with a NUL.
struct OsTimeText {
    char text[32];
};
OS_EXPORT OsTimeText OsTimeDigits(const OsTimeRecord& a_time);

// Returns the number of ticks per second that OsTimeGetPerformanceTick counts.
OS_EXPORT int64_t OsTimeGetPerformanceResolution();
// Returns the current time of the real-time clock in ticks. A tick is a nanosecond.
OS_EXPORT int64_t OsTimeGetPerformanceTick();
// Returns the seconds since a_startTick, an earlier result of OsTimeGetPerformanceTick.
OS_EXPORT double OsTimeGetPerformanceDiff(int64_t a_startTick);
