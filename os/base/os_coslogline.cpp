// Decides whether a log line is written, formats it and writes it to the log file.
//
// The file is opened for each line, so that it can be moved or deleted at any time. Each line is
// appended with a single write(), so that the lines of several processes don't mix.

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

#include "os/base/os_cfgsecret.h"
#include "os/base/os_coslogimpl.h"
#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/base/os_threadid.h"
#include "os/base/text/os_strgive.h"

namespace {

constexpr const char* s_fallbackPath = "/tmp/tav.log";
constexpr mode_t s_allUsersMode = 0777;
constexpr int s_echoToStandardError = 2; // bit of m_assertMode
constexpr std::string_view s_lineEnd = "\r\n";

constexpr size_t s_longTextSize = 1024 * 1024;
// Buffer for lines that are too long for OsLogBuffers. Protected by m_fileStartLock.
char s_longText[s_longTextSize];

bool IsMemoryFlag(unsigned a_flag)
{
    return a_flag == OS_LOGFLAG_MEMORY || a_flag == OS_LOGFLAG_PAGES || a_flag == 0x8100 ||
           a_flag == 0x8200;
}

char GetTypeLetter(unsigned a_flag)
{
    switch (a_flag) {
    case OS_LOGFLAG_SEVERE:
        return 'A';
    case OS_LOGFLAG_EXCHANGE:
        return 'P';
    case OS_LOGFLAG_ERROR:
        return 'E';
    default:
        return '.';
    }
}

// Copies the name of a source file to a_out, in lower case and without its folder and extension,
// and returns it. The log filter refers to source files by these names.
std::string_view NormalizeSourceName(const char* a_file, char* a_out, size_t a_size)
{
    std::string_view name = OsStrOrDefault(a_file);
    name.remove_prefix(name.rfind('/') + 1);
    name = name.substr(0, std::min(name.rfind('.'), a_size - 1));
    for (size_t i = 0; i < name.size(); i++) {
        const char c = name[i];
        a_out[i] = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    }
    a_out[name.size()] = '\0';
    return {a_out, name.size()};
}

// Opens a log file for appending. If the file doesn't exist, creates it and lets all users write to
// it, regardless of the umask of the host process.
OsFd OpenToAppend(const std::string& a_path)
{
    // s_fallbackPath is in /tmp, where any user can create a link to another file: don't follow
    // links there.
    const int options =
        O_WRONLY | O_APPEND | O_NOCTTY | (a_path == s_fallbackPath ? O_NOFOLLOW : 0);
    OsFd file = OsOpenFile(a_path, options);
    if (!file) {
        file = OsOpenFile(a_path, options | O_CREAT, 0666);
        if (file) {
            OsSetModeIfEmpty(file.Get(), 0666);
        }
    }
    return file;
}

// Creates all missing folders in the path of a file.
void CreateParentFolders(const std::string& a_filePath, mode_t a_mode)
{
    for (size_t end = a_filePath.find('/', 1); end != std::string::npos;
         end = a_filePath.find('/', end + 1)) {
        OsCreateFolderWithMode(a_filePath.substr(0, end), a_mode);
    }
}

constexpr std::string_view s_pin = "<securitypin>"; // the PIN of the scanner's panel
constexpr std::string_view s_force = "<force"; // <force> and <forceset> set a key of an INI file

bool CanContainSecret(std::string_view a_line)
{
    // For long lines, memmem() is much faster than std::string_view::find().
    const auto contains = [a_line](std::string_view a_part) {
        return memmem(a_line.data(), a_line.size(), a_part.data(), a_part.size()) != nullptr;
    };
    return contains(s_pin) || contains(s_force);
}

// Replaces the content of each element that begins with a_startTag. If an end tag is missing, hides
// the rest of the text.
void HideElements(std::string* a_text, std::string_view a_startTag)
{
    const std::string endTag = "</" + std::string(a_startTag.substr(1));
    for (size_t at = 0; (at = a_text->find(a_startTag, at)) != a_text->npos;) {
        at += a_startTag.size();
        const size_t end = std::min(a_text->find(endTag, at), a_text->size());
        a_text->replace(at, end - at, g_osHiddenValue);
    }
}

// Hides the secrets in the tasks and other XML texts that a log line contains, because all users
// can read the log.
std::string HideSecrets(std::string a_line)
{
    HideElements(&a_line, s_pin);
    for (size_t at = 0; (at = a_line.find(s_force, at)) != a_line.npos;) {
        const size_t end = std::min(a_line.find("</force", at), a_line.size());
        std::string element = a_line.substr(at, end - at);
        if (OsHasSecretValue(element)) {
            HideElements(&element, "<text>");
            a_line.replace(at, end - at, element);
        }
        at += element.size();
    }
    return a_line;
}

// Each thread formats its log lines in its own OsLogLine, its slot. When this number changes, all
// threads search for their slots again.
//
// The number changes when a log is created. It also changes after a fork, because a thread has a
// new id in the child process.
std::atomic<unsigned> s_slotGeneration{1};
// The slot of the calling thread: the OsLogLine in which it formats its log lines. Stored here, so
// that GetSlot doesn't have to search for it at each line.
thread_local struct {
    unsigned generation; // the value of s_slotGeneration when the slot was stored
    const COsLogImpl* log;
    OsLogLine* slot;
} t_cachedSlot = {};

} // namespace

void COsLogImpl::ForgetLogLineSlotsOfThreads()
{
    [[maybe_unused]] static const int s_registered =
        pthread_atfork(nullptr, nullptr, [] { s_slotGeneration++; });
    s_slotGeneration++;
}

void COsLogImpl::Message(int a_error, const char* a_file, int a_line, unsigned a_flag,
                         const char* a_format, va_list a_args)
{
    OsLogLine* slot = IsTypeLogged(a_flag) ? GetSlot() : nullptr;
    bool isWritten = false;
    if (slot != nullptr && !slot->busy) {
        slot->busy = true;
        slot->error = a_error;
        slot->line = a_line;
        try {
            isWritten = WriteLine(*slot, a_file, a_flag, a_format, a_args);
        } catch (...) {
            slot->busy = false;
            throw;
        }
        slot->busy = false;
    }
    if (a_flag != OS_LOGFLAG_SEVERE || m_assertMode == 0) {
        return;
    }
    if (m_log.GetDebugLevel() != 0 && (m_assertMode & s_echoToStandardError) != 0) {
        std::fprintf(stderr, "<%s> <%d> <%s>\r\n", a_file, a_line, a_format);
        std::fflush(stderr);
    }
    if (!isWritten) {
        Flush(); // if the line was written, WriteLine has flushed it
    }
}

bool COsLogImpl::IsTypeLogged(unsigned a_logFlag) const
{
    if (m_isDisabled != 0) {
        return false;
    }
    if (a_logFlag == OS_LOGFLAG_FIND) {
        return m_areFailedLookupsLogged;
    }
    if (a_logFlag == OS_LOGFLAG_ERROR || a_logFlag == OS_LOGFLAG_SEVERE) {
        return true;
    }
    if (m_isErrorsOnly && a_logFlag != OS_LOGFLAG_EXCHANGE) {
        return false;
    }
    const unsigned level = m_log.GetDebugLevel();
    if ((level & OS_LOGLEVEL_DATAONLY) != 0) {
        return a_logFlag == OS_LOGFLAG_DATA;
    }
    return (level & OS_LOGLEVEL_MEMORYONLY) == 0 || IsMemoryFlag(a_logFlag);
}

OsLogLine* COsLogImpl::GetSlot()
{
    const unsigned generation = s_slotGeneration;
    if (t_cachedSlot.generation == generation && t_cachedSlot.log == this) {
        return t_cachedSlot.slot;
    }
    OsLogLine* const slot = AssignLogLineSlot();
    if (slot != nullptr) {
        t_cachedSlot = {generation, this, slot};
    }
    return slot;
}

// Returns the slot in which the calling thread formats its log lines. A thread without a slot gets
// a free one, or that of a thread that has ended. Returns null if all slots belong to running
// threads.
OsLogLine* COsLogImpl::AssignLogLineSlot()
{
    const uint64_t self = OsGetThreadId();
    for (size_t i = 0; i < ms_slotCount; i++) {
        if (m_slotThreads[i].load(std::memory_order_relaxed) == self) {
            return &m_slots[i];
        }
    }
    const OsGuard guard(m_slotLock);
    for (size_t i = 0; i < ms_slotCount; i++) {
        if (!OsIsThreadRunning(m_slotThreads[i])) {
            m_slotThreads[i] = self;
            m_slots[i].thread = self;
            m_slots[i].busy = false;
            m_slots[i].buffers = &m_buffers[i];
            return &m_slots[i];
        }
    }
    return nullptr;
}

bool COsLogImpl::WriteLine(OsLogLine& a_slot, const char* a_file, unsigned a_flag,
                           const char* a_format, va_list a_args)
{
    const std::string_view source =
        NormalizeSourceName(a_file, a_slot.buffers->source, sizeof(a_slot.buffers->source));
    std::shared_ptr<const OsLogSettings> settings = m_settings.load();
    if (a_flag != OS_LOGFLAG_ERROR && !settings->IsSourceFileLogged(source)) {
        return false;
    }
    a_slot.typeLetter = GetTypeLetter(a_flag);
    a_slot.time = OsLocalTime();
    if ((m_log.GetDebugLevel() & OS_LOGLEVEL_FLUSH) != 0) {
        g_logLevel &= ~OS_LOGLEVEL_FLUSH;
        m_isFlushing = true;
    }
    if (!LogFolderExists(settings->path)) {
        return false;
    }
    if (m_mustCheckDebugFolder && m_mustCheckDebugFolder.exchange(false)) {
        SwitchToFileInDebugFolder(a_slot.time);
        settings = m_settings.load();
    }

    OsFd file = OpenToAppend(settings->path);
    if (!file) {
        file = OpenLogOrFallbackFile(settings->path);
    }
    if (!file) {
        return false;
    }
    if (m_isNewFile) {
        WriteFirstLines(file.Get(), a_slot);
    }
    FormatAndWriteLine(file.Get(), a_slot, a_format, a_args);
    constexpr unsigned toDisk = OS_LOGFLAG_ERROR | OS_LOGFLAG_FLUSH | OS_LOGFLAG_SEVERE;
    if (m_isFlushing || (a_flag & toDisk) != 0) {
        fdatasync(file.Get());
    }
    return true;
}

int COsLogImpl::FormatLineHeader(const OsLogLine& a_slot, long a_lineNumber, char* a_buffer,
                                 size_t a_size) const
{
    const bool counts = (m_log.GetDebugLevel() & OS_LOGLEVEL_NOCOUNTERS) == 0;
    const OsTimeRecord time = counts ? a_slot.time : OsTimeRecord{};
    return std::snprintf(
        a_buffer, a_size, "%05ld %02d%02d%02d%03d %-32.32s %5d %5d T%04llu S%d V%c ",
        counts ? a_lineNumber : 0, time.hour, time.minute, time.second, time.milliseconds,
        a_slot.buffers->source, a_slot.line, counts ? a_slot.error : 0,
        static_cast<unsigned long long>(a_slot.thread), m_log.GetDsState(), a_slot.typeLetter);
}

void COsLogImpl::FormatAndWriteLine(int a_fd, OsLogLine& a_slot, const char* a_format,
                                    va_list a_args)
{
    const size_t header = FormatLineHeader(a_slot, ++m_lastLineNumber, a_slot.buffers->text,
                                           sizeof(a_slot.buffers->text));
    const auto write = [&](char* a_text, size_t a_length) {
        if (CanContainSecret({a_text, a_length})) [[unlikely]] {
            const std::string line = HideSecrets({a_text, a_length}).append(s_lineEnd);
            OsWriteAll(a_fd, line.data(), line.size());
            return;
        }
        std::memcpy(a_text + a_length, s_lineEnd.data(), s_lineEnd.size());
        OsWriteAll(a_fd, a_text, a_length + s_lineEnd.size());
    };

    va_list args;
    va_copy(args, a_args);
    const size_t room = sizeof(a_slot.buffers->text) - header - s_lineEnd.size();
    const int length = std::vsnprintf(a_slot.buffers->text + header, room, a_format, args);
    va_end(args);
    if (length >= 0 && static_cast<size_t>(length) < room) {
        write(a_slot.buffers->text, header + length);
        return;
    }

    const size_t longRoom = s_longTextSize - header - s_lineEnd.size();
    if (length < 0 || static_cast<size_t>(length) >= longRoom) {
        // The text is too long, or the format is invalid. Write only the header of the line.
        write(a_slot.buffers->text, header - 1);
        return;
    }
    const OsGuard guard(m_fileStartLock);
    std::memcpy(s_longText, a_slot.buffers->text, header);
    std::vsnprintf(s_longText + header, longRoom, a_format, a_args);
    write(s_longText, header + length);
}

// Returns true if the folder of the log file exists, or has existed at an earlier call. No lines
// are written until other code has created the folder. If the folder is deleted later,
// OpenLogOrFallbackFile creates it again.
bool COsLogImpl::LogFolderExists(const std::string& a_logPath)
{
    if (!m_hasFolder) {
        const size_t end = a_logPath.rfind('/');
        struct stat info = {};
        m_hasFolder = end == std::string::npos || end == 0 ||
                      stat(a_logPath.substr(0, end).c_str(), &info) == 0;
    }
    return m_hasFolder;
}

// If the environment variable TAV_DEBUGDIR names a folder, continues the log in a new file there.
// The name of the file is the current time.
void COsLogImpl::SwitchToFileInDebugFolder(const OsTimeRecord& a_timeForName)
{
    const char* folder = std::getenv("TAV_DEBUGDIR");
    if (folder == nullptr || *folder == '\0') {
        return;
    }
    const std::string path = std::string(folder) + "/" + OsTimeDigits(a_timeForName).text + ".log";
    CreateParentFolders(path, s_allUsersMode);
    ChangeSettings([&](OsLogSettings& a_settings) { a_settings.path = path; });
}

// Called if the log file can't be opened. Creates the folder of the file and tries again. If this
// fails, continues the log in s_fallbackPath. If this fails, too, turns logging off.
OsFd COsLogImpl::OpenLogOrFallbackFile(const std::string& a_logPath)
{
    if (errno == EMFILE || errno == ENFILE) {
        return {}; // there is no free file descriptor, so only this line is lost
    }
    const mode_t mode = OsGetSharedFileMode();
    if (!OsHasUntrustedSymlink(a_logPath)) {
        CreateParentFolders(a_logPath, mode);
    }
    OsFd file = OpenToAppend(a_logPath);
    if (!file) {
        ChangeSettings([](OsLogSettings& a_settings) { a_settings.path = s_fallbackPath; });
        file = OpenToAppend(s_fallbackPath);
    }
    if (file) {
        OsSetModeIfEmpty(file.Get(), mode);
    } else {
        m_isDisabled = 1;
    }
    return file;
}

void COsLogImpl::Flush()
{
    const std::string path = GetLogFilePath();
    OsFd file = path.empty() ? OsFd() : OpenToAppend(path);
    if (file) {
        fdatasync(file.Get());
    }
}
