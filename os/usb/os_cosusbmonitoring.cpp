// COsUsb: the functions that use the monitor.

#include <string_view>
#include <utility>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/device/os_cosdevicelist.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/usb/os_cosusb.h"

EOSSTS COsUsb::MonitorStart(bool)
{
    if (m_monitor == nullptr) {
        OS_LOG_ERROR("m_posmonitor is NULL...");
        return m_impl == nullptr ? OS_STS_FAILED : OS_STS_SUCCESS; // a transport needn't be started
    }
    const auto start = [this] { return m_monitor->MonitorStart(); };
    return OsCatchExceptions(start, false) ? OS_STS_SUCCESS : OS_STS_FAILED;
}

// Calls a_function with the monitor and returns its result. Returns a_fallback if there is no
// monitor, or if a_function throws an exception.
template <class Result, class Function>
static Result CallMonitor(const std::unique_ptr<COsMonitor>& a_monitor, Result a_fallback,
                          Function a_function)
{
    return a_monitor == nullptr
               ? a_fallback
               : OsCatchExceptions([&]() -> Result { return a_function(*a_monitor); }, a_fallback);
}

void COsUsb::MonitorStop()
{
    CallMonitor(m_monitor, false, [](COsMonitor& a_monitor) {
        a_monitor.MonitorStop();
        return true;
    });
}

static char* DuplicateText(const std::string& a_text)
{
    return COsString::StrDup(a_text.c_str(), OS_SOURCE, __LINE__);
}

// ---- Scanners

COsDeviceList* COsUsb::MonitorGetSnapshot(bool a_isFromService, bool a_onlyConnected,
                                          EOSUSBWIRE a_wire)
{
    return CallMonitor<COsDeviceList*>(m_monitor, nullptr, [&](COsMonitor& a_monitor) {
        return a_monitor.MonitorGetSnapshot(a_isFromService, a_onlyConnected, a_wire).release();
    });
}

void COsUsb::MonitorFreeSnapshot(COsDeviceList** a_list)
{
    if (a_list != nullptr) {
        OsPtr<COsDeviceList>(std::exchange(*a_list, nullptr)).reset();
    }
}

static bool IsListValid(const COsDeviceList* a_list)
{
    if (a_list == nullptr) {
        OS_LOG_ERROR("m_posusbimpl is null...");
    }
    return a_list != nullptr;
}

OsUsbFind* COsUsb::MonitorLinkGetFirstAndLock(const char* a_function, const char* a_file,
                                              int a_line, COsDeviceList* a_list)
{
    return IsListValid(a_list) ? a_list->LinkGetFirstAndLock(a_function, a_file, a_line, true)
                               : nullptr;
}

OsUsbFind* COsUsb::MonitorLinkGetNext(COsDeviceList* a_list, OsUsbFind* a_device)
{
    return IsListValid(a_list) ? a_list->LinkGetNext(a_device) : nullptr;
}

void COsUsb::MonitorLinkUnlock(COsDeviceList* a_list)
{
    if (IsListValid(a_list)) {
        a_list->LinkUnlock();
    }
}

// ---- The choice of scanners

EOSSTS COsUsb::MonitorConfigureSet(const char* a_devices, const char* a_pairingId,
                                   const char* a_skipsWaiting, char** a_result,
                                   const char* a_displayImage, const char* a_displayText)
{
    return CallMonitor(m_monitor, OS_STS_FAILED, [&](COsMonitor& a_monitor) {
        const OsFilterChange change = {OsStrOrDefault(a_devices), OsStrOrDefault(a_pairingId),
                                       std::string_view(OsStrOrDefault(a_skipsWaiting)) == "true",
                                       OsStrOrDefault(a_displayImage),
                                       OsStrOrDefault(a_displayText)};
        if (a_result == nullptr) {
            return OsChangeFilter(a_monitor.GetSupportedDevices(), change);
        }
        std::string result;
        const EOSSTS status = OsChangeFilter(a_monitor.GetSupportedDevices(), change, &result);
        *a_result = result.empty() ? nullptr : DuplicateText(result);
        return status;
    });
}

const char* COsUsb::MonitorConfigureGet()
{
    return CallMonitor<const char*>(m_monitor, nullptr, [](COsMonitor&) {
        thread_local std::string s_text;
        s_text = OsReadFilterOfOwnModel();
        return s_text.c_str();
    });
}

void COsUsb::MonitorUserChanged(const char* a_isLoggedIn, const char* a_sessionId,
                                const char* a_name)
{
    CallMonitor(m_monitor, false, [&](COsMonitor& a_monitor) {
        a_monitor.MonitorUserChanged({std::string_view(OsStrOrDefault(a_isLoggedIn)) == "true",
                                      OsStrOrDefault(a_sessionId), OsStrOrDefault(a_name)});
        return true;
    });
}

// ---- Network interfaces

char* COsUsb::MonitorConfigureNicsGet()
{
    return CallMonitor<char*>(m_monitor, nullptr, [](COsMonitor& a_monitor) {
        const std::optional<std::string> text = a_monitor.NicsGet();
        return text ? DuplicateText(*text) : nullptr;
    });
}

bool COsUsb::MonitorConfigureNicsSet(const char* a_first, const char* a_second)
{
    return CallMonitor(m_monitor, false,
                       [&](COsMonitor& a_monitor) { return a_monitor.NicsSet(a_first, a_second); });
}

bool COsUsb::MonitorConfigureNicsRevert(const char* a_file, const char* a_text)
{
    return CallMonitor(m_monitor, false,
                       [&](COsMonitor& a_monitor) { return a_monitor.NicsRevert(a_file, a_text); });
}

bool COsUsb::MonitorConfigureNicsScanSsid(const char* a_file, const char* a_text, COsThread*)
{
    return CallMonitor(m_monitor, false, [&](COsMonitor& a_monitor) {
        return a_monitor.NicsScanSsid(a_file, a_text);
    });
}
