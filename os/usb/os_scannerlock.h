// OsScannerLock: the scanner's own lock, which it grants to one program at a time, and the
// description of its pipes, which it sends with the lock.

#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "os/usb/os_usbport.h"

// Requests and releases the scanner's own lock. Also stores data from the scanner's replies, such
// as the id of the lock and the description of the pipes. So a transport must always use the same
// object.
//
// Any thread may call CreateLockTask, GetId and SetId. The other functions must not be called by
// two threads at the same time.
class OsScannerLock {
public:
    // Returns the task that requests the lock. The task also requests the description of the pipes
    // if this object doesn't have it yet.
    std::string CreateLockTask(int a_taskId) const;

    // Requests the lock over the lock pipes of a_port. If the scanner is busy or waking up, or
    // closes the connection, waits a second and tries again, but only a limited number of times.
    //
    // a_connect must connect the lock pipes before each attempt, and a_disconnect must disconnect
    // them before each pause. Both are only needed for network scanners.
    //
    // Returns OS_STS_BUSY if the scanner was still busy at the last attempt, OS_STS_NOTOWNER if it
    // serves another computer, and OS_STS_DISCONNECTED if the connection was lost or the scanner is
    // of another model.
    EOSSTS Acquire(
        OsUsbPort& a_port, const OsUsbFind& a_device,
        const std::function<EOSSTS()>& a_connect = [] { return OS_STS_SUCCESS; },
        const std::function<void()>& a_disconnect = [] {});
    // Releases the lock.
    EOSSTS Release(OsUsbPort& a_port, EOSUSBWIRE a_wire);

    void ClearPipeDescription(); // discards the description of the pipes, which may have changed

    uint32_t GetId() const { return m_lockId; }
    void SetId(uint32_t a_id) { m_lockId = a_id; }

    // Returns the vendor id that the scanner has sent in its reply to a lock request.
    uint16_t GetVendorId() const { return m_vid; }
    // Returns the product id that the scanner has sent in its reply to a lock request.
    uint16_t GetProductId() const { return m_pid; }
    // Returns the TCP port of a pipe, or 0 if the scanner hasn't listed such a pipe.
    int GetTcpPort(EOSUSBPIPE a_pipe) const { return m_ports[a_pipe]; }
    // Returns the pipes in the order in which they must be connected.
    const std::vector<EOSUSBPIPE>& GetConnectOrder() const { return m_connectOrder; }
    // Returns the time-out that the scanner requests for reads, in milliseconds, or 0 if it
    // requests none.
    unsigned GetReadTimeoutMs() const { return m_readTimeout; }

private:
    EOSSTS RequestLock(OsUsbPort& a_port, EOSUSBWIRE a_wire, std::string* a_reply);
    EOSSTS EvaluateLockReply(const std::string& a_reply, const OsUsbFind& a_device);
    EOSSTS CheckModel(const std::string& a_reply, const OsUsbFind& a_device);
    void ReadInquiry(const std::string& a_reply);
    // Returns true if the scanner's lock is requested only once and never released. This applies to
    // USB scanners that report a <lockmode> other than "normal".
    bool IsNeverReleased(EOSUSBWIRE a_wire) const
    {
        return a_wire == OS_USBWIRE_USB && !m_isReleasable;
    }

    std::string m_scanner; // the scanner that the members below describe
    std::atomic<uint32_t> m_lockId = 0;
    std::atomic<bool> m_hasInquiry = false;
    int m_lastTaskId = 0;
    uint16_t m_vid = 0;
    uint16_t m_pid = 0;
    std::array<int, OS_USBPIPE_LAST> m_ports = {};
    std::vector<EOSUSBPIPE> m_connectOrder;
    std::atomic<unsigned> m_readTimeout = 0;
    bool m_isReleasable = true;
    std::string m_lockReply; // the last reply that granted the lock, without the inquiry
};
