#include "os/network/os_hostname.h"

#include <arpa/inet.h>

#include "os/channel/os_cossockettcp.h"

static std::string ToText(const in_addr& a_address)
{
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &a_address, text, sizeof text);
    return text;
}

bool OsIsIpv4(const std::string& a_text)
{
    in_addr address{};
    return inet_pton(AF_INET, a_text.c_str(), &address) == 1 && ToText(address) == a_text;
}

std::string OsHostAddress(const std::string& a_host)
{
    if (a_host.empty() || OsIsIpv4(a_host)) {
        return a_host;
    }
    const std::vector<sockaddr_in> found = COsSocketTcp::Resolve(a_host.c_str(), 0);
    if (found.empty()) {
        OS_LOG_DEBUG("QueryA failed...<%s>", a_host.c_str());
        return {};
    }
    return ToText(found.front().sin_addr);
}
