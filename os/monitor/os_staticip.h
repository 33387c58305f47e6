// The scanners at addresses that somebody has configured: they don't announce themselves, so the
// scanner service looks after them.

#pragma once

#include <string>
#include <vector>

#include "os/channel/os_cossocket.h"
#include "os/device/os_cosdevicelist.h"
#include "os/process/os_costhread.h"

class COsStaticip {
public:
    // a_filter has the chosen scanners, a_connected those that are there, however they are
    // connected. Both outlive the watch. a_writesNetList: nobody else writes "net.list".
    COsStaticip(COsDeviceList& a_filter, COsDeviceList& a_connected, bool a_writesNetList)
        : m_filter(a_filter), m_connected(a_connected), m_writesNetList(a_writesNetList)
    {
    }
    ~COsStaticip() { Stop(); }

    // The first look comes after a_delay milliseconds: the other searches go first.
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
    std::vector<OsUsbFind> m_watched; // of the thread
    COsSocket m_client;
    COsThread m_thread;
};
