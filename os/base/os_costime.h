// COsTime: calendar time, the digit strings made of it, sleeping, and periodic timers.

#pragma once

#include <cstdint>
#include <ctime>
#include <memory>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

// A moment of the calendar. It also stands like this, 16 bytes, in files and records.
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

class OS_EXPORT COsTime {
public:
    using Callback = EOSSTS (*)(void* a_arg);

    COsTime();
    ~COsTime();

    // A timer calls back once a period, on a thread of its own, until the callback gives
    // something other than OS_STS_SUCCESS or TimerStop is called.
    EOSSTS TimerStart(int a_milliseconds, Callback a_callback, void* a_arg);
    EOSSTS TimerStop();
    int TimerStatus();
    Callback TimerGetCallBack();
    void* TimerGetArg();

    static EOSSTS GetSystemTime(OsTimeRecord* a_record, uint64_t* a_reserved = nullptr);
    static EOSSTS GetLocalTime(OsTimeRecord* a_record, int64_t a_seconds = 0,
                               uint64_t* a_reserved = nullptr);
    static int64_t GetTimeStamp(); // seconds since 1970, UTC
    static EOSSTS ConvertTimetToSystem(const int64_t* a_seconds, OsTimeRecord* a_record);
    static EOSSTS ConvertSystemToTimet(const OsTimeRecord* a_record, int64_t* a_seconds);
    static void CalculateTimeSpec(timespec* a_out, int a_milliseconds,
                                  const timespec* a_base = nullptr);
    static int64_t GetDifference(const OsTimeRecord* a_first, const OsTimeRecord* a_second);

    // 17 digits, YYYYMMDDhhmmssmmm; the size must be 19 or more.
    static EOSSTS GetStringTime(const OsTimeRecord* a_record, char* a_buffer, int a_size);
    static EOSSTS GetStringTimeEx(const OsTimeRecord* a_record, uint64_t a_number, char* a_buffer,
                                  int a_size);
    static EOSSTS GetTimeFromLexiconString(const char* a_text, OsTimeRecord* a_record);
    static EOSSTS ParseNetworkTime(char* a_text, OsTimeRecord* a_record);
    static EOSSTS GetNetworkTime(OsTimeRecord* a_record, const char* a_server);

    static void Sleep(int a_milliseconds, const char* a_file = nullptr, int a_line = 0);

private:
    OsPtr<COsTimeImpl> m_impl;
};

// The time of now.
OS_EXPORT OsTimeRecord OsSystemTime(); // UTC
OS_EXPORT OsTimeRecord OsLocalTime();

// The 17 digits of GetStringTime.
struct OsTimeText {
    char text[32];
};
OS_EXPORT OsTimeText OsTimeDigits(const OsTimeRecord& a_time);

// For measuring intervals: nanoseconds of the real-time clock.
OS_EXPORT int64_t OsTimeGetPerformanceResolution();
OS_EXPORT int64_t OsTimeGetPerformanceTick();
OS_EXPORT double OsTimeGetPerformanceDiff(int64_t a_startTick);
