#include "os/network/os_cosdnssocket.h"

#include <algorithm>
#include <arpa/inet.h>

#include "os/config/os_coscfg.h"

namespace {

constexpr uint16_t s_port = 5353;

struct Option {
    int id;
    const char* name;
};

// What the two families call the same things.
struct Family {
    int id;
    int level;
    const char* group;
    Option hops;
    Option loop;
    Option join;
    Option interface;
};
constexpr Family s_families[] = {
    {AF_INET,
     IPPROTO_IP,
     "224.0.0.251",
     {IP_MULTICAST_TTL, "IP_MULTICAST_TTL"},
     {IP_MULTICAST_LOOP, "IP_MULTICAST_LOOP"},
     {IP_ADD_MEMBERSHIP, "IP_ADD_MEMBERSHIP"},
     {IP_MULTICAST_IF, "IP_MULTICAST_IF"}},
    {AF_INET6,
     IPPROTO_IPV6,
     "ff02::fb",
     {IPV6_MULTICAST_HOPS, "IPV6_MULTICAST_HOPS"},
     {IPV6_MULTICAST_LOOP, "IPV6_MULTICAST_LOOP"},
     {IPV6_ADD_MEMBERSHIP, "IPV6_ADD_MEMBERSHIP"},
     {IPV6_MULTICAST_IF, "IPV6_MULTICAST_IF"}},
};

const Family* FindFamily(int a_id)
{
    const auto* const family =
        std::ranges::find_if(s_families, [a_id](const Family& a_one) { return a_one.id == a_id; });
    return family == std::end(s_families) ? nullptr : family;
}

// The mDNS port of a group, or of any address of ours.
sockaddr_storage Endpoint(const Family& a_family, const char* a_address)
{
    sockaddr_storage endpoint = {};
    if (a_family.id == AF_INET) {
        auto& ipv4 = reinterpret_cast<sockaddr_in&>(endpoint);
        ipv4.sin_port = htons(s_port);
        inet_pton(AF_INET, a_address, &ipv4.sin_addr);
    } else {
        auto& ipv6 = reinterpret_cast<sockaddr_in6&>(endpoint);
        ipv6.sin6_port = htons(s_port);
        inet_pton(AF_INET6, a_address, &ipv6.sin6_addr);
    }
    endpoint.ss_family = static_cast<sa_family_t>(a_family.id);
    return endpoint;
}

template <class Value>
bool Set(const OsFd& a_socket, int a_level, const Option& a_option, const Value& a_value,
         const SocketInfo& a_nic, EOSLOGFLAG a_severity = OS_LOGFLAG_ERROR)
{
    if (setsockopt(a_socket.Get(), a_level, a_option.id, &a_value, sizeof a_value) == 0) {
        return true;
    }
    OS_LOG(a_severity, "usbpnp>>> setsockopt(%s) failed: %u %s", a_option.name, a_nic.index,
           a_nic.name.c_str());
    return false;
}

OsFd Open(const Family& a_family, const SocketInfo& a_nic)
{
    const int hops = static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_MONITOR_SERVICE_HOPS, 1));
    OsFd socket(::socket(a_family.id, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) {
        OS_LOG_ERROR("usbpnp>>> socket failed: %u %s", a_nic.index, a_nic.name.c_str());
        return {};
    }
    return Set(socket, a_family.level, a_family.hops, hops, a_nic) &&
                   Set(socket, a_family.level, a_family.loop, 1, a_nic)
               ? std::move(socket)
               : OsFd();
}

bool Join(const OsFd& a_socket, const Family& a_family, const SocketInfo& a_nic)
{
    if (a_family.id == AF_INET6) {
        ipv6_mreq group = {};
        inet_pton(AF_INET6, a_family.group, &group.ipv6mr_multiaddr);
        group.ipv6mr_interface = a_nic.index;
        return Set(a_socket, a_family.level, a_family.join, group, a_nic);
    }
    ip_mreqn group = {};
    inet_pton(AF_INET, a_family.group, &group.imr_multiaddr);
    group.imr_ifindex = static_cast<int>(a_nic.index);
    return Set(a_socket, a_family.level, a_family.join, group, a_nic, OS_LOGFLAG_DEBUG);
}

} // namespace

bool OsSpeaksDns(int a_family) { return FindFamily(a_family) != nullptr; }

sockaddr_storage OsDnsGroup(int a_family)
{
    const Family& family = *FindFamily(a_family);
    return Endpoint(family, family.group);
}

// Other programs of this computer listen on the same port.
OsFd OsOpenDnsReceiver(const SocketInfo& a_nic)
{
    const Family& family = *FindFamily(a_nic.family);
    OsFd socket = Open(family, a_nic);
    if (!socket || !Set(socket, SOL_SOCKET, {SO_REUSEADDR, "SO_REUSEADDR"}, 1, a_nic)) {
        return {};
    }
    const int on = 1;
    setsockopt(socket.Get(), SOL_SOCKET, SO_REUSEPORT, &on, sizeof on); // not every system has it
    const sockaddr_storage any = Endpoint(family, family.id == AF_INET ? "0.0.0.0" : "::");
    if (bind(socket.Get(), reinterpret_cast<const sockaddr*>(&any), sizeof any) != 0) {
        OS_LOG_ERROR("usbpnp>>> bind failed: %u %s", a_nic.index, a_nic.name.c_str());
        return {};
    }
    return Join(socket, family, a_nic) ? std::move(socket) : OsFd();
}

OsFd OsOpenDnsSender(const SocketInfo& a_nic)
{
    const Family& family = *FindFamily(a_nic.family);
    OsFd socket = Open(family, a_nic);
    ip_mreqn interface = {};
    interface.imr_ifindex = static_cast<int>(a_nic.index);
    const bool isSet =
        socket &&
        (family.id == AF_INET ? Set(socket, family.level, family.interface, interface, a_nic)
                              : Set(socket, family.level, family.interface, a_nic.index, a_nic));
    return isSet ? std::move(socket) : OsFd();
}
