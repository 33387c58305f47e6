#include "os/channel/os_tcppeer.h"

#include <array>
#include <cstdio>
#include <fstream>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sstream>
#include <string>
#include <sys/socket.h>

#include "os/base/os_fd.h"

namespace {

struct Ends {
    sockaddr_in ours;
    sockaddr_in theirs;
};

// Asks the system for the owner of a single socket. This is fast, regardless of the number of
// sockets. Returns false if the system doesn't support it.
bool AskSystem(const Ends& a_ends, std::optional<uid_t>* a_user)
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
    id.idiag_sport = a_ends.theirs.sin_port;
    id.idiag_src[0] = a_ends.theirs.sin_addr.s_addr;
    id.idiag_dport = a_ends.ours.sin_port;
    id.idiag_dst[0] = a_ends.ours.sin_addr.s_addr;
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
        *a_user = answer.found.idiag_uid;
        return true;
    }
    return answer.head.nlmsg_type == NLMSG_ERROR && answer.fault.error == -ENOENT;
}

// Searches the system's lists of all sockets. They contain the ports as hexadecimal digits, and the
// user who owns the socket.
std::optional<uid_t> SearchLists(const Ends& a_ends)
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
            std::string number, here, there, state, queues, timer, tries;
            uid_t user = 0;
            fields >> number >> here >> there >> state >> queues >> timer >> tries >> user;
            if (fields && here.ends_with(end(a_ends.theirs)) && there.ends_with(end(a_ends.ours))) {
                return user;
            }
        }
    }
    return std::nullopt;
}

} // namespace

std::optional<uid_t> OsTcpPeerUser(int a_socket)
{
    Ends ends = {};
    socklen_t size = sizeof ends.ours;
    socklen_t theirSize = sizeof ends.theirs;
    if (getsockname(a_socket, reinterpret_cast<sockaddr*>(&ends.ours), &size) != 0 ||
        getpeername(a_socket, reinterpret_cast<sockaddr*>(&ends.theirs), &theirSize) != 0) {
        return std::nullopt;
    }
    std::optional<uid_t> user;
    return AskSystem(ends, &user) ? user : SearchLists(ends);
}
