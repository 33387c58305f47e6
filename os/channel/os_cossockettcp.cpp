// TCP connections. Other threads can cancel the waits.

#include "os/channel/os_cossockettcp.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

#include "os/channel/os_tcppeer.h"
#include "os/config/os_coscfg.h"

namespace {

// Carries a connection's bytes over a TCP socket, either directly or through TLS. A server calls
// Create, Listen and Accept, and a client calls Connect; both end with the connected socket in
// m_peer, which Read and Write use. The sockets are nonblocking: an operation is tried first, and
// while it reports OS_STS_NOTAVAILABLE, RepeatUntilDone sleeps in a cancellable poll and tries
// again. Close ends the waits and shuts the connection down, but the descriptors are closed by the
// destructor.
constexpr int s_on = 1;
constexpr unsigned s_handshakeTimeoutMs = 10'000;
// Shorter than the limit for required TLS, because a connection without TLS is still tried
// afterwards and the user waits for both.
constexpr unsigned s_optionalTlsTimeoutMs = 3'000;

// The retry loops need SOCK_NONBLOCK, since a blocking call couldn't be cancelled. SOCK_CLOEXEC
// keeps programs started by this process from inheriting the socket and holding the connection
// open.
int OpenSocket()
{
    return socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP);
}

// A server that is created without a host is therefore reachable only from its own computer.
const char* GetHostOrLoopback(const char* a_host)
{
    return a_host == nullptr || *a_host == '\0' ? "127.0.0.1" : a_host;
}

} // namespace

COsSocketTcp::~COsSocketTcp()
{
    // After Accept, m_listener is -1, for which close() just returns an error. The descriptors are
    // kept until here because another thread may still use them after Close, and the system could
    // give a freed number to a different file.
    close(m_listener);
    close(m_peer);
}

EOSSTS COsSocketTcp::ReportNotOpen(const char* a_operation, bool a_logError)
{
    if (a_logError) {
        OS_LOG_ERROR("sock>>> %s: must open a socket first...", a_operation);
    }
    return OS_STS_BADARGUMENT;
}

std::vector<sockaddr_in> COsSocketTcp::ResolveHost(const char* a_host, int a_port)
{
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    // Without a socket type, getaddrinfo would list the same address once for each type, and
    // Connect would try it repeatedly.
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* list = nullptr;
    // A failed lookup gives an empty list, which Create and Connect treat as a failure.
    if (getaddrinfo(GetHostOrLoopback(a_host), nullptr, &wanted, &list) != 0) {
        return {};
    }
    std::vector<sockaddr_in> addresses;
    for (const addrinfo* entry = list; entry != nullptr; entry = entry->ai_next) {
        addresses.push_back(*reinterpret_cast<const sockaddr_in*>(entry->ai_addr));
        addresses.back().sin_port = htons(static_cast<uint16_t>(a_port));
    }
    freeaddrinfo(list);
    return addresses;
}

EOSSTS COsSocketTcp::Create(const char* a_address, const char* a_port, const char*)
{
    // Stored in the member at once, so the destructor closes the socket if a later step fails.
    m_listener = OpenSocket();
    if (m_listener < 0) {
        OS_LOG_ERROR("sock>>> create: socket failed...");
        return OS_STS_FAILED;
    }
    // SO_KEEPALIVE also applies to the accepted connection, and detects that the client's computer
    // no longer responds. SO_REUSEADDR lets a restarted server use its port again, even if old
    // connections are still closing.
    if (setsockopt(m_listener, SOL_SOCKET, SO_KEEPALIVE, &s_on, sizeof s_on) != 0 ||
        setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &s_on, sizeof s_on) != 0) {
        OS_LOG_ERROR("sock>>> create: setsockopt failed...");
        return OS_STS_FAILED;
    }
    // Port "0" lets the system choose a free port. Only the first address is bound.
    const std::vector<sockaddr_in> addresses = ResolveHost(a_address, std::atoi(a_port));
    sockaddr_in bound = addresses.empty() ? sockaddr_in{} : addresses.front();
    socklen_t size = sizeof bound;
    OS_LOG_DEBUG("sock>>> sin_family:%d sin_port:%04x sin_addr.s_addr:%08x", bound.sin_family,
                 bound.sin_port, bound.sin_addr.s_addr);
    if (addresses.empty() || ::bind(m_listener, reinterpret_cast<sockaddr*>(&bound), size) != 0 ||
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&bound), &size) != 0) {
        OS_LOG_ERROR("sock>>> create: bind failed...");
        return OS_STS_FAILED;
    }
    m_address = GetHostOrLoopback(a_address);
    // Take the port from getsockname, not from a_port. If port 0 was requested, GetAddress must
    // return the port that the system chose.
    m_port = ntohs(bound.sin_port);
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketTcp::Listen(int a_backlog)
{
    if (m_listener < 0) {
        OS_LOG_ERROR("sock>>> listen: must call SocketCreate() first...");
        return OS_STS_BADARGUMENT;
    }
    if (listen(m_listener, a_backlog) != 0) {
        OS_LOG_ERROR("sock>>> listen: listen failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketTcp::Accept(unsigned a_timeoutMs)
{
    if (m_listener < 0) {
        OS_LOG_ERROR("sock>>> accept: must call SocketCreate() first...");
        return OS_STS_BADARGUMENT;
    }
    const int listener = m_listener;
    OsFd peer;
    bool hasRejected = false;
    const auto accept = [&] {
        peer.Reset(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
        // The comparison also rejects a client whose user can't be determined, because an empty
        // optional differs from each user ID.
        if (peer && m_isPrivate && OsGetTcpPeerUser(peer.Get()) != geteuid()) {
            peer.Reset();
            if (!std::exchange(hasRejected, true)) { // the client may connect again and again
                OS_LOG_ERROR("sock>>> accept: rejected a client of another user...%d", m_port);
            }
            // A rejected client doesn't end the wait. The next one can still be accepted within
            // the same deadline.
            return OS_STS_NOTAVAILABLE;
        }
        if (peer) {
            return OS_STS_SUCCESS;
        }
        // The client may have disconnected before it was accepted.
        if (OsIsErrnoTemporary() || errno == ECONNABORTED) {
            return OS_STS_NOTAVAILABLE;
        }
        OS_LOG_ERROR("sock>>> accept: accept failed...%d %d", listener, errno);
        return OS_STS_FAILED;
    };
    const auto sleep = [&](int a_slice) { return m_inputWaits.Poll(listener, POLLIN, a_slice); };
    const EOSSTS status =
        RepeatUntilDone(m_inputWaits, OsDeadline::WithZeroAsNoLimit(a_timeoutMs), accept, sleep);
    if (status == OS_STS_SUCCESS) {
        // This also changes the meaning of a zero time limit in Read.
        m_isAccepted = true;
        // Release hands the descriptor to m_peer. Otherwise `peer` would close the connection at
        // the end of this method.
        m_peer = peer.Release();
        close(m_listener.exchange(-1)); // each object accepts only one connection
    } else if (status == OS_STS_TIMEOUT) {
        OS_LOG_ERROR("Select timeout on %u %d...", a_timeoutMs, m_port);
    } else if (status != OS_STS_CANCELLED) {
        OS_LOG_ERROR("Select failed on %u %d...", a_timeoutMs, m_port);
    }
    return status;
}

EOSSTS COsSocketTcp::Connect(const char* a_address, const char* a_port, unsigned a_timeoutMs,
                             bool a_logError)
{
    // One deadline covers all addresses, including their TLS handshakes.
    const OsDeadline deadline = OsDeadline::WithZeroAsNoLimit(a_timeoutMs);
    // Must be set before ConnectToAddress, because StartTls passes this name to OsTls.
    m_address = GetHostOrLoopback(a_address);
    m_port = a_port == nullptr ? 0 : std::atoi(a_port);
    for (const sockaddr_in& address : ResolveHost(a_address, m_port)) {
        const EOSSTS status = ConnectToAddress(address, m_tlsMode, deadline);
        // A cancellation must end the loop, or the next address would be tried although the caller
        // wants to stop.
        if (status == OS_STS_SUCCESS || status == OS_STS_CANCELLED) {
            return status;
        }
    }
    OS_LOG(a_logError ? OS_LOGFLAG_ERROR : OS_LOGFLAG_DEBUG, "sock>>> connect: connect failed...");
    // Return OS_STS_FAILED after a timeout, too, because callers try again only after this status.
    return OS_STS_FAILED;
}

EOSSTS COsSocketTcp::ConnectToAddress(const sockaddr_in& a_address, EOSSOCKETTLS a_tlsMode,
                                      const OsDeadline& a_deadline)
{
    // The socket stays in this local owner until the connection is complete, including TLS. On
    // failure it is closed here, and m_peer is unchanged.
    OsFd peer(OpenSocket());
    if (!peer) {
        OS_LOG_ERROR("sock>>> connect: socket failed...");
        return OS_STS_FAILED;
    }
    // Commands are small, and the next one is sent only after the reply to the last one. So each
    // command must be sent immediately.
    const int noDelay = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_NO_DELAY, 1) != 0;
    setsockopt(peer.Get(), IPPROTO_TCP, TCP_NODELAY, &noDelay, sizeof noDelay);

    // The first call of ::connect() starts to connect. Further calls return the result.
    const auto connect = [&] {
        const auto* address = reinterpret_cast<const sockaddr*>(&a_address);
        // EISCONN comes from a repeated call, after the connection was established during the
        // sleep.
        if (::connect(peer.Get(), address, sizeof a_address) == 0 || errno == EISCONN) {
            return OS_STS_SUCCESS;
        }
        return errno == EINPROGRESS || errno == EALREADY || errno == EINTR ? OS_STS_NOTAVAILABLE
                                                                           : OS_STS_FAILED;
    };
    // A socket becomes writable when the attempt has ended, whether it succeeded or not. The next
    // ::connect() tells which.
    const auto sleep = [&](int a_slice) { return m_inputWaits.Poll(peer.Get(), POLLOUT, a_slice); };
    EOSSTS status = RepeatUntilDone(m_inputWaits, a_deadline, connect, sleep);
    if (status == OS_STS_SUCCESS &&
        (a_tlsMode == OS_SOCKETTLS_ON || a_tlsMode == OS_SOCKETTLS_TRY)) {
        status = StartTls(peer.Get(), a_tlsMode, a_deadline);
        // The peer has already received TLS data on this socket, so it can't be used for plain
        // data. A new connection is made with OS_SOCKETTLS_OFF, which also means that this call is
        // repeated at most once. A cancelled handshake doesn't get here.
        if (status == OS_STS_FAILED && a_tlsMode == OS_SOCKETTLS_TRY) {
            return ConnectToAddress(a_address, OS_SOCKETTLS_OFF, a_deadline);
        }
    }
    if (status == OS_STS_SUCCESS) {
        m_peer = peer.Release();
    }
    return status;
}

// Performs the TLS handshake. It has its own time limit, because a peer without TLS may not respond
// at all.
EOSSTS COsSocketTcp::StartTls(int a_socket, EOSSOCKETTLS a_tlsMode, const OsDeadline& a_deadline)
{
    // Two limits apply, and the earlier one wins. With OS_SOCKETTLS_TRY and 2000 ms left in
    // a_deadline, the handshake ends after 2000 ms, not 3000.
    const OsDeadline tlsDeadline(a_tlsMode == OS_SOCKETTLS_TRY ? s_optionalTlsTimeoutMs
                                                               : s_handshakeTimeoutMs);
    std::unique_ptr<OsTls> tls = OsTls::Create(a_socket, m_address);
    if (tls == nullptr) {
        return OS_STS_FAILED;
    }
    // A handshake both sends and receives, so Handshake gets a pointer to the events for which the
    // next sleep polls.
    short events = POLLIN;
    const auto shake = [&] {
        const EOSSTS status = tls->Handshake(&events);
        // RepeatUntilDone knows only a_deadline, so the end of tlsDeadline must be reported here.
        return status == OS_STS_NOTAVAILABLE && tlsDeadline.GetWaitMs() == 0 ? OS_STS_TIMEOUT
                                                                             : status;
    };
    const auto sleep = [&](int a_slice) {
        // Don't sleep past tlsDeadline: of a slice of 1000 ms, only 200 are used if 200 are left.
        return m_inputWaits.Poll(a_socket, events, std::min(a_slice, tlsDeadline.GetWaitMs()));
    };
    const EOSSTS status = RepeatUntilDone(m_inputWaits, a_deadline, shake, sleep);
    if (status == OS_STS_SUCCESS) {
        // Set only after success, because Receive and Send use TLS as soon as m_tls isn't null.
        m_tls = std::move(tls);
    }
    if (status == OS_STS_SUCCESS || status == OS_STS_CANCELLED) {
        return status;
    }
    OS_LOG(a_tlsMode == OS_SOCKETTLS_TRY ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR,
           "sock>>> connect: no secure connection to <%s>: %s...", m_address.c_str(),
           status == OS_STS_TIMEOUT ? "it doesn't answer" : tls->GetHandshakeError().c_str());
    // A timeout is reported as a failure, too, so that ConnectToAddress can fall back to a
    // connection without TLS.
    return OS_STS_FAILED;
}

// Returns -1 if the user can't be determined.
long COsSocketTcp::GetPeerUserId()
{
    const std::optional<uid_t> user = OsGetTcpPeerUser(m_peer);
    return user ? static_cast<long>(*user) : -1;
}

EOSSTS COsSocketTcp::GetAddress(std::string* a_address, std::string* a_port)
{
    *a_address = m_address;
    *a_port = std::to_string(m_port);
    return OS_STS_SUCCESS;
}

// Makes one attempt without waiting; Read adds the waiting. a_size must not be 0, because recv
// would then return 0, which is taken as the end of the connection.
EOSSTS COsSocketTcp::Receive(int a_socket, void* a_buffer, size_t a_size, size_t* a_read)
{
    if (m_tls != nullptr) {
        return m_tls->Read(a_buffer, a_size, a_read);
    }
    const ssize_t got = recv(a_socket, a_buffer, a_size, 0);
    if (got <= 0) {
        return got == 0               ? OS_STS_PEERDIED
               : OsIsErrnoTemporary() ? OS_STS_NOTAVAILABLE
                                      : OS_STS_DISCONNECTED;
    }
    *a_read = static_cast<size_t>(got);
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketTcp::Send(int a_socket, const char* a_data, size_t a_size, size_t* a_sent)
{
    if (m_tls != nullptr) {
        return m_tls->Write(a_data, a_size, a_sent);
    }
    // Without MSG_NOSIGNAL, sending to a closed connection would raise SIGPIPE, which by default
    // ends the process. The system may take fewer bytes than requested, so Write calls this in a
    // loop.
    const ssize_t sent = send(a_socket, a_data, a_size, MSG_NOSIGNAL);
    if (sent < 0) {
        return OsIsErrnoTemporary() ? OS_STS_NOTAVAILABLE : OS_STS_DISCONNECTED;
    }
    *a_sent = static_cast<size_t>(sent);
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketTcp::Read(void* a_buffer, size_t a_size, size_t* a_read,
                          const OsReadOptions& a_options)
{
    // Both lambdas use this copy, so they read from and poll the same descriptor.
    const int peer = m_peer;
    if (peer < 0) {
        return ReportNotOpen("read");
    }
    const auto receive = [&] { return Receive(peer, a_buffer, a_size, a_read); };
    const auto sleep = [&](int a_slice) { return m_inputWaits.Poll(peer, POLLIN, a_slice); };
    const unsigned time = a_options.milliseconds;
    const unsigned tag = a_options.tag;
    OS_LOG_DEBUG(">>> socket Select(read,%u,%u)", time, tag);
    // Zero has two meanings: an accepted connection makes a single attempt, while a client's
    // connection waits without a limit.
    EOSSTS status =
        m_isAccepted && time == 0
            ? receive()
            : RepeatUntilDone(m_inputWaits, OsDeadline::WithZeroAsNoLimit(time), receive, sleep);
    switch (status) {
    case OS_STS_SUCCESS:
        return status;
    case OS_STS_TIMEOUT:
        OS_LOG_DEBUG("Select timeout on %d...%u %u", m_port, tag, time);
        return status;
    case OS_STS_CANCELLED:
        OS_LOG_DEBUG("Cancel on %d...%u %u, turning it into a disconnect...", m_port, tag, time);
        return OS_STS_DISCONNECTED;
    case OS_STS_PEERDIED:
        OS_LOG_DEBUG("The remote process has died...");
        return status;
    case OS_STS_FAILED:
        OS_LOG(a_options.quiet ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR, "Select failed on %d...%d",
               m_port, status);
        return status;
    default:
        OS_LOG(a_options.quiet ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR,
               "sock>>> read: recv failed...");
        return OS_STS_DISCONNECTED;
    }
}

EOSSTS COsSocketTcp::Write(const void* a_buffer, size_t a_size, unsigned a_timeoutMs,
                           bool a_logError)
{
    const int peer = m_peer;
    if (peer < 0) {
        return ReportNotOpen("write", a_logError);
    }
    // Counts across sleeps. If the system takes 6000 of 10000 bytes and is then full, the next
    // attempt continues at byte 6000 with the remaining 4000.
    size_t sent = 0;
    const auto send = [&] {
        while (sent < a_size) {
            size_t count = 0;
            const EOSSTS status =
                Send(peer, static_cast<const char*>(a_buffer) + sent, a_size - sent, &count);
            if (status != OS_STS_SUCCESS) {
                return status;
            }
            sent += count;
        }
        return OS_STS_SUCCESS;
    };
    const auto sleep = [&](int a_slice) { return m_outputWaits.Poll(peer, POLLOUT, a_slice); };
    const EOSSTS status =
        RepeatUntilDone(m_outputWaits, OsDeadline::WithZeroAsNoLimit(a_timeoutMs), send, sleep);
    if (status == OS_STS_SUCCESS) {
        return status;
    }
    if (a_logError) {
        OS_LOG_ERROR("sock>>> write: send failed...");
    }
    // The peer may have received only a part of the data. So the caller must close the connection,
    // even if the status is OS_STS_TIMEOUT.
    return status == OS_STS_TIMEOUT ? status : OS_STS_DISCONNECTED;
}

EOSSTS COsSocketTcp::Select(int* a_read, int* a_write, int* a_except, unsigned a_timeoutMs,
                            bool a_logError)
{
    // Before Accept there is only the listening socket, which becomes readable when a client wants
    // to connect.
    const int descriptor = m_peer >= 0 ? m_peer : m_listener;
    if (descriptor < 0) {
        return ReportNotOpen("select", a_logError);
    }
    // A hangup or an error also counts as readable, so that the caller goes on to read and learns
    // there that the connection has ended.
    const struct {
        int* output;
        short event;
        // If poll() reports one of these events, the caller's variable (`output`) is set to 1.
        short resultEvents;
    } rows[] = {
        {a_read, POLLIN, POLLIN | POLLHUP | POLLERR},
        {a_write, POLLOUT, POLLOUT | POLLERR},
        {a_except, POLLPRI, POLLPRI},
    };
    pollfd asked = {descriptor, 0, 0};
    for (const auto& row : rows) {
        asked.events |= row.output == nullptr ? 0 : row.event;
    }
    const auto look = [&] {
        // A timeout of 0 makes this a mere look. The waiting is left to `sleep`, which can be
        // cancelled.
        const int ready = poll(&asked, 1, 0);
        // TLS may have already taken data from the socket that the caller hasn't read yet. poll()
        // can't see it, and without this check the caller could wait for data that is already
        // here.
        if (a_read != nullptr && m_tls != nullptr && m_tls->HasUnreadData()) {
            asked.revents |= POLLIN;
            return OS_STS_SUCCESS;
        }
        return ready > 0                            ? OS_STS_SUCCESS
               : ready == 0 || OsIsErrnoTemporary() ? OS_STS_NOTAVAILABLE
                                                    : OS_STS_FAILED;
    };
    const auto sleep = [&](int a_slice) {
        return m_inputWaits.Poll(descriptor, asked.events, a_slice);
    };
    // Unlike in Write, 0 doesn't mean "no limit" here: it is raised to 1 ms.
    const EOSSTS status =
        RepeatUntilDone(m_inputWaits, OsDeadline(std::max(a_timeoutMs, 1U)), look, sleep);
    if (status == OS_STS_SUCCESS) {
        // The caller's variables change only on success, when each one that was passed becomes 0
        // or 1. After a timeout they keep their old values.
        for (const auto& row : rows) {
            if (row.output != nullptr) {
                *row.output = (asked.revents & row.resultEvents) != 0;
            }
        }
    } else if (a_logError && status == OS_STS_TIMEOUT) {
        OS_LOG_DEBUG("sock>>> select: select timeout...");
    } else if (a_logError && status == OS_STS_FAILED) {
        OS_LOG_ERROR("sock>>> select: select failed...");
    }
    return status;
}

EOSSTS COsSocketTcp::SetBufferSizes(unsigned a_send, unsigned a_receive)
{
    if (m_peer < 0) {
        return ReportNotOpen("setbuffersizes");
    }
    // Not atomic: if the second call fails, the new send size remains in effect.
    if (setsockopt(m_peer, SOL_SOCKET, SO_SNDBUF, &a_send, sizeof a_send) != 0 ||
        setsockopt(m_peer, SOL_SOCKET, SO_RCVBUF, &a_receive, sizeof a_receive) != 0) {
        OS_LOG_ERROR("sock>>> setbuffersizes: setsockopt failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketTcp::GetBufferSizes(unsigned* a_send, unsigned* a_receive)
{
    if (m_peer < 0) {
        return ReportNotOpen("getbuffersizes");
    }
    socklen_t size = sizeof *a_send;
    // Linux doubles a requested size for its own bookkeeping and returns the doubled value. After
    // 65536 was set, 131072 is reported here.
    if (getsockopt(m_peer, SOL_SOCKET, SO_SNDBUF, a_send, &size) != 0 ||
        getsockopt(m_peer, SOL_SOCKET, SO_RCVBUF, a_receive, &size) != 0) {
        OS_LOG_ERROR("sock>>> setbuffersizes: getsockopt failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

void COsSocketTcp::Close(bool a_graceful)
{
    // Comes before the check of m_peer, so that a server which still waits in Accept is cancelled,
    // too.
    CancelWaitsPermanently();
    if (m_peer < 0) {
        return;
    }
    // Must precede shutdown(), after which nothing more can be sent.
    if (m_tls != nullptr) {
        m_tls->SendCloseNotify();
    }
    // A graceful close ends only the sending direction. The peer can read everything up to the
    // end, and this side can still receive until the peer closes.
    shutdown(m_peer, a_graceful ? SHUT_WR : SHUT_RDWR);
    if (a_graceful) {
        WaitForPeerToClose(m_peer);
    }
}

// Discards the data that still arrives until the peer closes the connection. Closing a socket with
// unread data would reset the connection, and the peer could lose the last data that was sent to
// it.
void COsSocketTcp::WaitForPeerToClose(int a_socket) const
{
    const OsDeadline deadline(
        static_cast<unsigned>(COsCfg::GetLong(OS_CFGTAG_FORCE_NET_CLOSE_DELAY, 5000)));
    // The remaining time is computed again in each round, so a peer that keeps sending can't
    // extend the total limit.
    for (int slice = deadline.GetWaitMs(); slice > 0; slice = deadline.GetWaitMs()) {
        char dropped[4096];
        pollfd peer = {a_socket, POLLIN, 0};
        // The 1 stands for "nothing arrived in this slice". It must not be 0, because 0 from recv
        // means that the peer has closed the connection.
        const ssize_t got =
            OsPollCancellable(&peer, 1, slice) > 0 ? recv(a_socket, dropped, sizeof dropped, 0) : 1;
        if (got == 0 || (got < 0 && !OsIsErrnoTemporary())) {
            return;
        }
    }
}
