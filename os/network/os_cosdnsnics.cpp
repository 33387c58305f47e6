#include "os/network/os_cosdnsnics.h"

#include <algorithm>
#include <cstring>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sstream>
#include <sys/socket.h>

#include "os/base/os_costime.h"
#include "os/base/os_fd.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/network/os_cosdnssocket.h"

using namespace std::chrono_literals;

namespace {

constexpr auto s_patience = 5s; // between two looks at the system; addresses flicker

bool IsTraced()
{
    const OsGlobal<COsLog>::Use log(g_poslog);
    return log && log->GetIsMdns();
}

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

bool GetAddresses(std::vector<SocketInfo>* a_nics)
{
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) {
        OS_LOG_ERROR("usbpnp>>> getifaddrs failed...");
        return false;
    }
    for (const ifaddrs* address = list; address != nullptr; address = address->ifa_next) {
        if (address->ifa_addr != nullptr && OsSpeaksDns(address->ifa_addr->sa_family)) {
            a_nics->push_back(ToSocketInfo(*address));
        }
    }
    freeifaddrs(list);
    return true;
}

// "3,5": what is no number, or 0, doesn't count.
std::vector<unsigned> ForcedAdapters()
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

// The class of the first record has a bit that says so; before it come the header, a name and a
// type.
bool IsUnicast(std::string_view a_datagram)
{
    size_t name = 12;
    while (name < a_datagram.size() && a_datagram[name] != 0) {
        name += static_cast<uint8_t>(a_datagram[name]) + 1;
    }
    return name + 5 < a_datagram.size() && (a_datagram[name + 3] & 0x80) != 0;
}

} // namespace

struct COsDnsNics::Entry {
    SocketInfo nic;
    bool hasTried = false; // to make the next two
    OsFd receiver;
    OsFd sender;
    std::chrono::steady_clock::time_point added = std::chrono::steady_clock::now();
    std::atomic<bool> isAsked = false; // to answer us alone
};

COsDnsNics::COsDnsNics() : m_forced(ForcedAdapters()) {}

COsDnsNics::Entries COsDnsNics::GetEntries()
{
    const OsGuard guard(m_lock);
    return m_entries;
}

// Those that have sockets.
COsDnsNics::Entries COsDnsNics::GetSpeakers()
{
    const OsGuard guard(m_lock);
    Entries speakers;
    for (const std::shared_ptr<Entry>& entry : m_entries) {
        if (!std::exchange(entry->hasTried, true)) {
            entry->receiver = OsOpenDnsReceiver(entry->nic);
            entry->sender = entry->receiver ? OsOpenDnsSender(entry->nic) : OsFd();
        }
        if (entry->sender) {
            speakers.push_back(entry);
        }
    }
    return speakers;
}

bool COsDnsNics::UpdateList(const std::function<void(const SocketInfo&)>& a_removed, bool a_isNow)
{
    if (m_reason == OSDNS_CANCEL_EXIT) {
        OS_LOG_DEBUG("COsDnsNics::UpdateList: exit detected...");
        return false;
    }
    const auto now = std::chrono::steady_clock::now();
    OsGuard guard(m_lock);
    if (now < m_nextUpdate && !a_isNow) {
        return false;
    }
    m_nextUpdate = now + s_patience;
    guard.Unlock();

    std::vector<SocketInfo> present;
    if (!GetAddresses(&present)) {
        return false;
    }
    bool isChanged = false;
    for (const SocketInfo& nic : present) {
        bool isAdded = false;
        AddAdapter(nic, &isAdded);
        isChanged = isChanged || isAdded;
    }
    Entries gone;
    guard.Relock();
    std::erase_if(m_entries, [&](const std::shared_ptr<Entry>& a_entry) {
        const bool isGone =
            a_entry->added + s_patience <= now && std::ranges::count(present, a_entry->nic) == 0;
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
    const Entries entries = GetEntries();
    if (std::ranges::any_of(entries, [&](const auto& a_entry) { return a_entry->nic == a_nic; })) {
        return true;
    }
    if (!m_forced.empty() && std::ranges::count(m_forced, a_nic.index) == 0) {
        OS_LOG_DEBUG("usbpnp>>> ForceAdapterIndex skipping...%d", a_nic.index);
        return true;
    }
    if (!OsSpeaksDns(a_nic.family)) {
        OS_LOG_ERROR("usbpnp>>> unrecognized family: %u %s", a_nic.index, a_nic.name.c_str());
        return false;
    }
    const auto entry = std::make_shared<Entry>();
    entry->nic = a_nic;
    const OsGuard guard(m_lock);
    m_entries.push_back(entry);
    if (a_isAdded != nullptr) {
        *a_isAdded = true;
    }
    return true;
}

bool COsDnsNics::FindSocketInfo(unsigned a_index, SocketInfo* a_found)
{
    for (const auto& entry : GetEntries()) {
        if (entry->nic.index == a_index) {
            if (a_found != nullptr) {
                *a_found = entry->nic;
            }
            return true;
        }
    }
    return false;
}

void COsDnsNics::Remove(unsigned a_index)
{
    const OsGuard guard(m_lock);
    const auto entry = std::ranges::find_if(
        m_entries, [a_index](const auto& a_entry) { return a_entry->nic.index == a_index; });
    if (entry != m_entries.end()) {
        m_entries.erase(entry);
    }
}

bool COsDnsNics::Send(const Entry& a_entry, std::string_view a_datagram)
{
    const long tries = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_SENDTO_RETRIES, 50);
    const long pause = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_SENDTO_RETRY_DELAY, 100);
    const sockaddr_storage group = OsDnsGroup(a_entry.nic.family);
    for (long i = 0; i < tries && m_reason != OSDNS_CANCEL_EXIT; ++i) {
        if (sendto(a_entry.sender.Get(), a_datagram.data(), a_datagram.size(), MSG_NOSIGNAL,
                   reinterpret_cast<const sockaddr*>(&group), sizeof group) > 0) {
            return true;
        }
        COsTime::Sleep(static_cast<int>(pause), OS_SOURCE, __LINE__);
    }
    return false;
}

EOSSTS COsDnsNics::Write(std::string_view a_datagram, bool a_isUnicast)
{
    EOSSTS status = OS_STS_SUCCESS;
    for (const auto& entry : GetSpeakers()) {
        if (IsTraced()) {
            OS_LOG_DEBUG("usbpnp>>> mdns QUERY.........%s (index=%d uniflag=%d)",
                         a_isUnicast ? "unicast" : "multicast", entry->nic.index,
                         entry->isAsked.load());
        }
        if (a_isUnicast && entry->isAsked.exchange(true)) {
            continue;
        }
        if (!Send(*entry, a_datagram)) {
            OS_LOG_ERROR("usbpnp>>> sendto failed...<%s>", entry->nic.name.c_str());
            status = OS_STS_DISCONNECTED;
        }
    }
    return status;
}

static void Receive(int a_socket, const SocketInfo& a_nic, std::vector<SocketData>* a_received)
{
    constexpr size_t longest = 65'536;
    std::string datagram(longest, '\0');
    const ssize_t length = recv(a_socket, datagram.data(), datagram.size(), 0);
    if (length < 0) {
        OS_LOG_ERROR("usbpnp>>> recvfrom failed...");
    }
    if (length <= 0) {
        return;
    }
    datagram.resize(static_cast<size_t>(length));
    datagram.shrink_to_fit();
    if (IsTraced()) {
        OS_LOG_DEBUG("usbpnp>>> mdns QUERY REPLY...%s (%d)",
                     IsUnicast(datagram) ? "unicast" : "multicast", a_nic.index);
    }
    a_received->push_back({std::move(datagram), a_nic});
}

std::vector<SocketData> COsDnsNics::Read()
{
    constexpr int second = 1000; // then it looks for new interfaces, and for a cancel
    std::vector<SocketData> received;
    while (received.empty() && m_reason != OSDNS_CANCEL_EXIT) {
        const Entries entries = GetSpeakers();
        std::vector<pollfd> sockets;
        for (const auto& entry : entries) {
            sockets.push_back({entry->receiver.Get(), POLLIN, 0});
            sockets.push_back({entry->sender.Get(), POLLIN, 0});
        }
        if (OsPoll(sockets.data(), sockets.size(), second) < 0 && errno != EINTR) {
            OS_LOG_ERROR("usbpnp>>> select failed...");
            break;
        }
        for (size_t i = 0; i < sockets.size(); ++i) {
            if (sockets[i].revents != 0) {
                Receive(sockets[i].fd, entries[i / 2]->nic, &received);
            }
        }
    }
    return received;
}

void COsDnsNics::NetworkMonitorStart()
{
    if (!m_monitor.MonitorStart(OS_USBWIRE_WIFI)) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
    }
}

void COsDnsNics::SetReason(EOSDNSCANCEL a_reason)
{
    EOSDNSCANCEL held = m_reason;
    while (held != OSDNS_CANCEL_EXIT && !m_reason.compare_exchange_weak(held, a_reason)) {
    }
}

void COsDnsNics::Cancel(EOSDNSCANCEL a_reason)
{
    SetReason(a_reason);
    m_monitor.MonitorStop();
}

void COsDnsNics::NicsScanSsid(const char* a_request, const char* a_text)
{
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsScanSsid: enter <%s> <%s>", OsStrOr(a_request),
                 OsStrOr(a_text));
    if (std::string_view(OsStrOr(a_request)) != "UpdateList") {
        OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsScanSsid: exit...");
        return;
    }
    SetReason(OSDNS_CANCEL_SCANSSID);
    m_monitor.UpdateNics();
}
