// The scanners at addresses that somebody has configured: they don't announce themselves, so the
// scanner service looks after them.

#pragma once

#include <vector>

#include "os/device/os_cosdevicelist.h"
#include "os/process/os_costhread.h"

class COsStaticip {
public:
    // Gets a scanner that came or went, as its action says. On the watch's own thread, no lock
    // held.
    using Callback = COsDeviceList::Callback;

    // a_filter has the chosen scanners, a_connected those that are there, however they are
    // connected. Both outlive the watch. a_writesNetList: nobody else writes "net.list".
    COsStaticip(COsDeviceList& a_filter, COsDeviceList& a_connected, bool a_writesNetList)
        : m_filter(a_filter), m_connected(a_connected), m_writesNetList(a_writesNetList)
    {
    }
    ~COsStaticip() { Stop(); }

    EOSSTS Start(Callback a_callback, void* a_argument);
    void Stop();

private:
    void Run();

    COsDeviceList& m_filter;
    COsDeviceList& m_connected;
    const bool m_writesNetList;
    Callback m_callback = nullptr;
    void* m_argument = nullptr;
    std::vector<OsUsbFind> m_watched; // of the thread
    COsThread m_thread;
};
