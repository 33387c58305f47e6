// COsSocket: creates the COsSocketEndpoint for the requested type of connection, and forwards each
// operation to this endpoint.

#include "os/channel/os_cossocket.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "os/base/os_mutex.h"
#include "os/base/text/os_strgive.h"
#include "os/channel/os_cossockethttp.h"
#include "os/channel/os_cossocketqueue.h"
#include "os/channel/os_cossocketshared.h"
#include "os/channel/os_cossockettcp.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"

namespace {

std::shared_ptr<COsSocketEndpoint> CreateEndpoint(EOSSOCKETTYPE a_type)
{
    switch (a_type) {
    case OS_SOCKETTYPE_TCP:
    case OS_SOCKETTYPE_PRIVATETCP:
        return OS_NEW(COsSocketTcp, a_type);
    case OS_SOCKETTYPE_SHAREDMEMORY_READONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY:
        return OS_NEW(COsSocketShared, a_type);
    case OS_SOCKETTYPE_MESSAGEQUEUE_READONLY:
    case OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY:
    case OS_SOCKETTYPE_MESSAGEQUEUE:
    case OS_SOCKETTYPE_PRIVATEQUEUE_READONLY:
    case OS_SOCKETTYPE_PRIVATEQUEUE_WRITEONLY:
        return OS_NEW(COsSocketQueue, a_type);
    default:
        return nullptr;
    }
}

// Returns the type of connection for the address that a client has specified.
EOSSOCKETTYPE GetTypeOfAddress(const char* a_address)
{
    const std::string_view address = OsStrOrDefault(a_address);
    return address == COsSocketShared::ms_address  ? OS_SOCKETTYPE_SHAREDMEMORY
           : address == COsSocketQueue::ms_address ? OS_SOCKETTYPE_MESSAGEQUEUE
                                                   : OS_SOCKETTYPE_TCP;
}

} // namespace

class COsSocketImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_possocketimpl is null...";

    ~COsSocketImpl() { Close(false); }

    // Returns the open endpoint, or null. The caller's pointer keeps the endpoint alive if another
    // thread closes the socket.
    std::shared_ptr<COsSocketEndpoint> GetEndpoint()
    {
        const OsGuard guard(m_lock);
        return m_endpoint;
    }

    // Stores the endpoint before opening it, so that another thread can cancel the connection
    // attempt.
    template <class Operation>
    EOSSTS Open(EOSSOCKETTYPE a_type, Operation a_open)
    {
        const std::shared_ptr<COsSocketEndpoint> end = CreateEndpoint(a_type);
        if (end == nullptr) {
            OS_LOG_SEVERE("Unsupported...%d", a_type);
            return OS_STS_FAILED;
        }
        ReplaceEndpoint(end, false);
        const EOSSTS status = OsCatchExceptions([&] { return a_open(*end); }, OS_STS_FAILED);
        if (status != OS_STS_SUCCESS) {
            Close(false);
        }
        return status;
    }
    void Close(bool a_graceful) { ReplaceEndpoint(nullptr, a_graceful); }

    int retry = 8;
    int sleepTime = 100;
    COsSocketHttp http;

private:
    void ReplaceEndpoint(std::shared_ptr<COsSocketEndpoint> a_endpoint, bool a_graceful)
    {
        {
            const OsGuard guard(m_lock);
            m_endpoint.swap(a_endpoint);
        }
        if (a_endpoint != nullptr) {
            a_endpoint->Close(a_graceful);
        }
    }

    OsMutex m_lock;
    std::shared_ptr<COsSocketEndpoint> m_endpoint OS_GUARDED_BY(m_lock);
};

namespace {

// Calls an operation of the open endpoint. If the socket isn't open, logs an error and returns
// OS_STS_BADARGUMENT.
template <class Operation, class... Args>
EOSSTS CallEndpoint(const OsPtr<COsSocketImpl>& a_impl, const char* a_name, Operation a_operation,
                    Args&&... a_args)
{
    return OsCallImpl(a_impl, [&](COsSocketImpl& a_socket) {
        const std::shared_ptr<COsSocketEndpoint> end = a_socket.GetEndpoint();
        return end == nullptr ? COsSocketTcp::ReportNotOpen(a_name)
                              : std::invoke(a_operation, *end, std::forward<Args>(a_args)...);
    });
}

// Like CallEndpoint, but for operations that do nothing if the socket isn't open.
template <class Operation, class... Args>
void CallEndpointIfOpen(const OsPtr<COsSocketImpl>& a_impl, Operation a_operation, Args... a_args)
{
    OsCallImpl(a_impl, [&](COsSocketImpl& a_socket) {
        if (const auto end = a_socket.GetEndpoint(); end != nullptr) {
            std::invoke(a_operation, *end, a_args...);
        }
    });
}

EOSSTS ReadFromSocket(const OsPtr<COsSocketImpl>& a_impl, void* a_buffer, size_t a_size,
                      unsigned* a_read, const OsReadOptions& a_options)
{
    *a_read = 0;
    if (a_size == 0) {
        return OS_STS_BADARGUMENT; // otherwise the result would look like a closed connection
    }
    size_t read = 0;
    const EOSSTS status =
        CallEndpoint(a_impl, "read", &COsSocketEndpoint::Read, a_buffer, a_size, &read, a_options);
    *a_read = static_cast<unsigned>(read);
    return status;
}

// Copies a text to the caller's buffer, unless that is null.
EOSSTS CopyToOptionalBuffer(const std::string& a_text, char* a_buffer, unsigned a_size)
{
    return a_buffer == nullptr ? OS_STS_SUCCESS : OsStrCopyToBuffer(a_buffer, a_size, a_text);
}

} // namespace

COsSocket::COsSocket() : m_impl(OS_NEW(COsSocketImpl)) {}
COsSocket::~COsSocket() = default;

EOSSTS COsSocket::Create(const char* a_address, const char* a_port, EOSSOCKETTYPE a_type,
                         const char* a_name)
{
    if (a_port == nullptr) {
        OS_LOG_ERROR("a_szPort is null...");
        return OS_STS_FAILED;
    }
    const auto create = [&](COsSocketEndpoint& a_end) {
        return a_end.Create(a_address, a_port, OsStrOrDefault(a_name));
    };
    return OsCallImpl(m_impl,
                      [&](COsSocketImpl& a_socket) { return a_socket.Open(a_type, create); });
}

EOSSTS COsSocket::Connect(const char* a_address, const char* a_port, const char* a_name,
                          uint64_t a_serverPid, bool a_reserved1, int a_timeoutMs, bool a_logError,
                          bool a_reserved2, EOSSOCKETTLS a_tls)
{
    OS_LOG_DEBUG("sock>>> <%s> <%s> <%s> %llu %d %d %d", OsStrOrDefault(a_address, "(null)"),
                 OsStrOrDefault(a_port, "(null)"), OsStrOrDefault(a_name, "(null)"),
                 static_cast<unsigned long long>(a_serverPid), a_timeoutMs,
                 a_reserved1 || a_reserved2, a_tls);
    const auto connect = [&](COsSocketEndpoint& a_end) {
        a_end.SetTlsMode(a_tls);
        const EOSSTS status = a_end.Connect(
            a_address, a_port, static_cast<unsigned>(std::max(a_timeoutMs, 0)), a_logError);
        // Connect may have read a process id from a_port. The caller's id replaces it.
        if (a_serverPid != 0) {
            a_end.SetPeerProcess(a_serverPid);
        }
        return status;
    };
    return OsCallImpl(m_impl, [&](COsSocketImpl& a_socket) {
        return a_socket.Open(GetTypeOfAddress(a_address), connect);
    });
}

EOSSTS COsSocket::GetAddress(char* a_address, unsigned a_addressSize, char* a_port,
                             unsigned a_portSize)
{
    std::string address;
    std::string port;
    const EOSSTS status =
        CallEndpoint(m_impl, "getaddress", &COsSocketEndpoint::GetAddress, &address, &port);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    const EOSSTS given = CopyToOptionalBuffer(address, a_address, a_addressSize);
    const EOSSTS portGiven = CopyToOptionalBuffer(port, a_port, a_portSize);
    return given == OS_STS_SUCCESS ? portGiven : given;
}

EOSSTS COsSocket::Listen(int a_backlog)
{
    return CallEndpoint(m_impl, "listen", &COsSocketEndpoint::Listen, a_backlog);
}

EOSSTS COsSocket::Accept(unsigned a_timeoutMs, COsThread* a_clientProcess, COsSync*)
{
    const uint64_t pid = a_clientProcess == nullptr ? 0 : a_clientProcess->SpawnProcessId();
    if (pid != 0) {
        MonitorChildProcess(pid);
    } else if (a_clientProcess != nullptr && a_clientProcess->SpawnHasEnded()) {
        return OS_STS_PEERDIED; // the client has ended, so it can't connect any more
    }
    return CallEndpoint(m_impl, "accept", &COsSocketEndpoint::Accept, a_timeoutMs);
}

EOSSTS COsSocket::Read(unsigned char* a_buffer, unsigned a_size, unsigned* a_read,
                       unsigned a_timeoutMs, unsigned a_tag, COsThread*, COsSync*, bool a_quiet)
{
    return ReadFromSocket(m_impl, a_buffer, a_size, a_read, {a_timeoutMs, a_tag, a_quiet, false});
}

EOSSTS COsSocket::ReadString(char* a_buffer, unsigned a_size, unsigned* a_read,
                             unsigned a_timeoutMs, unsigned)
{
    std::memset(a_buffer, 0, a_size);
    return ReadFromSocket(m_impl, a_buffer, a_size, a_read, {a_timeoutMs, 0, false, true});
}

EOSSTS COsSocket::Write(const unsigned char* a_buffer, unsigned a_size, unsigned* a_written,
                        unsigned a_timeoutMs, unsigned, bool a_logError)
{
    const EOSSTS status = CallEndpoint(m_impl, "write", &COsSocketEndpoint::Write, a_buffer, a_size,
                                       a_timeoutMs, a_logError);
    if (a_written != nullptr) {
        *a_written = status == OS_STS_SUCCESS ? a_size : 0;
    }
    return status;
}

EOSSTS COsSocket::WriteString(const char* a_text, unsigned* a_written, bool a_logError)
{
    return Write(reinterpret_cast<const unsigned char*>(a_text),
                 static_cast<unsigned>(std::strlen(a_text)), a_written, 0, 0, a_logError);
}

EOSSTS COsSocket::Select(int* a_read, int* a_write, int* a_except, unsigned a_timeoutMs, unsigned,
                         COsThread*, COsSync*, bool a_logError)
{
    return CallEndpoint(m_impl, "select", &COsSocketEndpoint::Select, a_read, a_write, a_except,
                        a_timeoutMs, a_logError);
}

int COsSocket::IsSecure()
{
    return OsCallImpl(m_impl, [](COsSocketImpl& a_socket) {
        const std::shared_ptr<COsSocketEndpoint> end = a_socket.GetEndpoint();
        return end == nullptr ? 0 : end->GetTlsVersion();
    });
}

long COsSocket::GetPeerUser()
{
    return OsCallImplOr(-1L, m_impl, [](COsSocketImpl& a_socket) {
        const std::shared_ptr<COsSocketEndpoint> end = a_socket.GetEndpoint();
        return end == nullptr ? -1L : end->GetPeerUserId();
    });
}

void COsSocket::CancelSelect() { CallEndpointIfOpen(m_impl, &COsSocketEndpoint::CancelInputWaits); }
void COsSocket::Close(bool a_graceful) { OsCallImpl(m_impl, &COsSocketImpl::Close, a_graceful); }
void COsSocket::MonitorChildProcess(uint64_t a_pid)
{
    CallEndpointIfOpen(m_impl, &COsSocketEndpoint::SetPeerProcess, a_pid);
}

EOSSTS COsSocket::SetBufferSizes(unsigned a_send, unsigned a_receive)
{
    return CallEndpoint(m_impl, "setbuffersizes", &COsSocketEndpoint::SetBufferSizes, a_send,
                        a_receive);
}

EOSSTS COsSocket::GetBufferSizes(unsigned* a_send, unsigned* a_receive)
{
    unsigned send = 0;
    unsigned receive = 0;
    const EOSSTS status =
        CallEndpoint(m_impl, "getbuffersizes", &COsSocketEndpoint::GetBufferSizes, &send, &receive);
    *(a_send == nullptr ? &send : a_send) = send;
    *(a_receive == nullptr ? &receive : a_receive) = receive;
    return status;
}

int COsSocket::GetRetry() { return OsCallImplOr(1, m_impl, &COsSocketImpl::retry); }
void COsSocket::SetRetry(int a_retry)
{
    OsCallImpl(m_impl, [&](COsSocketImpl& a_socket) { a_socket.retry = a_retry; });
}
int COsSocket::GetSleepTime() { return OsCallImplOr(1, m_impl, &COsSocketImpl::sleepTime); }
void COsSocket::SetSleepTime(int a_milliseconds)
{
    OsCallImpl(m_impl, [&](COsSocketImpl& a_socket) { a_socket.sleepTime = a_milliseconds; });
}

EOSSTS COsSocket::HttpRequest(const char* a_url, const char* a_method, const void* a_body,
                              unsigned a_bodySize, void** a_reply, unsigned* a_replySize,
                              unsigned a_timeoutMs, EOSSTS (*)(void*), void*, int* a_httpStatus)
{
    const OsHttpRequest request = {a_url,       a_method, a_body,      a_bodySize,
                                   a_timeoutMs, a_reply,  a_replySize, a_httpStatus};
    return OsCallImpl(m_impl,
                      [&](COsSocketImpl& a_socket) { return a_socket.http.SendRequest(request); });
}

void COsSocket::HttpCancel(bool)
{
    OsCallImpl(m_impl, [](COsSocketImpl& a_socket) { a_socket.http.Cancel(); });
}

EOSSOCKETTYPE COsSocket::GetPreferredSocketType()
{
    switch (COsCfg::GetLong(OS_CFGTAG_FORCE_GUI_SOCKETS, 0)) {
    case OS_SOCKETTYPE_TCP:
        return OS_SOCKETTYPE_TCP;
    case OS_SOCKETTYPE_SHAREDMEMORY_READONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY:
        return OS_SOCKETTYPE_SHAREDMEMORY;
    default:
        return OS_SOCKETTYPE_MESSAGEQUEUE;
    }
}
