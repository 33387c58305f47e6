#include "os/network/os_cosdnsnics.h"

#include <algorithm>
#include <cstring>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sstream>
#include <sys/socket.h>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

using namespace std::chrono_literals;

namespace {

// After an update, UpdateList does nothing for this time, unless a_isNow is true. An address stays
// in the list for at least this time.
constexpr auto s_updateInterval = 5s;

bool IsIpFamily(int a_family) { return a_family == AF_INET || a_family == AF_INET6; }

SocketInfo ToSocketInfo(const ifaddrs& a_address)
{
    SocketInfo nic;
    nic.family = a_address.ifa_addr->sa_family;
    nic.index = if_nametoindex(a_address.ifa_name);
    nic.name = a_address.ifa_name;
    nic.wire = strncasecmp(a_address.ifa_name, "en", 2) == 0 ? OS_USBWIRE_ETHER : OS_USBWIRE_WIFI;
    const auto raw = [&](const auto& a_raw) {
        nic.address.assign(reinterpret_cast<const char*>(&a_raw), sizeof a_raw);
    };
    if (nic.family == AF_INET) {
        raw(reinterpret_cast<const sockaddr_in*>(a_address.ifa_addr)->sin_addr);
    } else {
        raw(reinterpret_cast<const sockaddr_in6*>(a_address.ifa_addr)->sin6_addr);
    }
    return nic;
}

bool ReadInterfaceAddresses(std::vector<SocketInfo>* a_nics)
{
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) {
        OS_LOG_ERROR("usbpnp>>> getifaddrs failed...");
        return false;
    }
    for (const ifaddrs* address = list; address != nullptr; address = address->ifa_next) {
        if (address->ifa_addr != nullptr && IsIpFamily(address->ifa_addr->sa_family)) {
            a_nics->push_back(ToSocketInfo(*address));
        }
    }
    freeifaddrs(list);
    return true;
}

// Reads the configured indexes of interfaces, such as "3,5". Ignores 0 and texts that aren't
// numbers.
std::vector<unsigned> GetConfiguredInterfaceIndexes()
{
    std::vector<unsigned> forced;
    std::istringstream list(COsCfg::GetText(OS_CFGTAG_FORCE_NET_ADAPTER_INDEX));
    for (std::string index; std::getline(list, index, ',');) {
        if (const int number = std::atoi(index.c_str()); number != 0) {
            forced.push_back(static_cast<unsigned>(number));
        }
    }
    return forced;
}

} // namespace

struct COsDnsNics::AddressEntry {
    SocketInfo nic;
    std::chrono::steady_clock::time_point added = std::chrono::steady_clock::now();
};

COsDnsNics::COsDnsNics() : m_allowedIndexes(GetConfiguredInterfaceIndexes()) {}

COsDnsNics::AddressEntries COsDnsNics::GetNicAddressEntries()
{
    const OsGuard guard(m_lock);
    return m_addressEntries;
}

bool COsDnsNics::UpdateList(const std::function<void(const SocketInfo&)>& a_removed, bool a_isNow)
{
    if (m_cancelReason == OSDNS_CANCEL_EXIT) {
        OS_LOG_DEBUG("COsDnsNics::UpdateList: exit detected...");
        return false;
    }
    const auto now = std::chrono::steady_clock::now();
    OsGuard guard(m_lock);
    if (now < m_nextUpdate && !a_isNow) {
        return false;
    }
    m_nextUpdate = now + s_updateInterval;
    guard.Unlock();

    std::vector<SocketInfo> present;
    if (!ReadInterfaceAddresses(&present)) {
        return false;
    }
    bool isChanged = false;
    for (const SocketInfo& nic : present) {
        bool isAdded = false;
        AddAdapter(nic, &isAdded);
        isChanged = isChanged || isAdded;
    }
    AddressEntries gone;
    guard.Relock();
    std::erase_if(m_addressEntries, [&](const std::shared_ptr<AddressEntry>& a_entry) {
        const bool isGone = a_entry->added + s_updateInterval <= now &&
                            std::ranges::count(present, a_entry->nic) == 0;
        if (isGone) {
            gone.push_back(a_entry);
        }
        return isGone;
    });
    guard.Unlock();
    for (const auto& entry : gone) {
        OS_LOG_DEBUG("usbpnp>>> mdns remove nic index=%u desc=%s", entry->nic.index,
                     entry->nic.name.c_str());
        if (a_removed) {
            a_removed(entry->nic);
        }
    }
    return isChanged || !gone.empty();
}

bool COsDnsNics::AddAdapter(const SocketInfo& a_nic, bool* a_isAdded)
{
    const AddressEntries entries = GetNicAddressEntries();
    if (std::ranges::any_of(entries, [&](const auto& a_entry) { return a_entry->nic == a_nic; })) {
        return true;
    }
    if (!m_allowedIndexes.empty() && std::ranges::count(m_allowedIndexes, a_nic.index) == 0) {
        OS_LOG_DEBUG("usbpnp>>> ForceAdapterIndex skipping...%d", a_nic.index);
        return true;
    }
    if (!IsIpFamily(a_nic.family)) {
        OS_LOG_ERROR("usbpnp>>> unrecognized family: %u %s", a_nic.index, a_nic.name.c_str());
        return false;
    }
    const auto entry = std::make_shared<AddressEntry>();
    entry->nic = a_nic;
    const OsGuard guard(m_lock);
    m_addressEntries.push_back(entry);
    if (a_isAdded != nullptr) {
        *a_isAdded = true;
    }
    return true;
}

bool COsDnsNics::FindSocketInfo(unsigned a_index, SocketInfo* a_found)
{
    for (const auto& entry : GetNicAddressEntries()) {
        if (entry->nic.index == a_index) {
            if (a_found != nullptr) {
                *a_found = entry->nic;
            }
            return true;
        }
    }
    return false;
}

void COsDnsNics::NetworkMonitorStart()
{
    if (!m_monitor.MonitorStart(OS_USBWIRE_WIFI)) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
    }
}

void COsDnsNics::SetCancelReason(EOSDNSCANCEL a_reason)
{
    EOSDNSCANCEL held = m_cancelReason;
    while (held != OSDNS_CANCEL_EXIT && !m_cancelReason.compare_exchange_weak(held, a_reason)) {
    }
}

void COsDnsNics::Cancel(EOSDNSCANCEL a_reason)
{
    SetCancelReason(a_reason);
    m_monitor.MonitorStop();
}

void COsDnsNics::NicsScanSsid(const char* a_request, const char* a_text)
{
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsScanSsid: enter <%s> <%s>", OsStrOrDefault(a_request),
                 OsStrOrDefault(a_text));
    if (std::string_view(OsStrOrDefault(a_request)) != "UpdateList") {
        OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsScanSsid: exit...");
        return;
    }
    SetCancelReason(OSDNS_CANCEL_SCANSSID);
    m_monitor.RequestNicListFileUpdate();
}
