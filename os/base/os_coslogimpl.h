// The inside of COsLog: which lines are kept, what a line is made of, and where it goes.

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

// Bits of the debug level that change the writer.
enum : unsigned {
    OS_LOGLEVEL_PRESERVE = 0x2, // a new start leaves the old lines in the file
    OS_LOGLEVEL_FLUSH = 0x4,    // every line goes to the disk at once
    OS_LOGLEVEL_DATAONLY = 0x10,
    OS_LOGLEVEL_NOCOUNTERS = 0x20, // so that two logs can be compared
    OS_LOGLEVEL_MEMORYONLY = 0x40,
    OS_LOGLEVEL_DUMP = 0x100,
    OS_LOGLEVEL_FIND = 0x400,
    OS_LOGLEVEL_ERRORSONLY = 0x800,
    OS_LOGLEVEL_MDNS = 0x2000,
    OS_LOGLEVEL_NETXFER = 0x4000,
};

// Where lines go and which sources are wanted. A line keeps the one that it began with;
// a change makes a new one.
struct OsLogSettings {
    std::string path;
    std::string filter;
    std::vector<std::string> included; // when there are any, a source must hold one of them
    std::vector<std::string> excluded;

    void SetFilter(std::string_view a_filter);
    bool Wants(std::string_view a_source) const;
};

// The room in which a line is put together.
struct OsLogRoom {
    char source[512];
    char text[4096];
};

// What the header of a line shows.
struct OsLogSlot {
    bool busy = false; // its thread is inside the log: what it logs from there is dropped
    uint64_t thread = 0;
    OsTimeRecord time = {};
    int error = 0;
    int line = 0;
    char letter = '.';
    OsLogRoom* room = nullptr;
};

class COsLogImpl {
public:
    COsLogImpl(COsLog& a_log, const char* a_logFile, unsigned a_debugLevel, const char* a_filter);

    void Message(int a_error, const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                 va_list a_args);
    void Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
               unsigned char* a_dsState);
    void Flush();
    void StopCollector() { m_collector.reset(); }
    std::string GetPath() const { return m_settings.load()->path; }

    // Switches that are on until the log ends, but for the network trace.
    std::atomic<bool> m_isDump{false};
    std::atomic<bool> m_isMdns{false};
    std::atomic<bool> m_isNetXfer{false};
    std::atomic<bool> m_isPreserve{false};
    std::atomic<bool> m_isFind{false};
    std::atomic<bool> m_isErrorsOnly{false};
    std::atomic<bool> m_isFlushing{false};
    std::atomic<int> m_isOff{0};
    std::atomic<int> m_assertMode{0};
    std::atomic<unsigned char*> m_dsState{&m_ownDsState};

    static constexpr unsigned char ms_notTwain = 9;

private:
    static constexpr size_t ms_slots = 64;

    void TakeLevel(unsigned a_level);
    void StartCollector(const std::string& a_path);
    void Change(const std::function<void(OsLogSettings&)>& a_change);

    bool IsWanted(unsigned a_flag) const;
    static void BeginAge();
    OsLogSlot* FindSlot();
    OsLogSlot* ClaimSlot();
    bool WriteLine(OsLogSlot& a_slot, const char* a_file, unsigned a_flag, const char* a_format,
                   va_list a_args);
    int FormatHeader(const OsLogSlot& a_slot, long a_sequence, char* a_out, size_t a_size) const;
    void WriteText(int a_fd, OsLogSlot& a_slot, const char* a_format, va_list a_args);
    bool FolderExists(const std::string& a_path);
    void EnterDebugFolder(const OsTimeRecord& a_time);
    OsFd OpenElsewhere(const std::string& a_path);

    std::vector<std::string> Information(const OsLogSlot& a_slot) const;
    void WriteInformation(int a_fd, const OsLogSlot& a_slot);

    COsLog& m_log;
    std::atomic<unsigned> m_givenLevel{0}; // with the bits that the working level lacks
    unsigned char m_ownDsState = ms_notTwain;
    std::atomic<std::shared_ptr<const OsLogSettings>> m_settings;
    OsSpinLock m_changeLock; // one change of the settings at a time

    std::shared_ptr<void> m_collector; // the channels' business: they define StartCollector

    std::atomic<bool> m_wantsInformation{true};
    std::atomic<bool> m_wantsDebugFolder{true};
    std::atomic<bool> m_hasFolder{false};
    std::atomic<long> m_sequence{-1};

    OsSpinLock m_slotLock; // the owners below, when one changes
    std::atomic<uint64_t> m_owners[ms_slots] = {};
    OsLogSlot m_slots[ms_slots];
    OsLogRoom m_rooms[ms_slots]; // not cleared: most are never used, and take no memory then
    OsSpinLock m_textLock;       // the start of a file, and the room for long lines
};
