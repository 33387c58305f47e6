// COsDnsNics: the addresses of this computer's network interfaces.

#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/device/os_coslinuxudevadm.h"

// One address of an interface.
struct SocketInfo {
    bool operator==(const SocketInfo&) const = default;

    int family = 0; // AF_INET or AF_INET6
    unsigned index = 0;
    EOSUSBWIRE wire = OS_USBWIRE_UNDEFINED;
    std::string name;
    std::string address; // 4 or 16 bytes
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

    // Follows the system: true when an address came or went. a_removed is told of those that went.
    // Looks every 5 seconds at most, unless a_isNow, and keeps an address at least as long.
    bool UpdateList(const std::function<void(const SocketInfo&)>& a_removed = nullptr,
                    bool a_isNow = false);
    // False when it is of another family. Interfaces that the settings leave out aren't added.
    bool AddAdapter(const SocketInfo& a_nic, bool* a_isAdded = nullptr);
    // The first address of an interface.
    bool FindSocketInfo(unsigned a_index, SocketInfo* a_found = nullptr);

    // Keeps nic.list until a Cancel, whatever its reason.
    void NetworkMonitorStart();
    void Cancel(EOSDNSCANCEL a_reason);
    EOSDNSCANCEL CancelReason() const { return m_reason; }
    // "UpdateList": nic.list shall tell which wireless networks there are now.
    void NicsScanSsid(const char* a_request, const char* a_text);

private:
    struct Entry;
    using Entries = std::vector<std::shared_ptr<Entry>>;
    Entries GetEntries();
    void SetReason(EOSDNSCANCEL a_reason);

    const std::vector<unsigned> m_forced; // the only interfaces that count; empty: all
    std::atomic<EOSDNSCANCEL> m_reason = OSDNS_CANCEL_NONE;
    COsLinuxUdevadm m_monitor;

    OsMutex m_lock;
    Entries m_entries OS_GUARDED_BY(m_lock);
    std::chrono::steady_clock::time_point m_nextUpdate OS_GUARDED_BY(m_lock);
};
