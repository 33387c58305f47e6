#include "os/device/os_hostname.h"

#include <arpa/inet.h>

#include "os/base/text/os_strlower.h"
#include "os/channel/os_cossockettcp.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitormask.h"
#include "os/document/os_xmlelement.h"

static std::string FormatAddress(const in_addr& a_address)
{
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &a_address, text, sizeof text);
    return text;
}

bool OsIsIpv4(const std::string& a_text)
{
    in_addr address{};
    return inet_pton(AF_INET, a_text.c_str(), &address) == 1 && FormatAddress(address) == a_text;
}

// Returns the host name of a scanner that announces itself with the name a_mdnsName. For example,
// the result for "scanner1._scanner._tcp.local" is "scanner1.local".
static std::string ToHostName(std::string a_mdnsName)
{
    constexpr std::string_view service = "._scanner._tcp";
    for (size_t at = 0; (at = a_mdnsName.find(service, at)) != a_mdnsName.npos;) {
        a_mdnsName.erase(at, service.size());
    }
    return OsToLower(a_mdnsName);
}

// Searches for the host among the scanners that have announced themselves in the network. This
// needs no name server, but only works in a process that monitors such scanners.
static std::string FindAnnouncedAddress(const std::string& a_host)
{
    constexpr int timeout = 10'000; // milliseconds
    if ((g_osScannerSearches & OS_MONITORMASK_DNS) == 0) {
        return {};
    }
    std::string list;
    // If net.list can't be read, the list stays empty.
    std::ignore = OsReadTextFile(OsScannerServiceFilePath("lists", "net.list"), timeout, &list);
    const std::string host = OsToLower(a_host);
    const std::string local = host.find('.') == host.npos ? host + ".local" : host;
    for (OsXmlElementIterator devices(list, "device"); devices.Next();) {
        const std::string_view device = devices.Content();
        if (device.find("<ether>") == device.npos && device.find("<wifi>") == device.npos) {
            continue;
        }
        const std::string name = ToHostName(OsXmlReadElement(device, "mdnsname"));
        if (name == host || name == local) {
            const std::string address = OsXmlReadElement(device, "ipv4");
            return OsIsIpv4(address) ? address : "";
        }
    }
    return {};
}

std::string OsResolveHost(const std::string& a_host)
{
    if (a_host.empty() || OsIsIpv4(a_host)) {
        return a_host;
    }
    if (const std::string address = FindAnnouncedAddress(a_host); !address.empty()) {
        return address;
    }
    const std::vector<sockaddr_in> found = COsSocketTcp::ResolveHost(a_host.c_str(), 0);
    if (found.empty()) {
        OS_LOG_DEBUG("QueryA failed...<%s>", a_host.c_str());
        return {};
    }
    return FormatAddress(found.front().sin_addr);
}
