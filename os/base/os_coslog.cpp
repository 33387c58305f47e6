// COsLog: its settings, and the way from a call to the file.

#include "os/base/os_coslog.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>

#include "os/base/os_coslogimpl.h"
#include "os/base/os_object.h"
#include "os/config/os_coscfg.h"

namespace {

constexpr int g_echoToStandardError = 2; // a bit of the assert mode

int AssertModeFromEnvironment()
{
    const char* mode = std::getenv("TAV_ASSERT");
    return mode == nullptr || *mode == '\0' ? 3 : static_cast<int>(std::strtol(mode, nullptr, 0));
}

std::string ToLower(std::string_view a_text)
{
    std::string text(a_text);
    std::transform(text.begin(), text.end(), text.begin(),
                   [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return text;
}

std::vector<std::string_view> Split(std::string_view a_text, std::string_view a_blanks)
{
    std::vector<std::string_view> words;
    size_t begin = 0;
    while ((begin = a_text.find_first_not_of(a_blanks, begin)) != std::string_view::npos) {
        const size_t end = std::min(a_text.find_first_of(a_blanks, begin), a_text.size());
        words.push_back(a_text.substr(begin, end - begin));
        begin = end;
    }
    return words;
}

// Words of a filter that stand for several sources.
constexpr struct {
    std::string_view word;
    std::string_view sources;
} g_groups[] = {
    {"twain", "tavdat twn_ db_cdbdatum"},
    {"wire", "tavhal tavprot"},
    {"xml", "twn_ctwngui img_cimgmirel"},
};

std::string ExpandGroups(std::string_view a_filter)
{
    std::string filter;
    for (const std::string_view word : Split(a_filter, " \t")) {
        const std::string lower = ToLower(word);
        const auto group = std::find_if(std::begin(g_groups), std::end(g_groups),
                                        [&](const auto& a_group) { return a_group.word == lower; });
        filter += filter.empty() ? "" : " ";
        filter += group == std::end(g_groups) ? lower : group->sources;
    }
    return filter;
}

// A path may begin with the value of an environment variable: @HOME@/tav.log.
bool ExpandVariable(std::string_view a_path, std::string* a_expanded)
{
    const size_t end = a_path.rfind('@');
    if (end == std::string_view::npos || end == 0) {
        *a_expanded = a_path;
        return false;
    }
    const char* value = std::getenv(std::string(a_path.substr(1, end - 1)).c_str());
    *a_expanded = value == nullptr || *value == '\0' ? "." : value;
    *a_expanded += a_path.substr(end + 1);
    return true;
}

std::string LibraryName()
{
    Dl_info info = {};
    if (dladdr(reinterpret_cast<void*>(&LibraryName), &info) == 0 || info.dli_fname == nullptr) {
        return {};
    }
    const std::string_view path = info.dli_fname;
    return std::string(path.substr(path.rfind('/') + 1));
}

// The log file of a start: behind a variable stands a name without the library's part.
std::string FirstPath(const char* a_logFile)
{
    std::string path;
    if (a_logFile == nullptr || !ExpandVariable(a_logFile, &path)) {
        return path;
    }
    std::replace(path.begin(), path.end(), '\\', '/');
    const size_t name = path.rfind('/') + 1;
    const size_t extension = path.rfind('.');
    if (extension != std::string::npos && extension >= name) {
        path.resize(extension);
    }
    return path + "_" + LibraryName() + ".log";
}

} // namespace

void OsLogSettings::SetFilter(std::string_view a_filter)
{
    filter = a_filter;
    included.clear();
    excluded.clear();
    for (const std::string_view word : Split(filter, " ")) {
        if (word.front() == '~') {
            excluded.emplace_back(word.substr(1));
        } else {
            included.emplace_back(word);
        }
    }
}

bool OsLogSettings::Wants(std::string_view a_source) const
{
    const auto isPart = [&](const std::string& a_word) {
        return a_source.find(a_word) != std::string_view::npos;
    };
    return (included.empty() || std::any_of(included.begin(), included.end(), isPart)) &&
           std::none_of(excluded.begin(), excluded.end(), isPart);
}

COsLogImpl::COsLogImpl(COsLog& a_log, const char* a_uniqueName, const char* a_logFile,
                       unsigned a_debugLevel, const char* a_filter)
    : m_assertMode(AssertModeFromEnvironment()), m_log(a_log),
      m_uniqueName(a_uniqueName == nullptr ? "" : a_uniqueName)
{
    auto settings = std::make_shared<OsLogSettings>();
    settings->path = FirstPath(a_logFile);
    settings->SetFilter(a_filter == nullptr ? "" : a_filter);
    m_isOff = settings->path.empty();
    m_settings = std::move(settings);
    TakeLevel(a_debugLevel);
    BeginAge();
}

void COsLogImpl::TakeLevel(unsigned a_level)
{
    static constexpr struct {
        unsigned bit;
        std::atomic<bool> COsLogImpl::*flag;
        bool isKept; // in the working level
    } switches[] = {
        {OS_LOGLEVEL_DUMP, &COsLogImpl::m_isDump, false},
        {OS_LOGLEVEL_MDNS, &COsLogImpl::m_isMdns, false},
        {OS_LOGLEVEL_NETXFER, &COsLogImpl::m_isNetXfer, false},
        {OS_LOGLEVEL_FIND, &COsLogImpl::m_isFind, false},
        {OS_LOGLEVEL_ERRORSONLY, &COsLogImpl::m_isErrorsOnly, true},
    };
    m_givenLevel = a_level;
    for (const auto& row : switches) {
        if ((a_level & row.bit) != 0) {
            this->*row.flag = true;
            a_level &= row.isKept ? ~0U : ~row.bit;
        }
    }
    m_log.SetDebugLevel(a_level);
}

void COsLogImpl::Change(const std::function<void(OsLogSettings&)>& a_change)
{
    std::lock_guard guard(m_changeLock);
    auto settings = std::make_shared<OsLogSettings>(*m_settings.load());
    a_change(*settings);
    m_settings = std::move(settings);
}

void COsLogImpl::Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
                       unsigned char* a_dsState)
{
    const std::string oldPath = GetPath();
    std::string newPath = oldPath;
    if (a_logFile != nullptr) {
        ExpandVariable(a_logFile, &newPath);
    }
    m_wantsDebugFolder = true;
    m_isOff = newPath.empty();
    if (newPath.empty()) {
        return;
    }
    m_wantsInformation = a_logFile != nullptr && (m_wantsInformation || newPath != oldPath);
    Change([&](OsLogSettings& a_settings) {
        a_settings.path = newPath;
        if (a_filter != nullptr) {
            a_settings.SetFilter(ExpandGroups(a_filter));
        }
    });
    // Only here, not at the start: a start always begins with an empty file.
    if ((a_debugLevel & OS_LOGLEVEL_PRESERVE) != 0) {
        m_isPreserve = true;
    }
    TakeLevel(a_debugLevel);
    m_log.SetDebugLevel(m_log.GetDebugLevel() & ~OS_LOGLEVEL_PRESERVE);
    if (a_dsState != nullptr) {
        m_dsState = a_dsState;
    }
    if (m_log.GetDebugLevel() != 0) {
        m_log.Message(OS_SOURCE, __LINE__, OS_LOGFLAG_EXCHANGE, "### OsServicesStart...");
    }
}

void COsLogImpl::Message(int a_error, const char* a_file, int a_line, unsigned a_flag,
                         const char* a_format, va_list a_args)
{
    OsLogSlot* slot = IsWanted(a_flag) ? FindSlot() : nullptr;
    bool isWritten = false;
    if (slot != nullptr && !slot->busy) {
        slot->busy = true;
        slot->error = a_error;
        slot->line = a_line;
        isWritten = WriteLine(*slot, a_file, a_flag, a_format, a_args);
        slot->busy = false;
    }
    if (a_flag != OS_LOGFLAG_SEVERE || m_assertMode == 0) {
        return;
    }
    if (m_log.GetDebugLevel() != 0 && (m_assertMode & g_echoToStandardError) != 0) {
        std::fprintf(stderr, "<%s> <%d> <%s>\r\n", a_file, a_line, a_format);
        std::fflush(stderr);
    }
    if (!isWritten) {
        Flush(); // what was written went to the disk with its line
    }
}

COsLog::COsLog(const char* a_uniqueName, const char* a_logFile, unsigned a_debugLevel,
               const char* a_filter)
    : m_impl(OS_NEW(COsLogImpl, *this, a_uniqueName, a_logFile, a_debugLevel, a_filter).release())
{
}

COsLog::~COsLog()
{
    if (GetDebugLevel() != 0) {
        Message(OS_SOURCE, __LINE__, OS_LOGFLAG_DEBUG, "mem>>> addr:%p delete-object",
                static_cast<void*>(m_impl.get()));
    }
    if (g_poslog == this) {
        g_poslog = nullptr;
    }
}

void COsLog::Message(const char* a_file, int a_line, unsigned a_flag, const char* a_format, ...)
{
    if (m_impl == nullptr) {
        return;
    }
    const int error = errno;
    OsNoCancel noCancel;
    va_list args;
    va_start(args, a_format);
    m_impl->Message(error, a_file, a_line, a_flag, a_format, args);
    va_end(args);
    errno = error;
}

void COsLog::Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
                   unsigned char* a_dsState)
{
    if (m_impl != nullptr) {
        m_impl->Setup(a_logFile, a_debugLevel, a_filter, a_dsState);
    }
}

void COsLog::Flush()
{
    if (m_impl != nullptr) {
        m_impl->Flush();
    }
}

bool COsLog::GetDebugFind() const { return m_impl != nullptr && m_impl->m_isFind; }
bool COsLog::GetIsDump() const { return m_impl != nullptr && m_impl->m_isDump; }
bool COsLog::GetIsMdns() const { return m_impl != nullptr && m_impl->m_isMdns; }
bool COsLog::GetIsNetXfer() const { return m_impl != nullptr && m_impl->m_isNetXfer; }
bool COsLog::GetIsPreserve() const { return m_impl != nullptr && m_impl->m_isPreserve; }
bool COsLog::IsFlushing() const { return m_impl != nullptr && m_impl->m_isFlushing; }

void COsLog::SetNetXfer(bool a_on)
{
    if (m_impl != nullptr) {
        m_impl->m_isNetXfer = a_on;
    }
}

int COsLog::GetDsState() const { return m_impl == nullptr ? 0 : *m_impl->m_dsState.load(); }

void COsLog::SetDsState(int a_state)
{
    if (m_impl != nullptr) {
        *m_impl->m_dsState.load() = static_cast<unsigned char>(a_state);
    }
}

bool COsLog::GetIsTWAIN() const
{
    return m_impl != nullptr && GetDsState() != COsLogImpl::ms_notTwain;
}

int COsLog::SetHopeless(int a_off)
{
    return m_impl == nullptr ? 1 : m_impl->m_isOff.exchange(a_off);
}

void COsLog::EnableAssert(int a_mode)
{
    if (m_impl != nullptr) {
        m_impl->m_assertMode = a_mode;
    }
}

void COsLog::Assert() {}

int COsLog::GetFilename(char* a_buffer, size_t a_size) const
{
    if (m_impl == nullptr || a_buffer == nullptr || a_size == 0) {
        return OS_STS_FAILED;
    }
    const std::string path = m_impl->GetPath();
    const bool fits = path.size() < a_size;
    std::memcpy(a_buffer, path.c_str(), fits ? path.size() + 1 : 0);
    if (!fits) {
        *a_buffer = '\0';
    }
    return fits ? OS_STS_SUCCESS : OS_STS_NOROOM;
}

int COsLog::GetLogFile(char* a_buffer, size_t a_size) const
{
    if (m_impl == nullptr) {
        return OS_STS_FAILED;
    }
    const std::string path = m_impl->GetPath();
    if (a_buffer == nullptr || path.size() + 1 >= a_size) {
        return OS_STS_BADARGUMENT;
    }
    std::memcpy(a_buffer, path.c_str(), path.size() + 1);
    return OS_STS_SUCCESS;
}

long COsLog::DisplayLength() { return COsCfg::GetLong(OS_CFGTAG_DEBUG_DISPLAY_LENGTH, 0); }
