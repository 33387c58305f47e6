// The functions of COsLog, which call COsLogImpl. If there wasn't enough memory for a COsLogImpl,
// nothing is logged.

#include "os/base/os_coslog.h"

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <exception>

#include "os/base/os_cfgvalue.h"
#include "os/base/os_coslogimpl.h"
#include "os/base/text/os_strgive.h"

OS_GLOBAL_DEFINE(COsLog, g_poslog)
std::atomic<unsigned> g_logLevel{0};

COsLog::COsLog(const char*, const char* a_logFile, unsigned a_debugLevel, const char* a_filter)
    : m_impl(OS_NEW(COsLogImpl, *this, a_logFile, a_debugLevel, a_filter).release())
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
    g_logLevel = 0;
    if (m_impl != nullptr) {
        m_impl->StopLogCollector(); // the collector's thread uses the log until it ends
    }
}

void OsLogMessage(const char* a_file, int a_line, unsigned a_flag, const char* a_format, ...)
{
    const int error = errno;
    if (const OsGlobal<COsLog>::Reference log(g_poslog); log) {
        va_list args;
        va_start(args, a_format);
        log->MessageList(a_file, a_line, a_flag, a_format, args);
        va_end(args);
    }
    errno = error;
}

void COsLog::Message(const char* a_file, int a_line, unsigned a_flag, const char* a_format, ...)
{
    va_list args;
    va_start(args, a_format);
    MessageList(a_file, a_line, a_flag, a_format, args);
    va_end(args);
}

void COsLog::MessageList(const char* a_file, int a_line, unsigned a_flag, const char* a_format,
                         va_list a_args)
{
    if (m_impl == nullptr) {
        return;
    }
    const int error = errno;
    try {
        m_impl->Message(error, a_file, a_line, a_flag, a_format, a_args);
    } catch (const std::exception&) {
        // There isn't enough memory, so the line is lost. This isn't an error for the caller.
    }
    errno = error;
}

void COsLog::SetDebugLevel(unsigned a_debugLevel) { g_logLevel = a_debugLevel; }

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

bool COsLog::GetDebugFind() const { return m_impl != nullptr && m_impl->m_areFailedLookupsLogged; }
bool COsLog::GetIsDump() const { return m_impl != nullptr && m_impl->m_isLabelDumpOn; }
bool COsLog::GetIsMdns() const { return m_impl != nullptr && m_impl->m_isMdnsLogged; }
bool COsLog::GetIsNetXfer() const { return m_impl != nullptr && m_impl->m_isNetworkDataLogged; }
bool COsLog::GetIsPreserve() const { return m_impl != nullptr && m_impl->m_isFilePreserved; }
bool COsLog::IsFlushing() const { return m_impl != nullptr && m_impl->m_isFlushing; }

void COsLog::SetNetXfer(bool a_on)
{
    if (m_impl != nullptr) {
        m_impl->m_isNetworkDataLogged = a_on;
    }
}

int COsLog::GetDsState() const
{
    return m_impl == nullptr ? 0 : std::atomic_ref(*m_impl->m_dsState.load()).load();
}

void COsLog::SetDsState(int a_state)
{
    if (m_impl != nullptr) {
        std::atomic_ref(*m_impl->m_dsState.load()) = static_cast<unsigned char>(a_state);
    }
}

bool COsLog::GetIsTWAIN() const
{
    return m_impl != nullptr && GetDsState() != COsLogImpl::ms_notTwain;
}

int COsLog::SetHopeless(int a_off)
{
    return m_impl == nullptr ? 1 : m_impl->m_isDisabled.exchange(a_off);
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
    return m_impl == nullptr || a_buffer == nullptr || a_size == 0
               ? OS_STS_FAILED
               : OsStrCopyToBuffer(a_buffer, a_size, m_impl->GetLogFilePath());
}

int COsLog::GetLogFile(char* a_buffer, size_t a_size) const
{
    if (m_impl == nullptr) {
        return OS_STS_FAILED;
    }
    const std::string path = m_impl->GetLogFilePath();
    if (a_buffer == nullptr || path.size() + 1 >= a_size) {
        return OS_STS_BADARGUMENT;
    }
    std::memcpy(a_buffer, path.c_str(), path.size() + 1);
    return OS_STS_SUCCESS;
}

long COsLog::DisplayLength() { return OsGetCfgLong(OS_CFGTAG_DEBUG_DISPLAY_LENGTH, 0); }
