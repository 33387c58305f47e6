// Pings hosts, and finds the host name for an address.

#include "os/channel/os_cossocket.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/os_fd.h"
#include "os/base/text/os_strgive.h"
#include "os/channel/os_cossocketend.h"
#include "os/channel/os_cossockettcp.h"

namespace {

// An ICMP echo request or response, as it is transmitted.
struct EchoPacket {
    uint8_t type;
    uint8_t code;
    uint16_t checksum;
    uint16_t identifier;
    uint16_t sequence;
    uint32_t tick;
    uint32_t filling[5];
};
static_assert(sizeof(EchoPacket) == 32);

constexpr uint8_t s_echoRequest = 8;
constexpr uint8_t s_echoReply = 0;

EchoPacket CreateEchoRequest()
{
    static std::atomic<uint16_t> s_sequence{0};
    EchoPacket packet{};
    packet.type = s_echoRequest;
    packet.identifier = static_cast<uint16_t>(getpid());
    packet.sequence = ++s_sequence;
    packet.tick = static_cast<uint32_t>(OsTimeGetPerformanceTick());
    std::ranges::fill(packet.filling, 0xDEADBEEF);
    packet.checksum = COsMem::ChecksumInternet(&packet, sizeof packet);
    return packet;
}

// The socket also receives the ICMP packets for other processes, so the response has to match this
// request.
bool IsEchoReply(const char* a_packet, size_t a_length, const EchoPacket& a_request)
{
    // The length of the IP header.
    const size_t header = a_length == 0 ? 0 : (a_packet[0] & 0x0F) * 4U;
    EchoPacket answer{};
    if (a_length < header + sizeof answer) {
        return false;
    }
    std::memcpy(&answer, a_packet + header, sizeof answer);
    return answer.type == s_echoReply && answer.identifier == a_request.identifier &&
           answer.sequence == a_request.sequence;
}

bool WaitForEchoReply(int a_socket, const EchoPacket& a_request, int a_timeoutMs)
{
    const OsDeadline deadline(static_cast<unsigned>(std::max(a_timeoutMs, 0)));
    for (int slice = deadline.GetWaitMs(); slice > 0; slice = deadline.GetWaitMs()) {
        char datagram[1044];
        pollfd waiting = {a_socket, POLLIN, 0};
        const ssize_t length = OsPollCancellable(&waiting, 1, slice) > 0
                                   ? recv(a_socket, datagram, sizeof datagram, 0)
                                   : 0;
        if (length > 0 && IsEchoReply(datagram, static_cast<size_t>(length), a_request)) {
            return true;
        }
    }
    return false;
}

} // namespace

EOSSTS COsSocket::Ping(const char* a_host, int a_count, int a_timeoutMs)
try {
    const std::vector<sockaddr_in> addresses = COsSocketTcp::ResolveHost(a_host, 0);
    if (addresses.empty()) {
        OS_LOG_ERROR("gethostbyname failed...");
        return OS_STS_FAILED;
    }
    const OsFd socket(::socket(AF_INET, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_ICMP));
    if (!socket) {
        OS_LOG_ERROR("socket failed...");
        return OS_STS_FAILED;
    }
    constexpr int timeToLive = 255;
    if (setsockopt(socket.Get(), SOL_IP, IP_TTL, &timeToLive, sizeof timeToLive) != 0) {
        OS_LOG_ERROR("setsockopt failed...");
        return OS_STS_FAILED;
    }
    for (int i = 0; i < a_count; ++i) {
        const EchoPacket request = CreateEchoRequest();
        if (sendto(socket.Get(), &request, sizeof request, 0,
                   reinterpret_cast<const sockaddr*>(&addresses.front()),
                   sizeof addresses.front()) < 0) {
            OS_LOG_ERROR("sendto failed...");
            return OS_STS_FAILED;
        }
        if (WaitForEchoReply(socket.Get(), request, a_timeoutMs)) {
            return OS_STS_SUCCESS;
        }
    }
    OS_LOG_ERROR("ping failed: <%s>", OsStrOrDefault(a_host));
    return OS_STS_TIMEOUT;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsSocket::GetDnsName(const char* a_ip, char* a_host, unsigned a_size)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(443);
    if (a_ip == nullptr || inet_pton(AF_INET, a_ip, &address.sin_addr) != 1 ||
        getnameinfo(reinterpret_cast<const sockaddr*>(&address), sizeof address, a_host, a_size,
                    nullptr, 0, NI_NUMERICSERV) != 0) {
        OS_LOG_ERROR("getnameinfo failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
