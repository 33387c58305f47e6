// COsLog, which writes the log file, and the OS_LOG macros, with which all code logs.

#pragma once

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <memory>

#include "os/base/os_export.h"
#include "os/base/os_global.h"
#include "os/base/os_status.h"

// The name of this source file in log lines. For the sources of the library, the build defines
// OS_SOURCE (see os/log_names.cmake).
#ifndef OS_SOURCE
#define OS_SOURCE __BASE_FILE__
#endif

// The type of a log line. It decides whether the line is written, and whether it is flushed to the
// disk. In the comments below, "only while debugging" means: only if the debug level isn't 0.
enum EOSLOGFLAG : unsigned {
    OS_LOGFLAG_ERROR = 1,       // error; flushed to the disk
    OS_LOGFLAG_TRACE = 2,       // start of an operation; only while debugging
    OS_LOGFLAG_DEBUG = 4,       // other details; only while debugging
    OS_LOGFLAG_DATA = 8,        // exchanged data; only while debugging
    OS_LOGFLAG_FLUSH = 16,      // ordinary line that is flushed to the disk
    OS_LOGFLAG_FIND = 32,       // failed lookups of settings; only if GetDebugFind()
    OS_LOGFLAG_SEVERE = 64,     // error that should never happen; flushed to the disk
    OS_LOGFLAG_EXCHANGE = 128,  // tasks and replies, among others; only while debugging
    OS_LOGFLAG_MEMORY = 256,    // heap memory that is allocated or freed
    OS_LOGFLAG_PAGES = 0x1100,  // memory pages that are mapped or unmapped
    OS_LOGFLAG_FOREIGN = 0x8000 // flag for memory that another module owns
};

// Returns the debug level of the log, or 0 if there is no log. Inside the library, the function is
// inline, because it is called for most log lines.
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

// Writes lines to the log file. Several threads can log at the same time. Code logs through the
// OS_LOG macros below, which use the global object g_poslog.
class OS_EXPORT COsLog {
public:
    // Logging is turned off if a_logFile is empty. a_uniqueName isn't used.
    COsLog(const char* a_uniqueName, const char* a_logFile, unsigned a_debugLevel,
           const char* a_filter);
    ~COsLog();
    COsLog(const COsLog&) = delete;
    COsLog& operator=(const COsLog&) = delete;

    // Writes one line, which is formatted like printf. a_flag is an EOSLOGFLAG. Unlike the OS_LOG
    // macros, writes debug lines even if the debug level is 0. Throws no exceptions and doesn't
    // change errno.
    void Message(const char* a_file, int a_line, unsigned a_flag, const char* a_format, ...)
        __attribute__((format(printf, 5, 6)));
    // Like Message, but with the arguments as a va_list.
    void MessageList(const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                     va_list a_args);

    // Changes the log file, the debug level and the filter, and turns logging on. If a_logFile or
    // a_filter is null, the current one is kept. If a_logFile is empty, only turns logging off.
    //
    // a_filter contains parts of the names of source files, separated by spaces. Only lines of
    // these files are written. A part with a "~" before it excludes files instead. The words
    // "twain", "wire" and "xml" each stand for a group of files. The filter doesn't apply to lines
    // of type OS_LOGFLAG_ERROR.
    //
    // a_dsState is the variable that contains the state of the TWAIN data source (see GetDsState).
    // It must exist as long as the log. If a_dsState is null, the current variable is kept.
    void Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
               unsigned char* a_dsState);
    void Flush();

    // Returns the debug level. If it is 0, the OS_LOG macros write no debug lines.
    unsigned GetDebugLevel() const { return OsLogLevel(); }
    // Sets the debug level. Its bits can turn on options (see OS_LOGLEVEL_... in os_coslogimpl.h),
    // but some options can be turned on only with Setup.
    void SetDebugLevel(unsigned a_debugLevel);

    // ---- Options that bits of the debug level turn on

    bool GetDebugFind() const;  // failed lookups of settings are logged
    bool GetIsDump() const;     // labels and settings are written to text files
    bool GetIsMdns() const;     // OS_LOGLEVEL_MDNS was set; this has no effect in this library
    bool GetIsNetXfer() const;  // data on network connections is logged
    void SetNetXfer(bool a_on); // turns logging of data on network connections on or off
    bool GetIsPreserve() const; // Setup doesn't empty an existing log file
    bool IsFlushing() const;    // each line is flushed to the disk

    // Returns the state of the TWAIN data source, from 1 to 7, which each log line contains.
    // Returns 9 if no state has been set.
    int GetDsState() const;
    // Sets the state of the TWAIN data source. Each log line contains this state.
    void SetDsState(int a_state);
    // Returns true if the state of the TWAIN data source has been set, that is, if GetDsState
    // doesn't return 9. The driver also sets this state for front ends that don't use TWAIN.
    bool GetIsTWAIN() const;

    int SetHopeless(int a_off); // 1 turns logging off, 0 on; returns the old value
    // If a_mode contains the bit 0x2 and the debug level isn't 0, errors of type OS_LOGFLAG_SEVERE
    // are also written to standard error. The output consists of the source file, the line number
    // and the format string.
    void EnableAssert(int a_mode);
    static void Assert();
    // Copies the path of the log file to a_buffer and returns an EOSSTS. If the path doesn't fit,
    // empties the buffer.
    int GetFilename(char* a_buffer, size_t a_size) const;
    // Like GetFilename, but doesn't change the buffer if the path doesn't fit.
    int GetLogFile(char* a_buffer, size_t a_size) const;
    int GetStackUsage() const { return 0; }
    void LogMemoryUsage() {}

    // The log can show the data that is exchanged with a scanner. Returns how many bytes of this
    // data a log line shows at most.
    static long DisplayLength();

private:
    std::unique_ptr<COsLogImpl> m_impl;
};

OS_GLOBAL(COsLog, g_poslog);

// Returns whether lines of this type can be logged at the current debug level. The OS_LOG macros
// call this function before they evaluate their arguments, so that unneeded lines cost little time.
inline bool OsLogIsEnabled(unsigned a_flag)
{
    const bool debugOnly = a_flag == OS_LOGFLAG_TRACE || a_flag == OS_LOGFLAG_DEBUG ||
                           a_flag == OS_LOGFLAG_DATA || a_flag == OS_LOGFLAG_EXCHANGE;
    return !debugOnly || OsLogLevel() != 0;
}
// Writes a line to the log, if there is a log. Doesn't change errno.
OS_EXPORT void OsLogMessage(const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                            ...) __attribute__((format(printf, 4, 5)));

// Appends formatted text to a_destination. Returns the length of the complete string, or -1 if the
// text was cut.
//
// Only the log itself uses this function. Errors are written to standard error, because the log
// can't be used while it writes a line.
int LogSStrCatf(char* a_destination, size_t a_size, const char* a_format, ...)
    __attribute__((format(printf, 3, 4)));
// Like LogSStrCatf, but replaces the string in a_destination.
int LogSStrPrintf(char* a_destination, size_t a_size, const char* a_format, ...)
    __attribute__((format(printf, 3, 4)));

// Write a line to the log. The arguments after the flag are those of printf:
//     OS_LOG(OS_LOGFLAG_DEBUG, "file not found...<%s>", path);
// The arguments are evaluated only if the line can be logged. OS_LOG_AT logs a line on behalf of
// another source file.
#define OS_LOG_AT(a_file, a_line, a_flag, ...)                                                     \
    do {                                                                                           \
        if (OsLogIsEnabled(a_flag)) [[unlikely]] {                                                 \
            OsLogMessage(a_file, a_line, a_flag, __VA_ARGS__);                                     \
        }                                                                                          \
    } while (false)
#define OS_LOG(a_flag, ...) OS_LOG_AT(OS_SOURCE, __LINE__, a_flag, __VA_ARGS__)
#define OS_LOG_ERROR(...) OS_LOG(OS_LOGFLAG_ERROR, __VA_ARGS__)
#define OS_LOG_SEVERE(...) OS_LOG(OS_LOGFLAG_SEVERE, __VA_ARGS__)
#define OS_LOG_DEBUG(...) OS_LOG(OS_LOGFLAG_DEBUG, __VA_ARGS__)
