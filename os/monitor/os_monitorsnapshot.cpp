#include "os/monitor/os_monitorsnapshot.h"

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_devicelistfile.h"
#include "os/monitor/os_cosmonitorcache.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/network/os_cosdnsmonitor.h"
#include "os/device/os_hostname.h"

static constexpr int s_patience = 10'000; // milliseconds, with whoever writes a file

static bool IsServiceOnline(OsMonitorState& a_state)
{
    const bool isOnline = a_state.online.IsOnline();
    if (!isOnline) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice is offline...");
    }
    return isOnline;
}

// ---- Scanners

static OsPtr<COsDeviceList> OwnSnapshot(OsMonitorState& a_state, bool a_isConnected,
                                        EOSUSBWIRE a_wire)
{
    if (a_isConnected) {
        return a_state.connected.GetSnapshot();
    }
    switch (a_wire) {
    case OS_USBWIRE_USB:
        return a_state.filter.GetSnapshot();
    case OS_USBWIRE_ETHER:
    case OS_USBWIRE_WIFI:
    case OS_USBWIRE_STATICIP:
        return a_state.network == nullptr ? nullptr : a_state.network->CacheGetSnapshot();
    default:
        return nullptr;
    }
}

// Scanners at configured names: the filter has the names, and the network knows the addresses.
static void FindAddresses(const OsMonitorState& a_state, std::vector<OsUsbFind>* a_devices)
{
    std::vector<OsUsbFind> chosen;
    std::ignore = OsLoadDevices(OsFilterGet(a_state).c_str(), &chosen); // or nothing is
    for (const OsUsbFind& choice : chosen) {
        if (choice.eosusbwire != OS_USBWIRE_STATICIP || *choice.ipdns == '\0') {
            continue;
        }
        const std::string address = OsHostAddress(choice.ipdns);
        for (OsUsbFind& device : *a_devices) {
            if (device.eosusbwire == OS_USBWIRE_STATICIP && device.vid == choice.vid &&
                device.pid == choice.pid) {
                OsSetField(device.ipdns, choice.ipdns);
                OsSetField(device.ipv4, address);
            }
        }
    }
}

static bool IsKnown(COsDeviceList& a_known, const OsUsbFind& a_device)
{
    const bool isFound = a_known.FindAndLock("COsMonitor::MonitorGetSnapshot", OS_SOURCE, __LINE__,
                                             &a_device) != nullptr;
    a_known.LinkUnlock();
    return isFound;
}

OsPtr<COsDeviceList> OsMonitorGetSnapshot(OsMonitorState& a_state, bool a_isFromFiles,
                                          bool a_isConnected, EOSUSBWIRE a_wire)
{
    const bool isUsb = a_wire == OS_USBWIRE_USB;
    const bool isNetwork =
        a_wire == OS_USBWIRE_ETHER || a_wire == OS_USBWIRE_WIFI || a_wire == OS_USBWIRE_STATICIP;
    if (!a_isFromFiles || (!isUsb && !isNetwork)) {
        return OwnSnapshot(a_state, a_isConnected, a_wire);
    }
    if (!IsServiceOnline(a_state)) {
        return nullptr;
    }
    const std::string file = OsServiceFile("lists", isUsb ? "usb.list" : "net.list");
    std::string text;
    if (const EOSSTS status = OsReadListFile(file, s_patience, &text); status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> OsFileReadFile failed...<%s> %d", file.c_str(), status);
        return nullptr;
    }
    std::vector<OsUsbFind> devices;
    if (text.empty() || OsLoadDevices(text.c_str(), &devices) != OS_STS_SUCCESS) {
        return nullptr; // who loads says why
    }
    if (a_wire == OS_USBWIRE_STATICIP) {
        FindAddresses(a_state, &devices);
    }
    OsPtr<COsDeviceList> snapshot = OS_NEW(COsDeviceList);
    const bool isAnyModel = a_state.known.LinkIsEmpty();
    for (const OsUsbFind& device : devices) {
        if (device.eosusbwire == a_wire && (isAnyModel || IsKnown(a_state.known, device)) &&
            !snapshot->LinkCreate(&device)) {
            OS_LOG_ERROR("usbpnp>>> LinkCreate failed...");
            return nullptr;
        }
    }
    return snapshot->LinkIsEmpty() ? nullptr : std::move(snapshot);
}

// ---- The user

void OsMonitorUserChanged(OsMonitorState& a_state, const OsMonitorUser& a_user)
{
    {
        const OsGuard guard(a_state.lock);
        a_state.user = a_user;
    }
    a_state.caches->MonitorUserChanged(a_user);
}

// ---- The network

// The network as the service follows it. Null elsewhere, and where it follows none.
static COsDnsMonitor* Network(const OsMonitorState& a_state)
{
    if (a_state.mode != OS_USBMONITORMODE_SERVICE) {
        OS_LOG_ERROR("unsupported mode...%d", a_state.mode);
        return nullptr;
    }
    return a_state.network;
}

std::optional<std::string> OsNicsGet(OsMonitorState& a_state)
{
    if (a_state.mode != OS_USBMONITORMODE_FILTER) {
        COsDnsMonitor* const network = Network(a_state);
        const char* const text = network == nullptr ? nullptr : network->NicsGet();
        return text == nullptr ? std::nullopt : std::optional<std::string>(text);
    }
    if (!IsServiceOnline(a_state)) {
        return std::nullopt;
    }
    std::string text;
    const EOSSTS status = OsReadListFile(OsServiceFile("lists", "nic.list"), s_patience, &text);
    return status == OS_STS_SUCCESS ? text : "<niclist>\n</niclist>";
}

bool OsNicsSet(OsMonitorState& a_state, const char* a_first, const char* a_second)
{
    if (a_state.mode != OS_USBMONITORMODE_SERVICE) {
        OS_LOG_ERROR("not valid for this mode...%d", a_state.mode);
        return false;
    }
    COsDnsMonitor* const network = Network(a_state);
    return network != nullptr && network->NicsSet(a_first, a_second);
}

bool OsNicsRevert(OsMonitorState& a_state, const char* a_file, const char* a_text)
{
    if (a_state.mode == OS_USBMONITORMODE_FILTER) {
        return OsWriteListFile(OsStrOr(a_file), "<net>\n\t<revert>true</revert>\n</net>") ==
               OS_STS_SUCCESS;
    }
    COsDnsMonitor* const network = Network(a_state);
    return network != nullptr && network->NicsRevert(a_file, a_text);
}

bool OsNicsScanSsid(OsMonitorState& a_state, const char* a_file, const char* a_text)
{
    if (a_state.mode == OS_USBMONITORMODE_FILTER) {
        OsTimeRecord now = {};
        char time[32] = "";
        std::ignore = COsTime::GetLocalTime(&now); // can't fail, nor can the next
        std::ignore = COsTime::GetStringTime(&now, time, sizeof time);
        return OsWriteListFile(OsStrOr(a_file),
                               "<net>\n\t<scanssid>true</scanssid>\n\t<timestamp>" +
                                   std::string(time) + "</timestamp>\n</net>") == OS_STS_SUCCESS;
    }
    COsDnsMonitor* const network = Network(a_state);
    return network != nullptr && network->NicsScanSsid(a_file, a_text);
}
