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
    // a_chosenDevices contains the scanners that users have chosen, and a_connectedDevices those
    // that are connected. Both lists must outlive this object. If a_writesNetList is true, this
    // object writes the file "net.list". Pass false if a COsDnsMonitor writes this file.
    COsStaticip(COsDeviceList& a_chosenDevices, COsDeviceList& a_connectedDevices,
                bool a_writesNetList)
        : m_chosenDevices(a_chosenDevices), m_connectedDevices(a_connectedDevices),
          m_writesNetList(a_writesNetList)
    {
    }
    ~COsStaticip() { Stop(); }

    // Starts to probe the scanners regularly. a_listener is called on a separate thread when a
    // scanner was connected or disconnected. The first probe starts after a_delayMs milliseconds,
    // so that other searches can find the scanners first.
    EOSSTS Start(OsDeviceListener a_listener, int a_delayMs = 10'000);
    void Stop();

private:
    void Run();
    void ProbeAll();
    void Probe(OsUsbFind& a_scanner);
    bool IsScannerAtAddress(const OsUsbFind& a_scanner, const std::string& a_address);
    std::string RequestWebApi(bool a_isSecure, const std::string& a_address, const char* a_apiPath);
    void ReportChange(OsUsbFind a_scanner, EOSUSBMONITORACTION a_action);
    bool IsHalted() const { return m_thread.GetCommand() != OS_THREADCMD_RUN; }

    COsDeviceList& m_chosenDevices;
    COsDeviceList& m_connectedDevices;
    const bool m_writesNetList;
    OsDeviceListener m_listener;
    int m_delayMs = 0;
    std::vector<OsUsbFind> m_probedScanners; // only used by the thread
    COsSocket m_socket;
    COsThread m_thread;
};
