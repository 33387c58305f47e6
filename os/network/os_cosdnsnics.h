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

// One address of a network interface.
struct SocketInfo {
    bool operator==(const SocketInfo&) const = default;

    int family = 0; // AF_INET or AF_INET6
    unsigned index = 0;
    EOSUSBWIRE wire = OS_USBWIRE_UNDEFINED;
    std::string name;
    std::string address; // binary: 4 or 16 bytes
};

// Why the monitoring of the network interfaces is cancelled.
enum EOSDNSCANCEL : int {
    OSDNS_CANCEL_NONE = 0,
    OSDNS_CANCEL_EXIT = 1, // the monitor is being stopped
    OSDNS_CANCEL_UPDATE = 2,
    OSDNS_CANCEL_SCANSSID = 3,
};

class COsDnsNics {
public:
    COsDnsNics();

    // Reads the current addresses from the system. Returns true if addresses were added or removed.
    // Calls a_removed for each removed address.
    //
    // Does nothing if the last update was less than 5 seconds ago, unless a_isNow is true. A new
    // address stays in the list for at least 5 seconds, even if the system no longer reports it,
    // because new addresses sometimes disappear for a moment.
    bool UpdateList(const std::function<void(const SocketInfo&)>& a_removed = nullptr,
                    bool a_isNow = false);
    // Adds an address unless it is in the list already, or the configuration excludes its
    // interface. *a_isAdded is set to true if the address was added. Returns false if a_nic isn't
    // an IPv4 or IPv6 address.
    bool AddAdapter(const SocketInfo& a_nic, bool* a_isAdded = nullptr);
    // Finds the first address of the network interface to which the system has given the index
    // a_index. Returns false if there is none.
    bool FindSocketInfo(unsigned a_index, SocketInfo* a_found = nullptr);

    // Starts a thread that keeps the file "nic.list" up to date until Cancel is called.
    void NetworkMonitorStart();
    void Cancel(EOSDNSCANCEL a_reason);
    EOSDNSCANCEL CancelReason() const { return m_cancelReason; }
    // If a_request is "UpdateList", updates the wireless networks in the file "nic.list". Doesn't
    // wait for the result. a_text is only written to the log.
    void NicsScanSsid(const char* a_request, const char* a_text);

private:
    struct AddressEntry;
    using AddressEntries = std::vector<std::shared_ptr<AddressEntry>>;
    AddressEntries GetNicAddressEntries();
    void SetCancelReason(EOSDNSCANCEL a_reason);

    const std::vector<unsigned> m_allowedIndexes; // indexes of the interfaces to use; empty: all
    std::atomic<EOSDNSCANCEL> m_cancelReason = OSDNS_CANCEL_NONE;
    COsLinuxUdevadm m_monitor;

    OsMutex m_lock;
    AddressEntries m_addressEntries OS_GUARDED_BY(m_lock);
    std::chrono::steady_clock::time_point m_nextUpdate OS_GUARDED_BY(m_lock);
};
