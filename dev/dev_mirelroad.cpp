#include "dev/dev_mirelroad.h"

#include <array>
#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_cosspawn.h"

static std::string CreateMirelLogFolder()
{
    constexpr std::string_view last = "/driver";
    std::string folder = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    if (folder.ends_with(last)) {
        folder.resize(folder.size() - last.size());
    }
    folder += "/mirel";
    // Ignore errors, because the imaging component also works without this log folder.
    std::ignore = COsFile::Create(folder.c_str());
    return folder;
}

DevMirelLogScope::DevMirelLogScope()
    : folder("MIREL_LOGPATH", CreateMirelLogFolder()),
      level("MIREL_LOGDEBUG", COsCfg::GetText(OS_CFGTAG_DEBUG))
{
}

// Returns false while another thread holds the library lock, because that thread may still get a
// reply.
bool DevMirelConnection::HasComponentFailed()
{
    if (!lock.try_lock()) {
        return false;
    }
    const bool isLost = !IsReadyForTask();
    lock.unlock();
    return isLost;
}

// ---- Component in this process

OsPtr<DevMirelConnection> DevMirelLibrary::Open(const std::string& a_libraryPath)
{
    OsPtr<DevMirelLibrary> connection = OS_NEW(DevMirelLibrary);
    if (connection == nullptr) {
        return nullptr;
    }
    if (connection->m_library.Load(a_libraryPath) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("MIREL LoadLibrary <%s>, could not find or load DLL file...",
                     a_libraryPath.c_str());
        return nullptr;
    }
    OS_LOG_DEBUG("Loaded MIREL <%s>...", a_libraryPath.c_str());
    if (!connection->m_library.FindTaskFunction("MirEntry")) {
        OS_LOG_ERROR("Unabled to load the MirEntry for the library");
        return nullptr;
    }
    return connection;
}

bool DevMirelLibrary::SendTask(const char* a_task, std::chrono::seconds, std::string* a_reply)
{
    const bool isAnswered = m_library.SendTask(a_task, a_reply);
    OsExitThreadIfCancelled(); // ends the thread if it was given up because the component hung
    if (!isAnswered) {
        OS_LOG_ERROR("MIREL crashed...");
    }
    return isAnswered && !a_reply->empty();
}

// ---- Component in a separate program

bool DevMirelProcess::BeginClose()
{
    m_socket.Close(false); // the program then ends
    return true;
}

DevMirelProcess::~DevMirelProcess()
{
    constexpr int timeout = 1'000;
    if (!m_isConnected) {
        // End the program before the port is closed. Otherwise, another user could take over the
        // port, and the program would connect to this user.
        m_process.SpawnStop(timeout);
    }
    m_socket.Close(false);
    if (m_process.SpawnIsRunning() && m_process.SpawnWait(timeout) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SpawnWait failed (so we'll try to kill it)...");
        m_process.SpawnStop(timeout);
    }
}

OsPtr<DevMirelProcess> DevMirelProcess::StartProgram(const std::string& a_programPath,
                                                     const std::string& a_libraryPath)
{
    OsPtr<DevMirelProcess> connection = OS_NEW(DevMirelProcess);
    if (connection != nullptr) {
        connection->Start(a_programPath, a_libraryPath);
    }
    return connection;
}

OsPtr<DevMirelConnection> DevMirelProcess::Open(const std::string& a_programPath,
                                                const std::string& a_libraryPath,
                                                OsPtr<DevMirelProcess> a_startedProgram)
{
    constexpr int attempts = 3;
    constexpr int pause = 1'000;
    for (int attempt = 1; attempt <= attempts; ++attempt) {
        if (attempt > 1) {
            COsTime::Sleep(pause);
        }
        OsPtr<DevMirelProcess> connection = a_startedProgram != nullptr
                                                ? std::move(a_startedProgram)
                                                : StartProgram(a_programPath, a_libraryPath);
        if (connection == nullptr) {
            break;
        }
        if (connection->Accept()) {
            return connection;
        }
        OS_LOG_ERROR("Accept failed...(attempt %d of %d)", attempt, attempts);
    }
    return nullptr;
}

// Starts the program, which then connects to this process. The system chooses the port for this, so
// no fixed port is necessary.
void DevMirelProcess::Start(const std::string& a_programPath, const std::string& a_libraryPath)
{
    std::array<char, 64> address;
    std::array<char, 16> port;
    if (m_socket.Create(nullptr, "0", OS_SOCKETTYPE_PRIVATETCP, "RavexeMirel") != OS_STS_SUCCESS ||
        m_socket.GetAddress(address.data(), address.size(), port.data(), port.size()) !=
            OS_STS_SUCCESS ||
        m_socket.Listen(1) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Create failed...");
        return;
    }
    OS_LOG_DEBUG("spawning %s...", a_programPath.c_str());
    const std::string arguments[] = {
        "dll:" + a_libraryPath,
        std::string("addr:") + address.data(),
        std::string("port:") + port.data(),
        "pid:" + std::to_string(COsThread::GetProcessId()),
        std::string("maxmemory:") + COsCfg::GetText(OS_CFGTAG_FORCE_RAVEXE_MAX_MEMORY),
    };
    const DevMirelLogScope log;
    const EOSSTS status = m_process.Spawn(
        OS_SPAWNFLAGS_ALTSEARCH | OS_SPAWNFLAGS_APART, a_programPath.c_str(), a_programPath.c_str(),
        arguments[0].c_str(), "entry:MirEntry", arguments[1].c_str(), arguments[2].c_str(),
        arguments[3].c_str(), arguments[4].c_str(), nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Spawn failed...%d", status);
        return;
    }
    m_isStarted = true;
}

bool DevMirelProcess::Accept()
{
    constexpr unsigned timeout = 30'000; // milliseconds, in case the program hangs
    if (!m_isStarted || m_socket.Accept(timeout, &m_process, nullptr) != OS_STS_SUCCESS) {
        return false;
    }
    m_isConnected = true;
    m_socket.MonitorChildProcess(m_process.SpawnProcessId()); // reads then fail if the program ends
    return true;
}

bool DevMirelProcess::TryKillComponent()
{
    constexpr int timeout = 1'000;
    m_process.SpawnStop(timeout);
    return true;
}

bool DevMirelProcess::SendTask(const char* a_task, std::chrono::seconds a_timeout,
                               std::string* a_reply)
{
    m_isSynchronized = false;
    if (m_socket.WriteString(a_task, nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("MIREL problem...");
        return false;
    }
    m_isSynchronized = Read(a_timeout, a_reply);
    return m_isSynchronized;
}

bool DevMirelProcess::Read(std::chrono::seconds a_timeout, std::string* a_reply)
{
    constexpr std::string_view end = "</task>";
    const auto timeout = static_cast<unsigned>(std::chrono::milliseconds(a_timeout).count());
    std::array<char, 0x10000> piece;
    a_reply->clear();
    while (true) {
        unsigned size = 0;
        const EOSSTS status = m_socket.Read(reinterpret_cast<unsigned char*>(piece.data()),
                                            piece.size(), &size, timeout);
        if (status != OS_STS_SUCCESS || size == 0) {
            OS_LOG_ERROR("MIREL problem...eossts=%d offset=%zu reply=<%s>", status, a_reply->size(),
                         a_reply->c_str());
            return false;
        }
        const size_t known = a_reply->size() < end.size() ? 0 : a_reply->size() - end.size();
        a_reply->append(piece.data(), size);
        if (a_reply->find(end, known) != a_reply->npos) {
            return true;
        }
    }
}
