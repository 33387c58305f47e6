// The log collector: a thread that receives data from other processes, and appends it to the log
// files that they specify.

#include "os/channel/os_coslogcollector.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fcntl.h>
#include <optional>
#include <string>
#include <string_view>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

#include "os/base/os_fd.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/channel/os_coslogcollectorfile.h"
#include "os/channel/os_cossocket.h"
#include "os/channel/os_cossockettcp.h"
#include "os/channel/os_tcppeer.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"
#include "os/process/os_forkguard.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t s_readSize = 65535;
constexpr size_t s_clients = 64; // the maximum number of connected clients; others have to wait
constexpr std::chrono::seconds s_timeout(1);
constexpr std::string_view s_headerEnd = "</log>";

std::string GetElementOrDefault(const char* a_fallback, const char* a_xml, const char* a_name)
{
    const std::string content = OsXmlReadElement(a_xml, a_name);
    return content.empty() ? a_fallback : content;
}

} // namespace

class COsLogCollectorImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_poslogcollectorimpl is null...";

    explicit COsLogCollectorImpl(const char* a_text);
    ~COsLogCollectorImpl() { Stop(); }

    EOSSTS Start();
    void Stop();
    bool LockTest();
    EOSSTS Send(const char* a_logFile, const void* a_data, size_t a_size);
    const char* Show(bool a_print);

private:
    struct Client {
        OsFd socket;
        std::optional<uid_t> user;
        OsFd file; // opened when the header has been received
        std::string header;
        Clock::time_point lastReceived = Clock::now(); // at first the time of the connection
    };

    std::string GetLogFolder() const;
    std::string GetLockFilePath() const { return GetLogFolder() + "/logcollector.txt"; }
    EOSSTS StartListening();
    EOSSTS Lock();
    void Run();
    bool CanAcceptClient();
    void AcceptClient();
    bool ReceiveLogData(Client& a_client);

    std::string m_address;
    std::string m_port;
    std::string m_logFile;
    // The folders in which clients of this user and of root may write log files. They are
    // determined at the start, because the configuration may be deleted before the thread ends.
    std::vector<std::string> m_allowedFolders;
    // The folders in which clients of other users may write log files: the data folder of the
    // product, unless only this user can write there.
    std::vector<std::string> m_sharedFolders;
    OsFd m_lock; // the lock file, which is locked from Start to Stop
    std::optional<OsForkGuard> m_lockForkGuard;
    OsPtr<COsSocketTcp> m_listener;
    std::optional<OsForkGuard> m_portForkGuard;
    OsPtr<COsThread> m_thread;
    std::vector<Client> m_clients; // only used by the thread
};

COsLogCollectorImpl::COsLogCollectorImpl(const char* a_text)
{
    const char* text = OsStrOrDefault(a_text);
    m_address = GetElementOrDefault("127.0.0.1", text, "ip");
    m_port = GetElementOrDefault("41114", text, "port");
    m_logFile = *text == '<' ? "" : text;
}

std::string COsLogCollectorImpl::GetLogFolder() const
{
    return m_logFile.empty() ? COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)
                             : m_logFile.substr(0, m_logFile.rfind('/'));
}

EOSSTS COsLogCollectorImpl::Start()
{
    if (m_thread != nullptr) {
        return OS_STS_SUCCESS;
    }
    if (LockTest()) {
        return OS_STS_BUSY;
    }
    EOSSTS status = StartListening();
    if (status == OS_STS_SUCCESS) {
        m_thread = OS_NEW(COsThread);
        status =
            m_thread == nullptr
                ? OS_STS_NOROOM
                : m_thread->Start("LogAccept", OsThreadMethod<&COsLogCollectorImpl::Run>, this);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Start failed...%d", status);
        Stop();
    }
    return status;
}

// Opens and locks the lock file. Empties it only after locking it, because another collector may be
// using it.
EOSSTS COsLogCollectorImpl::Lock()
{
    const std::string path = GetLockFilePath();
    {
        const OsBlockForkScope alone;
        m_lock = OsOpenFile(path, O_WRONLY | O_CREAT, 0666);
        m_lockForkGuard.emplace(m_lock.Get());
    }
    if (!m_lock) {
        return OS_STS_FAILED;
    }
    if (flock(m_lock.Get(), LOCK_EX | LOCK_NB) != 0) {
        return OS_STS_BUSY;
    }
    OsSetSharedFileMode(path, m_lock.Get());
    return ftruncate(m_lock.Get(), 0) == 0 ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsLogCollectorImpl::StartListening()
{
    const std::string folder = GetLogFolder();
    if (folder.empty()) {
        OS_LOG_ERROR("there is no log folder...");
        return OS_STS_FAILED;
    }
    const std::string configured = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    m_allowedFolders = OsGetAllowedLogFolders(configured.empty() ? folder : configured);
    const std::string& root = m_allowedFolders.front();
    m_sharedFolders.clear();
    if (!OsIsProtectedFile(root, OsOpenFile(root, O_PATH | O_DIRECTORY))) {
        m_sharedFolders.push_back(root);
    }
    m_listener = OS_NEW(COsSocketTcp);
    if (m_listener == nullptr) {
        return OS_STS_NOROOM;
    }
    if (const EOSSTS status = Lock(); status != OS_STS_SUCCESS) {
        return status;
    }
    std::string address;
    std::string port;
    if (m_listener->Create(m_address.c_str(), m_port.c_str(), "") != OS_STS_SUCCESS ||
        m_listener->Listen(s_clients) != OS_STS_SUCCESS ||
        m_listener->GetAddress(&address, &port) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    m_portForkGuard.emplace(m_listener->GetListener());
    const std::string text = " <log><ip>" + address + "</ip><port>" + port + "</port><log>";
    return OsWriteAll(m_lock.Get(), text.data(), text.size()) ? OS_STS_SUCCESS : OS_STS_FAILED;
}

void COsLogCollectorImpl::Stop()
{
    if (m_thread != nullptr) {
        m_thread->Halt();
        shutdown(m_listener->GetListener(), SHUT_RDWR); // wakes the thread
        m_thread->End(5000);
    }
    m_thread.reset();
    m_clients.clear();
    m_portForkGuard.reset();
    m_listener.reset();
    m_lockForkGuard.reset();
    m_lock.Reset();
}

bool COsLogCollectorImpl::LockTest()
{
    if (m_thread != nullptr) {
        return false;
    }
    COsFile lock;
    if (lock.Open(GetLockFilePath().c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_WRITE,
                  OS_FILESHARE_NONE) == OS_STS_FILEINUSE) {
        return true;
    }
    // A collector with another log folder also has another lock file. To detect such a collector,
    // try to connect to its port.
    COsSocket probe;
    return probe.Connect(m_address.c_str(), m_port.c_str(), "LockTest", 0, false, 1000, false) ==
           OS_STS_SUCCESS;
}

EOSSTS COsLogCollectorImpl::Send(const char* a_logFile, const void* a_data, size_t a_size)
{
    char header[1024];
    if (a_logFile == nullptr ||
        COsString::SStrPrintf(header, sizeof header, "<log><logfile><![CDATA[%s]]></logfile></log>",
                              a_logFile) < 0) {
        return OS_STS_BADARGUMENT;
    }
    COsSocket socket;
    EOSSTS status = socket.Connect(m_address.c_str(), m_port.c_str(), "Send");
    if (status == OS_STS_SUCCESS) {
        status = socket.WriteString(header, nullptr);
    }
    if (status == OS_STS_SUCCESS) {
        status = socket.Write(static_cast<const unsigned char*>(a_data),
                              static_cast<unsigned>(a_size), nullptr);
    }
    socket.Close(true);
    return status;
}

const char* COsLogCollectorImpl::Show(bool a_print)
{
    const bool isOwner = m_thread != nullptr;
    const bool isElsewhere = !isOwner && LockTest();
    if (a_print && isOwner) {
        std::printf("log: <%s>\r\n", m_logFile.empty() ? "(null)" : m_logFile.c_str());
    } else if (a_print) {
        std::printf("log collector is %s...\r\n",
                    isElsewhere ? "running in another process" : "not running");
    }
    return isOwner ? "success" : isElsewhere ? "notowner" : "notavailable";
}

void COsLogCollectorImpl::Run()
{
    while (m_thread->GetCommand() == OS_THREADCMD_RUN) {
        std::vector<pollfd> waiting = {
            {CanAcceptClient() ? m_listener->GetListener() : -1, POLLIN, 0}};
        for (const Client& client : m_clients) {
            waiting.push_back({client.socket.Get(), POLLIN, 0});
        }
        OsPollCancellable(waiting.data(), waiting.size(), 1000);
        // Check the clients from the last to the first, so that erasing a client doesn't change the
        // indexes of the remaining ones.
        for (size_t i = m_clients.size(); i > 0; --i) {
            if (waiting[i].revents != 0 && !ReceiveLogData(m_clients[i - 1])) {
                m_clients.erase(m_clients.begin() + static_cast<ptrdiff_t>(i) - 1);
            }
        }
        if (waiting[0].revents != 0) {
            AcceptClient();
        }
    }
}

// Returns true if another client can be accepted. If the limit is reached and a new client is
// waiting, first disconnects a client that has sent no data for at least a second.
bool COsLogCollectorImpl::CanAcceptClient()
{
    if (m_clients.size() < s_clients) {
        return true;
    }
    pollfd next = {m_listener->GetListener(), POLLIN, 0};
    const auto silent = std::ranges::min_element(m_clients, {}, &Client::lastReceived);
    if (Clock::now() - silent->lastReceived < s_timeout || poll(&next, 1, 0) <= 0) {
        return false;
    }
    m_clients.erase(silent);
    return true;
}

void COsLogCollectorImpl::AcceptClient()
{
    OsFd socket(accept4(m_listener->GetListener(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (socket) {
        // Find the user now, because this isn't possible after the client has closed its socket.
        const std::optional<uid_t> user = OsGetTcpPeerUser(socket.Get());
        m_clients.push_back({std::move(socket), user, {}, {}});
    } else if (!OsIsErrnoTemporary()) {
        // There are probably no free file descriptors. The client is still waiting, so the next
        // poll would return immediately. This pause prevents a busy loop.
        m_thread->Rest(100);
    }
}

// Receives data from a client and writes it to the log file. Returns false if the client must be
// disconnected.
bool COsLogCollectorImpl::ReceiveLogData(Client& a_client)
{
    char buffer[s_readSize];
    const ssize_t count = recv(a_client.socket.Get(), buffer, sizeof buffer, 0);
    if (count <= 0) {
        return count < 0 && OsIsErrnoTemporary();
    }
    a_client.lastReceived = Clock::now();
    std::string_view data(buffer, static_cast<size_t>(count));
    const bool isLast = data.back() == '\0';
    data.remove_suffix(isLast ? 1 : 0);
    if (!a_client.file) {
        a_client.header += data;
        const size_t end = a_client.header.find(s_headerEnd);
        if (end == std::string::npos) {
            return !isLast && a_client.header.size() < s_readSize;
        }
        const std::string path = OsXmlReadElement(a_client.header, "logfile");
        const bool isTrusted = a_client.user == geteuid() || a_client.user == uid_t{0};
        a_client.file =
            OsOpenLogFileForAppending(isTrusted ? m_allowedFolders : m_sharedFolders, path);
        if (!a_client.file) {
            return false;
        }
        data = std::string_view(a_client.header).substr(end + s_headerEnd.size());
    }
    return OsWriteAll(a_client.file.Get(), data.data(), data.size()) && !isLast;
}

COsLogCollector::COsLogCollector(const char* a_text) : m_impl(OS_NEW(COsLogCollectorImpl, a_text))
{
}
COsLogCollector::~COsLogCollector() = default;

EOSSTS COsLogCollector::Start() { return OsCallImpl(m_impl, &COsLogCollectorImpl::Start); }
void COsLogCollector::Stop() { OsCallImpl(m_impl, &COsLogCollectorImpl::Stop); }
bool COsLogCollector::LockTest() { return OsCallImpl(m_impl, &COsLogCollectorImpl::LockTest); }
EOSSTS COsLogCollector::Send(const char* a_logFile, const void* a_data, size_t a_size)
{
    return OsCallImpl(m_impl, &COsLogCollectorImpl::Send, a_logFile, a_data, a_size);
}
const char* COsLogCollector::Show(bool a_print)
{
    return OsCallImplOr("notavailable", m_impl, &COsLogCollectorImpl::Show, a_print);
}
