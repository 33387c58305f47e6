#include "os/monitor/os_cosmonitor.h"

#include <stdexcept>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosmonitoronline.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_hostname.h"
#include "os/file/os_cosfile.h"
#include "os/monitor/os_monitorclient.h"
#include "os/monitor/os_monitoreditor.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/monitor/os_monitorpnpclient.h"
#include "os/monitor/os_monitorservice.h"

static std::unique_ptr<COsMonitor> CreateServiceMonitor(const OsMonitorOptions& a_options)
{
    std::string report;
    auto service = std::make_unique<OsMonitorService>(a_options.ignoresFilters, &report);
    if (a_options.report != nullptr) {
        std::ignore = OsStrCopyToBuffer(a_options.report, a_options.reportSize, report);
    }
    return service;
}

// Creates the monitor for a client. The first line that applies selects the class:
// - The scanner service writes a separate device list for the model: OsMonitorClient, which reads
//   this list.
// - The mode is OS_USBMONITORMODE_CALLBACK: OsMonitorPnpClient, which reads pnp.list, the common
//   list of all models.
// - Otherwise: OsClientMonitor, which reads no list.
static std::unique_ptr<COsMonitor> CreateClientMonitor(const OsMonitorOptions& a_options)
{
    const bool hears = a_options.mode == OS_USBMONITORMODE_CALLBACK;
    const auto callback = hears ? a_options.callback : nullptr;
    void* const context = const_cast<void*>(a_options.context);
    if (UseNewPnpList(a_options.filter)) {
        return std::make_unique<OsMonitorClient>(a_options.mode, callback, context);
    }
    if (hears) {
        return std::make_unique<OsMonitorPnpClient>(callback, context,
                                                    a_options.runsButtonPrograms);
    }
    return std::make_unique<OsClientMonitor>(a_options.mode, callback, context);
}

std::unique_ptr<COsMonitor> COsMonitor::Create(const OsMonitorOptions& a_options)
{
    switch (a_options.mode) {
    case OS_USBMONITORMODE_FILTER:
        return std::make_unique<OsMonitorEditor>(a_options.filter);
    case OS_USBMONITORMODE_SERVICE:
        return CreateServiceMonitor(a_options);
    case OS_USBMONITORMODE_CALLBACK: {
        std::unique_ptr<COsMonitor> client = CreateClientMonitor(a_options);
        if (client->m_chosenDevices.Load(true) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usbpnp>>> Load failed...");
        }
        return client;
    }
    case OS_USBMONITORMODE_NEWPNPLIST:
        return CreateClientMonitor(a_options);
    default:
        OS_LOG_ERROR("usbpnp>>> Unrecognized mode...%d", a_options.mode);
        throw std::invalid_argument("monitor mode");
    }
}

// ---- Scanners

bool COsMonitor::IsServiceRunning()
{
    const bool isOnline = COsMonitorOnline::IsServiceRunning();
    if (!isOnline) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice is offline...");
    }
    return isOnline;
}

OsPtr<COsDeviceList> COsMonitor::GetDeviceSnapshot(bool a_onlyConnected, EOSUSBWIRE a_wire)
{
    return !a_onlyConnected && a_wire == OS_USBWIRE_USB ? m_chosenDevices.GetSnapshot() : nullptr;
}

// Updates the records of scanners at configured host names. The names come from the filter, and
// their current addresses from the network.
static void UpdateStaticAddresses(std::vector<OsUsbFind>* a_devices)
{
    std::vector<OsUsbFind> chosen;
    std::ignore = OsAppendDevicesFromXml(OsReadFilterOfOwnModel().c_str(),
                                         &chosen); // after a failure, chosen is empty
    for (const OsUsbFind& choice : chosen) {
        if (choice.eosusbwire != OS_USBWIRE_STATICIP || *choice.ipdns == '\0') {
            continue;
        }
        const std::string address = OsResolveHost(choice.ipdns);
        for (OsUsbFind& device : *a_devices) {
            if (device.eosusbwire == OS_USBWIRE_STATICIP &&
                OsIsSameDevice(choice, device, OsSame::MODEL)) {
                OsStrCopyToField(device.ipdns, choice.ipdns);
                OsStrCopyToField(device.ipv4, address);
            }
        }
    }
}

OsPtr<COsDeviceList> COsMonitor::MonitorGetSnapshot(bool a_isFromFiles, bool a_onlyConnected,
                                                    EOSUSBWIRE a_wire)
{
    constexpr int timeout = 10'000; // milliseconds to wait while the file is being written
    const bool isUsb = a_wire == OS_USBWIRE_USB;
    const bool isNetwork =
        a_wire == OS_USBWIRE_ETHER || a_wire == OS_USBWIRE_WIFI || a_wire == OS_USBWIRE_STATICIP;
    if (!a_isFromFiles || (!isUsb && !isNetwork)) {
        return GetDeviceSnapshot(a_onlyConnected, a_wire);
    }
    if (!IsServiceRunning()) {
        return nullptr;
    }
    const std::string file = OsScannerServiceFilePath("lists", isUsb ? "usb.list" : "net.list");
    std::string text;
    if (const EOSSTS status = OsReadTextFile(file, timeout, &text); status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> OsFileReadFile failed...<%s> %d", file.c_str(), status);
        return nullptr;
    }
    std::vector<OsUsbFind> devices;
    if (text.empty() || OsAppendDevicesFromXml(text.c_str(), &devices) != OS_STS_SUCCESS) {
        return nullptr; // OsAppendDevicesFromXml logs failures
    }
    if (a_wire == OS_USBWIRE_STATICIP) {
        UpdateStaticAddresses(&devices);
    }
    OsPtr<COsDeviceList> snapshot = OS_NEED(COsDeviceList);
    const bool isAnyModel = m_supportedDevices.LinkIsEmpty();
    for (const OsUsbFind& device : devices) {
        if (device.eosusbwire == a_wire && (isAnyModel || m_supportedDevices.Find(device)) &&
            !snapshot->LinkCreate(&device)) {
            OS_LOG_ERROR("usbpnp>>> LinkCreate failed...");
            return nullptr;
        }
    }
    return snapshot->LinkIsEmpty() ? nullptr : std::move(snapshot);
}

// ---- Network interfaces

std::optional<std::string> COsMonitor::NicsGet()
{
    OS_LOG_ERROR("unsupported mode...%d", m_mode);
    return {};
}

bool COsMonitor::NicsSet(const char*, const char*)
{
    OS_LOG_ERROR("not valid for this mode...%d", m_mode);
    return false;
}

bool COsMonitor::NicsRevert(const char*, const char*) { return NicsGet().has_value(); }
bool COsMonitor::NicsScanSsid(const char*, const char*) { return NicsGet().has_value(); }
