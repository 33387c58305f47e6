#include "os/device/os_cosusbnewpnplist.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosmonitoronline.h"
#include "os/device/os_devicelistfile.h"

// Returns true if the scanner service is running. A service that is just starting needs a moment
// until it has locked its file, so an unlocked file is checked several times.
static bool IsServiceRunning()
{
    constexpr int tries = 4;
    constexpr int pause = 500; // milliseconds
    EOSSTS status = COsMonitorOnline::TestServiceLock();
    for (int i = 0; i < tries && status == OS_STS_SUCCESS; ++i) {
        COsTime::Sleep(pause, OS_SOURCE, __LINE__);
        status = COsMonitorOnline::TestServiceLock();
    }
    return status == OS_STS_BUSY;
}

EOSSTS COsUsbNewPnpList::MonitorStart(Listener a_listener)
{
    if (m_fileMonitor != nullptr) {
        OS_LOG_ERROR("usbpnp>>> pnp.list file monitor is already running...");
        return OS_STS_FAILED;
    }
    m_listener = std::move(a_listener);
    m_fileMonitor = OS_NEW(COsFile);
    const std::string folder = OsScannerServiceFilePath("lists", "");
    const std::string files = OsFilePathForClients("*;online");
    if (m_fileMonitor == nullptr ||
        m_fileMonitor->MonitorStart("COsUsbPnpList::MonitorStart(*.pnp.list/*.events)",
                                    folder.c_str(), files.c_str() + folder.size(), OnFileChange,
                                    this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
        MonitorStop();
        return OS_STS_FAILED;
    }
    const EOSSTS status =
        m_thread.Start("monitorvus", OsThreadMethod<&COsUsbNewPnpList::RunServiceMonitor>, this);
    if (status != OS_STS_SUCCESS) {
        MonitorStop();
    }
    return status;
}

void COsUsbNewPnpList::MonitorStop()
{
    constexpr int timeout = 70'000; // milliseconds
    m_thread.End(timeout);
    m_fileMonitor.reset();
    {
        const OsGuard guard(m_lock);
        // After the next MonitorStart, the list is reported again. m_reportedEvents isn't cleared,
        // so that old events aren't reported again.
        m_reportedList.clear();
    }
    const OsGuard guard(m_pollLock);
    m_polledScanner.clear();
}

EOSSTS COsUsbNewPnpList::OnFileChange(void* a_file)
{
    void* owner = nullptr;
    std::ignore = static_cast<COsFile*>(a_file)->MonitorGetInfo(nullptr, nullptr, 0, nullptr,
                                                                nullptr, &owner);
    static_cast<COsUsbNewPnpList*>(owner)->ReportFileChanges();
    return OS_STS_SUCCESS;
}

void COsUsbNewPnpList::RunServiceMonitor()
{
    constexpr int pause = 1000; // milliseconds
    while (m_thread.GetCommand() == OS_THREADCMD_RUN) {
        if (HasReportedList() && !IsServiceRunning()) {
            ReportServiceEnd();
        }
        m_thread.Rest(pause);
    }
}

bool COsUsbNewPnpList::HasReportedList()
{
    const OsGuard guard(m_lock);
    return !m_reportedList.empty();
}

// Reports that the service has ended. Two threads can detect this, but only the first of their
// calls reports it.
void COsUsbNewPnpList::ReportServiceEnd()
{
    {
        const OsGuard guard(m_lock);
        if (m_reportedList.empty()) {
            return;
        }
        m_reportedList.clear();
    }
    m_listener({});
}

void COsUsbNewPnpList::ReportFileChanges()
{
    if (!IsServiceRunning()) {
        return ReportServiceEnd();
    }
    constexpr int timeout = 10'000; // milliseconds
    std::string list;
    // If there is no .pnp.list file, the list stays empty.
    std::ignore = OsReadTextFile(OsFilePathForClients(".pnp.list"), timeout, &list);
    list = OsRemoveWhiteSpace(std::move(list));
    OsGuard guard(m_lock);
    const std::string before = std::exchange(m_reportedList, list);
    guard.Unlock();
    if (list != before) {
        m_listener({});
    }
    if (!list.empty()) {
        ReportNewEvents();
    }
}

void COsUsbNewPnpList::ReportNewEvents()
{
    constexpr int timeout = 10'000; // milliseconds
    std::string events;
    const EOSSTS status = OsReadTextFile(OsFilePathForClients(".events"), timeout, &events);
    OS_LOG_DEBUG("event>>> event=<%s> %d", events.c_str(), status);
    OsGuard guard(m_lock);
    const std::string before = std::exchange(m_reportedEvents, events);
    guard.Unlock();
    if (!events.empty() && events != before) {
        m_listener(events);
    }
}

std::vector<OsUsbFind> COsUsbNewPnpList::Poll()
{
    constexpr int timeout = 5000; // milliseconds
    std::string text;
    if (HasReportedList()) {
        // If the .pnp.list file can't be read, the text stays empty.
        std::ignore = OsReadTextFile(OsFilePathForClients(".pnp.list"), timeout, &text);
    }
    std::vector<OsUsbFind> devices;
    if (!text.empty() && OsAppendDevicesFromXml(text.c_str(), &devices) != OS_STS_SUCCESS) {
        return {};
    }
    const OsGuard guard(m_pollLock);
    devices.resize(std::min<size_t>(devices.size(), 1));
    std::vector<OsUsbFind> changed;
    const bool isSame = devices.size() == m_polledScanner.size() &&
                        (devices.empty() || std::memcmp(devices.data(), m_polledScanner.data(),
                                                        sizeof(OsUsbFind)) == 0);
    if (!isSame) {
        for (OsUsbFind& device : m_polledScanner) {
            device.pnp = OS_USBMONITORACTION_REMOVED;
            changed.push_back(device);
        }
        for (const OsUsbFind& device : devices) {
            changed.push_back(device);
            changed.back().pnp = OS_USBMONITORACTION_ADDED;
        }
    }
    m_polledScanner = std::move(devices);
    return changed;
}
