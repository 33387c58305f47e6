// COsLogImpl, the implementation of COsLog. It decides which lines are written, formats them and
// writes them to the file.

#pragma once

#include <atomic>
#include <cstdarg>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_object.h"

// Bits of the debug level that change what is logged.
enum : unsigned {
    OS_LOGLEVEL_PRESERVE = 0x2,     // COsLog::Setup doesn't empty an existing file
    OS_LOGLEVEL_FLUSH = 0x4,        // each line is flushed to the disk
    OS_LOGLEVEL_DATAONLY = 0x10,    // only errors and OS_LOGFLAG_DATA
    OS_LOGLEVEL_NOCOUNTERS = 0x20,  // line counter, time and errno are 0, to compare logs
    OS_LOGLEVEL_MEMORYONLY = 0x40,  // only errors and memory operations
    OS_LOGLEVEL_DUMP = 0x100,       // labels and settings are written to text files
    OS_LOGLEVEL_FIND = 0x400,       // OS_LOGFLAG_FIND is logged
    OS_LOGLEVEL_ERRORSONLY = 0x800, // only errors and OS_LOGFLAG_EXCHANGE
    OS_LOGLEVEL_MDNS = 0x2000,
    OS_LOGLEVEL_NETXFER = 0x4000, // data on network connections is logged
};

// The path of the log file and the filter for the names of source files. Threads use this object
// without a lock, so it never changes: COsLogImpl::ChangeSettings replaces it by a changed copy.
struct OsLogSettings {
    std::string path;
    std::string filter;
    std::vector<std::string> includedSources; // if set, source file names must contain one of these
    std::vector<std::string> excludedSources; // source file names must not contain any of these

    void SetSourceFileFilter(std::string_view a_filter);
    // Returns whether lines of this source file are written. a_fileName is the name of the file in
    // lower case, without its folder and extension.
    bool IsSourceFileLogged(std::string_view a_fileName) const;
};

// Buffers for formatting a log line.
struct OsLogBuffers {
    char source[512];
    char text[4096];
};

// The log line that a thread is writing: the values in its header, and its buffers.
struct OsLogLine {
    bool busy = false; // a line is being written; lines that the log itself logs are dropped
    uint64_t thread = 0;
    OsTimeRecord time = {};
    int error = 0; // errno of the caller
    int line = 0;
    char typeLetter = '.'; // marks the type of the line
    OsLogBuffers* buffers = nullptr;
};

class COsLogImpl {
public:
    COsLogImpl(COsLog& a_log, const char* a_logFile, unsigned a_debugLevel, const char* a_filter);

    void Message(int a_error, const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                 va_list a_args);
    void Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
               unsigned char* a_dsState);
    void Flush();
    void StopLogCollector() { m_collector.reset(); }
    std::string GetLogFilePath() const { return m_settings.load()->path; }

    // ---- Options that bits of the debug level turn on
    //
    // They remain on until the log is deleted, except m_isNetworkDataLogged.

    std::atomic<bool> m_isLabelDumpOn{false};
    std::atomic<bool> m_isMdnsLogged{false};
    std::atomic<bool> m_isNetworkDataLogged{false};
    std::atomic<bool> m_isFilePreserved{false};
    std::atomic<bool> m_areFailedLookupsLogged{false};
    std::atomic<bool> m_isErrorsOnly{false};
    std::atomic<bool> m_isFlushing{false};

    std::atomic<int> m_isDisabled{0}; // if not 0, nothing is written
    std::atomic<int> m_assertMode{0}; // see COsLog::EnableAssert
    std::atomic<unsigned char*> m_dsState{&m_defaultDsState};

    // The number that log lines contain if no TWAIN state has been set (see COsLog::GetDsState).
    static constexpr unsigned char ms_notTwain = 9;

private:
    // How many running threads can use the log. The lines of further threads are lost.
    static constexpr size_t ms_slotCount = 64;

    // Sets the debug level, and the options that its bits turn on.
    void ApplyDebugLevel(unsigned a_level);
    void StartLogCollector(const std::string& a_logPath);
    // Replaces the settings by a copy to which a_change has been applied.
    void ChangeSettings(const std::function<void(OsLogSettings&)>& a_change);

    bool IsTypeLogged(unsigned a_logFlag) const;
    // Makes all threads forget which element of m_slots they use. Call this function when a log is
    // created, because the threads may still refer to elements of a deleted log.
    static void ForgetLogLineSlotsOfThreads();
    OsLogLine* GetSlot();
    OsLogLine* AssignLogLineSlot();
    bool WriteLine(OsLogLine& a_slot, const char* a_file, unsigned a_flag, const char* a_format,
                   va_list a_args);
    int FormatLineHeader(const OsLogLine& a_slot, long a_lineNumber, char* a_buffer,
                         size_t a_size) const;
    void FormatAndWriteLine(int a_fd, OsLogLine& a_slot, const char* a_format, va_list a_args);
    bool LogFolderExists(const std::string& a_logPath);
    void SwitchToFileInDebugFolder(const OsTimeRecord& a_timeForName);
    OsFd OpenLogOrFallbackFile(const std::string& a_logPath);

    std::vector<std::string> CreateFirstLines(const OsLogLine& a_slot) const;
    void WriteFirstLines(int a_fd, const OsLogLine& a_slot);

    COsLog& m_log;
    std::atomic<unsigned> m_requestedLevel{0}; // as set, including bits that g_logLevel lacks
    unsigned char m_defaultDsState = ms_notTwain;
    std::atomic<std::shared_ptr<const OsLogSettings>> m_settings;
    OsSpinLock m_changeLock; // held while m_settings is replaced

    std::shared_ptr<void> m_collector; // collects lines of other processes (os/channel)

    std::atomic<bool> m_isNewFile{true};            // the next line starts a new log file
    std::atomic<bool> m_mustCheckDebugFolder{true}; // the next line checks TAV_DEBUGDIR
    std::atomic<bool> m_hasFolder{false};           // the folder of the log file exists
    std::atomic<long> m_lastLineNumber{-1};         // number of the last line

    OsSpinLock m_slotLock; // held while m_slotThreads is changed
    // For each element of m_slots, the id of the thread that formats its log lines there. 0 if no
    // thread has used the element yet.
    std::atomic<uint64_t> m_slotThreads[ms_slotCount] = {};
    OsLogLine m_slots[ms_slotCount];
    OsLogBuffers m_buffers[ms_slotCount]; // not initialized: unused buffers take no memory
    OsSpinLock m_fileStartLock;           // held to write the first lines or a long line
};
