// The file names for connections through message queues and shared memory.

#include "os/channel/os_cossocketchannel.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <tuple>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_tidy.h"

static constexpr std::string_view s_pidMark = "_pid";

// Returns the current time as text. Each call in this process returns a different text.
static std::string CreateUniqueTimestamp()
{
    static OsMutex s_lock;
    static std::string s_last OS_GUARDED_BY(s_lock);
    const OsGuard guard(s_lock);
    std::string now = OsTimeDigits(OsLocalTime()).text;
    while (now == s_last) {
        COsTime::Sleep(1);
        now = OsTimeDigits(OsLocalTime()).text;
    }
    s_last = now;
    return now;
}

// Returns the process id that a file name contains, or 0 if it contains none. This is the id of the
// server that has created the file.
static uint64_t ParseServerProcessId(const std::string& a_fileName)
{
    const size_t mark = a_fileName.rfind(s_pidMark);
    return mark == std::string::npos
               ? 0
               : std::strtoull(a_fileName.c_str() + mark + s_pidMark.size(), nullptr, 10);
}

bool COsSocketChannel::IsFileOfEndedServer(const std::string& a_fileName)
{
    const uint64_t pid = ParseServerProcessId(a_fileName);
    return pid != 0 && kill(static_cast<pid_t>(pid), 0) != 0 && errno == ESRCH;
}

EOSSTS COsSocketChannel::Create(const char*, const char* a_port, const char* a_name)
{
    const std::string port = a_port;
    if (port.empty() || port == "0") {
        SetUniqueFileNames(a_name);
    } else if (!SetFileNamesFromPort(port, true)) {
        return OS_STS_FAILED;
    }
    OsCreateFolderIfMissing(GetConnectionFolder());
    return OpenConnectionFiles(true);
}

EOSSTS COsSocketChannel::Connect(const char*, const char* a_port, unsigned, bool)
{
    const std::string port = OsStrOrDefault(a_port);
    if (!SetFileNamesFromPort(port, false)) {
        return OS_STS_FAILED;
    }
    SetPeerProcess(ParseServerProcessId(port));
    return OpenConnectionFiles(false);
}

EOSSTS COsSocketChannel::GetAddress(std::string* a_address, std::string* a_port)
{
    const bool isPair = !m_readFile.empty() && !m_writeFile.empty();
    *a_address = m_connectionType.address;
    *a_port = m_readFile + (isPair ? ";" : "") + m_writeFile;
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketChannel::Read(void* a_buffer, size_t a_size, size_t* a_read,
                              const OsReadOptions& a_options)
{
    if (m_readFile.empty()) {
        OS_LOG_SEVERE("Unsupported...%d", Type());
        return OS_STS_FAILED;
    }
    const EOSSTS status = Receive(a_buffer, a_size, a_read, a_options.milliseconds);
    // Except for TCP, COsSocket::ReadString must return OS_STS_NOTOPEN after a timeout.
    return status == OS_STS_TIMEOUT && a_options.isText ? OS_STS_NOTOPEN : status;
}

EOSSTS COsSocketChannel::Write(const void* a_buffer, size_t a_size, unsigned a_timeoutMs,
                               bool a_logError)
{
    if (m_writeFile.empty()) {
        if (a_logError) {
            OS_LOG_SEVERE("Unsuppported...%d", Type());
        }
        return OS_STS_FAILED;
    }
    return Send(a_buffer, a_size, std::max(a_timeoutMs, ms_minTimeoutMs));
}

void COsSocketChannel::SetUniqueFileNames(const char* a_connectionName)
{
    const std::string rest = CreateUniqueTimestamp() + a_connectionName + std::string(s_pidMark) +
                             std::to_string(getpid()) + m_connectionType.extension;
    m_readFile = m_isReader ? "r" + rest : "";
    m_writeFile = m_isWriter ? "w" + rest : "";
}

// Sets m_readFile and m_writeFile. a_portName contains the name of the file that the server reads,
// then the name of the file that the server writes, separated by ";". If the server only reads or
// only writes, a_portName contains a single name, which begins with "r" or "w".
//
// The client reads the file that the server writes, and writes the file that the server reads.
bool COsSocketChannel::SetFileNamesFromPort(const std::string& a_portName, bool a_isServer)
{
    const size_t separator = a_portName.find(';');
    const bool isPair = a_isServer ? m_isReader && m_isWriter : separator != std::string::npos;
    if (a_portName.find('/') != std::string::npos) {
        OS_LOG_ERROR("bad port...<%s>", a_portName.c_str());
        return false;
    }
    if (isPair) {
        if (separator == std::string::npos) {
            OS_LOG_SEVERE("badly constructed name...<%s>", a_portName.c_str());
            return false;
        }
        m_readFile = a_portName.substr(0, separator);
        m_writeFile = a_portName.substr(separator + 1);
    } else if (a_isServer) {
        (m_isReader ? m_readFile : m_writeFile) = a_portName;
    } else if (a_portName.starts_with('r') || a_portName.starts_with('w')) {
        (a_portName.starts_with('r') ? m_readFile : m_writeFile) = a_portName;
    } else {
        OS_LOG_ERROR("bad port...<%s>", a_portName.c_str());
        return false;
    }
    if (!a_isServer) {
        m_readFile.swap(m_writeFile);
    }
    return true;
}

std::string COsSocketChannel::GetConnectionFolder() const
{
    const std::string logs = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    return (logs.empty() ? "/tmp" : logs) + "/" + m_connectionType.folder;
}

std::string COsSocketChannel::GetSharedFolder()
{
    const std::string common = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY);
    return common.empty() ? "/tmp" : common;
}

int COsSocketChannel::Type() const
{
    return m_connectionType.readOnly + (m_readFile.empty() ? 1 : m_writeFile.empty() ? 0 : 2);
}
