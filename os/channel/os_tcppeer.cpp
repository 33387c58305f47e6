#include "os/channel/os_tcppeer.h"

#include <array>
#include <cstdio>
#include <fstream>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sstream>
#include <string>
#include <sys/socket.h>

#include "os/base/os_fd.h"

namespace {

struct ConnectionAddresses {
    sockaddr_in local;
    sockaddr_in peer;
};

// Asks the system for the owner of a single socket. This is fast, regardless of the number of
// sockets. Returns false if the system doesn't support it.
bool QueryPeerUserByNetlink(const ConnectionAddresses& a_addresses, std::optional<uid_t>* a_user)
{
    struct {
        nlmsghdr head;
        inet_diag_req_v2 body;
    } question = {};
    question.head = {.nlmsg_len = sizeof question,
                     .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                     .nlmsg_flags = NLM_F_REQUEST,
                     .nlmsg_seq = 0,
                     .nlmsg_pid = 0};
    question.body.sdiag_family = AF_INET;
    question.body.sdiag_protocol = IPPROTO_TCP;
    question.body.idiag_states = UINT32_MAX;
    inet_diag_sockid& id = question.body.id;
    id.idiag_sport = a_addresses.peer.sin_port;
    id.idiag_src[0] = a_addresses.peer.sin_addr.s_addr;
    id.idiag_dport = a_addresses.local.sin_port;
    id.idiag_dst[0] = a_addresses.local.sin_addr.s_addr;
    id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;

    struct {
        nlmsghdr head;
        union {
            inet_diag_msg found;
            nlmsgerr fault;
        };
        std::array<char, 512> more;
    } answer = {};
    const OsFd system(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (!system || send(system.Get(), &question, sizeof question, 0) < 0 ||
        recv(system.Get(), &answer, sizeof answer, 0) < static_cast<ssize_t>(sizeof answer.head)) {
        return false;
    }
    if (answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY) {
        // If the system doesn't find the peer's socket, for example because the socket is bound to
        // a network interface, it may return another one that listens on the same port.
        const inet_diag_sockid& found = answer.found.id;
        const bool isPeer = found.idiag_sport == id.idiag_sport &&
                            found.idiag_dport == id.idiag_dport &&
                            answer.found.idiag_state != TCP_SYN_SENT;
        // Without an inode, the peer has closed its socket, and the system may call root its owner.
        if (isPeer && answer.found.idiag_inode != 0) {
            *a_user = answer.found.idiag_uid;
        }
        return true;
    }
    return answer.head.nlmsg_type == NLMSG_ERROR && answer.fault.error == -ENOENT;
}

// Finds the peer's socket in the system's lists of all TCP sockets, and returns its owner. The
// lists contain the ports as hexadecimal numbers.
std::optional<uid_t> FindPeerUserInProcNet(const ConnectionAddresses& a_addresses)
{
    const auto end = [](const sockaddr_in& a_end) {
        std::array<char, 8> text;
        std::snprintf(text.data(), text.size(), ":%04X", ntohs(a_end.sin_port));
        return std::string(text.data());
    };
    for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream sockets(list);
        for (std::string line; std::getline(sockets, line);) {
            std::istringstream fields(line);
            std::string number, here, there, state, queues, timer, tries, timeout;
            uid_t user = 0;
            uint64_t inode = 0; // 0 if the peer has closed its socket
            fields >> number >> here >> there >> state >> queues >> timer >> tries >> user >>
                timeout >> inode;
            if (fields && inode != 0 && here.ends_with(end(a_addresses.peer)) &&
                there.ends_with(end(a_addresses.local))) {
                return user;
            }
        }
    }
    return std::nullopt;
}

} // namespace

std::optional<uid_t> OsGetTcpPeerUser(int a_socket)
{
    ConnectionAddresses ends = {};
    socklen_t size = sizeof ends.local;
    socklen_t theirSize = sizeof ends.peer;
    if (getsockname(a_socket, reinterpret_cast<sockaddr*>(&ends.local), &size) != 0 ||
        getpeername(a_socket, reinterpret_cast<sockaddr*>(&ends.peer), &theirSize) != 0) {
        return std::nullopt;
    }
    std::optional<uid_t> user;
    return QueryPeerUserByNetlink(ends, &user) ? user : FindPeerUserInProcNet(ends);
}
