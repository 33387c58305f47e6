// The lock that a scanner itself gives to one client at a time, and what it tells with it.

#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "os/usb/os_usbport.h"

// Lives as long as its transport: what the scanner told once is not asked again. Only Task and the
// id may be used by any thread; for the rest the caller lets in one at a time.
class OsScannerLock {
public:
    // The task that asks for the lock. The first one asks for the pipes as well.
    std::string Task(int a_id) const;

    // Asks on the lock pipes of a port until the scanner has decided; one that wakes up or is busy
    // is asked again. a_connect runs before each question, a_letGo before each pause.
    // OS_STS_BUSY, OS_STS_NOTOWNER, or OS_STS_DISCONNECTED when it is another scanner.
    EOSSTS Take(
        OsUsbPort& a_port, const OsUsbFind& a_device,
        const std::function<EOSSTS()>& a_connect = [] { return OS_STS_SUCCESS; },
        const std::function<void()>& a_letGo = [] {});
    EOSSTS GiveBack(OsUsbPort& a_port, EOSUSBWIRE a_wire);

    void Forget(); // what the scanner told: it has changed

    uint32_t Id() const { return m_id; }
    void SetId(uint32_t a_id) { m_id = a_id; }

    // What the scanner told last.
    uint16_t Vid() const { return m_vid; }
    uint16_t Pid() const { return m_pid; }
    int TcpPort(EOSUSBPIPE a_pipe) const { return m_ports[a_pipe]; } // 0: no such pipe
    const std::vector<EOSUSBPIPE>& ConnectOrder() const { return m_order; }
    unsigned ReadTimeout() const { return m_readTimeout; } // ms

private:
    EOSSTS Ask(OsUsbPort& a_port, EOSUSBWIRE a_wire, std::string* a_reply);
    EOSSTS Judge(const std::string& a_reply, const OsUsbFind& a_device);
    EOSSTS CheckModel(const std::string& a_reply, const OsUsbFind& a_device);
    void ReadInquiry(const std::string& a_reply);
    // On the cable, other modes keep their lock for good: there is nothing to say.
    bool IsKept(EOSUSBWIRE a_wire) const { return a_wire == OS_USBWIRE_USB && !m_isNormal; }

    std::string m_scanner; // that told what follows
    std::atomic<uint32_t> m_id = 0;
    std::atomic<bool> m_hasInquiry = false;
    int m_lastTask = 0;
    uint16_t m_vid = 0;
    uint16_t m_pid = 0;
    std::array<int, OS_USBPIPE_LAST> m_ports = {};
    std::vector<EOSUSBPIPE> m_order;
    std::atomic<unsigned> m_readTimeout = 0;
    bool m_isNormal = true;
    std::string m_grant; // the last one, without the inquiry
};
