// COsStaticip: probes the scanners at configured addresses for the scanner service, because these
// scanners don't announce themselves in the network.

#pragma once

#include <string>
#include <vector>

#include "os/channel/os_cossocket.h"
#include "os/device/os_cosdevicelist.h"
#include "os/process/os_costhread.h"

class COsStaticip {
public:
    // a_filter contains the scanners that users have chosen, and a_connected those that are
    // connected, over any connection. Both lists must outlive this object. If a_writesNetList is
    // true, this object also writes the file "net.list", because no other search does.
    COsStaticip(COsDeviceList& a_filter, COsDeviceList& a_connected, bool a_writesNetList)
        : m_filter(a_filter), m_connected(a_connected), m_writesNetList(a_writesNetList)
    {
    }
    ~COsStaticip() { Stop(); }

    // Starts to probe the scanners regularly. a_listener is called on a separate thread when a
    // scanner was connected or disconnected. The first probe starts after a_delay milliseconds, so
    // that other searches can find the scanners first.
    EOSSTS Start(OsDeviceListener a_listener, int a_delay = 10'000);
    void Stop();

private:
    void Run();
    void Look();
    void Probe(OsUsbFind& a_scanner);
    bool IsItself(const OsUsbFind& a_scanner, const std::string& a_address);
    std::string Request(bool a_isSecure, const std::string& a_address, const char* a_what);
    void Tell(OsUsbFind a_scanner, EOSUSBMONITORACTION a_action);
    bool IsHalted() const { return m_thread.GetCommand() != OS_THREADCMD_RUN; }

    COsDeviceList& m_filter;
    COsDeviceList& m_connected;
    const bool m_writesNetList;
    OsDeviceListener m_listener;
    int m_delay = 0;
    std::vector<OsUsbFind> m_watched; // the scanners that are probed; only used by the thread
    COsSocket m_client;
    COsThread m_thread;
};
