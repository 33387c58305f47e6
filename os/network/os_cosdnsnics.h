// COsDnsNics: the addresses of this computer's network interfaces, and sockets that speak mDNS with
// the neighbours of each.

#pragma once

#include <functional>
#include <memory>
#include <netinet/in.h>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_coslinuxudevadm.h"

// One address of an interface.
struct SocketInfo {
    int family = 0; // AF_INET or AF_INET6, which says which of the two addresses counts
    unsigned index = 0;
    EOSUSBWIRE wire = OS_USBWIRE_UNDEFINED;
    std::string name;
    in_addr ipv4 = {};
    in6_addr ipv6 = {};
};

struct SocketData {
    std::string datagram;
    SocketInfo nic; // where it came in
};

enum EOSDNSCANCEL : int {
    OSDNS_CANCEL_NONE = 0,
    OSDNS_CANCEL_EXIT = 1, // for good
    OSDNS_CANCEL_UPDATE = 2,
    OSDNS_CANCEL_SCANSSID = 3,
};

class COsDnsNics {
public:
    COsDnsNics();
    ~COsDnsNics();

    // Follows the system: true when an address came or went. a_removed is told of those that went.
    // Looks every 5 seconds at most, and keeps an address as long.
    bool UpdateList(const std::function<void(const SocketInfo&)>& a_removed = nullptr);
    // False when its sockets can't be made. An interface that the settings leave out isn't added.
    bool AddAdapter(const SocketInfo& a_nic, bool* a_isAdded = nullptr);
    // By its address, and the first one of an interface.
    bool Find(const SocketInfo& a_nic, SocketInfo* a_found = nullptr);
    bool FindSocketInfo(unsigned a_index, SocketInfo* a_found = nullptr);
    void Remove(unsigned a_index);

    // One datagram to the neighbours on every interface. Unicast: whoever answers shall answer us
    // alone, which is asked once.
    EOSSTS Write(std::string_view a_datagram, bool a_isUnicast);
    // Waits until something comes in, or until OSDNS_CANCEL_EXIT.
    std::vector<SocketData> Read();

    // Ends the watch over the interfaces, too.
    void Cancel(EOSDNSCANCEL a_reason);
    EOSDNSCANCEL CancelReason() const { return m_reason; }

    // Keeps nic.list.
    void NetworkMonitorStart();
    void NetworkMonitorStop();

    // "UpdateList" looks anew which wireless networks there are; nic.list tells.
    void NicsScanSsid(const char* a_request, const char* a_text);

private:
    struct Entry;
    using Entries = std::vector<std::shared_ptr<Entry>>;
    Entries GetEntries();

    const std::vector<unsigned> m_forced; // the only interfaces that count; empty: all
    std::atomic<EOSDNSCANCEL> m_reason = OSDNS_CANCEL_NONE;

    OsMutex m_lock;
    Entries m_entries OS_GUARDED_BY(m_lock);
    int64_t m_lastUpdate OS_GUARDED_BY(m_lock) = 0;

    OsMutex m_monitorLock;
    OsPtr<COsLinuxUdevadm> m_monitor OS_GUARDED_BY(m_monitorLock);
};
