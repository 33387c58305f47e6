// COsLog, the writer of the log file, and OS_LOG, through which all code writes its lines.

#pragma once

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <memory>

#include "os/base/os_export.h"
#include "os/base/os_global.h"
#include "os/base/os_status.h"

// The name under which this source logs: the build has a table of them, os/log_names.cmake. Tests,
// and programs that use the library, log under the names of their own files.
#ifndef OS_SOURCE
#define OS_SOURCE __BASE_FILE__
#endif

// The kind of a line. Its bits decide what is kept, flushed and echoed.
enum EOSLOGFLAG : unsigned {
    OS_LOGFLAG_ERROR = 1,       // always kept, flushed to the disk
    OS_LOGFLAG_TRACE = 2,       // entry of an operation; only while debugging
    OS_LOGFLAG_DEBUG = 4,       // only while debugging
    OS_LOGFLAG_DATA = 8,        // data and comparison reports; only while debugging
    OS_LOGFLAG_FLUSH = 16,      // plain, but flushed to the disk
    OS_LOGFLAG_FIND = 32,       // only with the debug-find switch
    OS_LOGFLAG_SEVERE = 64,     // an error that should never happen; echoed to standard error
    OS_LOGFLAG_EXCHANGE = 128,  // tasks exchanged, threads by name; only while debugging
    OS_LOGFLAG_MEMORY = 256,    // trace of ordinary memory
    OS_LOGFLAG_PAGES = 0x1100,  // trace of page mappings
    OS_LOGFLAG_FOREIGN = 0x8000 // memory that the manager does not own
};

// The debug level of the log, 0 also where there is none. It is read before each line, so it costs
// one load; only other programs have to call for it.
#ifdef SCANCORE_INSIDE
extern std::atomic<unsigned> g_logLevel;
OS_EXPORT __attribute__((used)) inline unsigned OsLogLevel()
{
    return g_logLevel.load(std::memory_order_relaxed);
}
#else
OS_EXPORT unsigned OsLogLevel();
#endif

class COsLogImpl;

class OS_EXPORT COsLog {
public:
    COsLog(const char* a_uniqueName, const char* a_logFile, unsigned a_debugLevel,
           const char* a_filter);
    ~COsLog();
    COsLog(const COsLog&) = delete;
    COsLog& operator=(const COsLog&) = delete;

    // Writes one line. Never fails its caller, and leaves errno as it was.
    void Message(const char* a_file, int a_line, unsigned a_flag, const char* a_format, ...)
        __attribute__((format(printf, 5, 6)));
    void MessageList(const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                     va_list a_args);

    // Null leaves file or filter as they are; a null state leaves the current one.
    void Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
               unsigned char* a_dsState);
    void Flush();

    unsigned GetDebugLevel() const { return OsLogLevel(); }
    void SetDebugLevel(unsigned a_debugLevel);
    bool GetDebugFind() const;
    bool GetIsDump() const;
    bool GetIsMdns() const;
    bool GetIsNetXfer() const;
    void SetNetXfer(bool a_on);
    bool GetIsPreserve() const;
    bool IsFlushing() const;

    // The state of the data source (1 to 7), which every line shows.
    int GetDsState() const;
    void SetDsState(int a_state);
    bool GetIsTWAIN() const;

    int SetHopeless(int a_off); // switches all logging off; gives the previous value
    void EnableAssert(int a_mode);
    static void Assert();
    int GetFilename(char* a_buffer, size_t a_size) const;
    int GetLogFile(char* a_buffer, size_t a_size) const;
    int GetStackUsage() const { return 0; }
    void LogMemoryUsage() {}

    // How many bytes of data a trace line may show.
    static long DisplayLength();

private:
    std::unique_ptr<COsLogImpl> m_impl;
};

OS_GLOBAL(COsLog, g_poslog);

// Whether a line of this kind can be wanted at all: callers ask before they format.
inline bool OsLogWants(unsigned a_flag)
{
    const bool debugOnly = a_flag == OS_LOGFLAG_TRACE || a_flag == OS_LOGFLAG_DEBUG ||
                           a_flag == OS_LOGFLAG_DATA || a_flag == OS_LOGFLAG_EXCHANGE;
    return !debugOnly || OsLogLevel() != 0;
}
// A line for the log, where there is one.
OS_EXPORT void OsLogMessage(const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                            ...) __attribute__((format(printf, 4, 5)));

// Bounded text for the log itself: these never log, but tell standard error what went wrong.
// Text that doesn't fit is left out by the first, and cut by the others, which then give -1.
int LogSStrCatf(char* a_destination, size_t a_size, const char* a_format, ...)
    __attribute__((format(printf, 3, 4)));
int LogSStrPrintf(char* a_destination, size_t a_size, const char* a_format, ...)
    __attribute__((format(printf, 3, 4)));

#define OS_LOG_AT(a_file, a_line, a_flag, ...)                                                     \
    do {                                                                                           \
        if (OsLogWants(a_flag)) [[unlikely]] {                                                     \
            OsLogMessage(a_file, a_line, a_flag, __VA_ARGS__);                                     \
        }                                                                                          \
    } while (false)
#define OS_LOG(a_flag, ...) OS_LOG_AT(OS_SOURCE, __LINE__, a_flag, __VA_ARGS__)
#define OS_LOG_ERROR(...) OS_LOG(OS_LOGFLAG_ERROR, __VA_ARGS__)
#define OS_LOG_SEVERE(...) OS_LOG(OS_LOGFLAG_SEVERE, __VA_ARGS__)
#define OS_LOG_DEBUG(...) OS_LOG(OS_LOGFLAG_DEBUG, __VA_ARGS__)
