// COsUsb: the functions that other programs call. They call the transport or the monitor, and let
// no exception escape.

#include "os/usb/os_cosusb.h"

#include "os/base/os_costime.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_hostname.h"
#include "os/device/os_ssidname.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_scannerservice.h"
#include "os/network/os_netping.h"
#include "os/network/os_pcid.h"
#include "os/process/os_costhread.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_usbdiscover.h"
#include "os/usb/os_usbpnpentry.h"

COsUsb::COsUsb(COsResource* a_deviceConfig, const char* a_deviceFileName,
               const char* a_friendlyName, const char* a_serialNumber, bool a_skipsClose,
               EOSUSBMONITORMODE a_mode, const char* a_filter, const char*,
               int (*a_callback)(const char*, void*), const void* a_context,
               bool a_runsButtonPrograms, char* a_report, unsigned a_reportSize,
               bool a_ignoresFilters)
{
    const bool isPlain = a_mode == OS_USBMONITORMODE_NONE;
    const bool followsList = a_mode == OS_USBMONITORMODE_NEWPNPLIST;
    const auto make = [&] {
        m_pnpEntry = std::make_unique<OsUsbPnpEntry>();
        if (!isPlain) {
            m_monitor =
                COsMonitor::Create({a_mode, a_filter, a_callback, a_context, a_runsButtonPrograms,
                                    a_report, a_reportSize, a_ignoresFilters});
        }
        if (isPlain || followsList) {
            m_impl.reset(OS_NEED(COsUsbImpl, this, a_skipsClose, followsList).release());
        }
        return OS_STS_SUCCESS;
    };
    if (OsCatchExceptions(make, OS_STS_FAILED) != OS_STS_SUCCESS) {
        m_monitor.reset(); // if the transport can't be created, don't use the monitor either
    }
    if (isPlain && a_deviceConfig != nullptr && a_deviceFileName != nullptr &&
        a_friendlyName != nullptr) {
        OsCallImpl(m_pnpEntry, &OsUsbPnpEntry::AddDeviceToPnpList, *a_deviceConfig,
                   a_deviceFileName, a_friendlyName, a_serialNumber);
    }
}

COsUsb::~COsUsb()
{
    OS_LOG_DEBUG("In ~COsUsb...");
    if (m_impl != nullptr) {
        Close(false, OS_SOURCE, __LINE__);
    }
    // Stop the monitor before the members are deleted, because its callbacks may use this object.
    MonitorStop();
    m_monitor.reset();
    OsPtr<COsUsbImpl>(m_impl.release()).reset();
}

EOSSTS COsUsb::Init(int a_wires, const char* a_devices, const char* a_settings, COsFile* a_library)
{
    return OsCallImpl(m_impl, &COsUsbImpl::Init, a_wires, a_devices, a_settings, a_library);
}

EOSSTS COsUsb::FindFirstConnected(OsUsbFind* a_device, const char* a_group)
{
    return OsCallImpl(m_impl, &COsUsbImpl::FindFirst, a_device, a_group);
}

EOSSTS COsUsb::FindNextConnected(OsUsbFind* a_device, const char* a_group)
{
    return OsCallImpl(m_impl, &COsUsbImpl::FindNext, a_device, a_group);
}

EOSSTS COsUsb::FindFirstDeviceSelection(OsUsbFind* a_device)
{
    return OsCallImpl(m_impl, &COsUsbImpl::GetNextOnlineDevice, a_device, true);
}

EOSSTS COsUsb::FindNextDeviceSelection(OsUsbFind* a_device)
{
    return OsCallImpl(m_impl, &COsUsbImpl::GetNextOnlineDevice, a_device, false);
}

EOSSTS COsUsb::FindFirstConstraint(OsUsbFind* a_device)
{
    return OsCallImpl(m_impl, &COsUsbImpl::GetNextAcceptedDevice, a_device, true);
}

EOSSTS COsUsb::FindNextConstraint(OsUsbFind* a_device)
{
    return OsCallImpl(m_impl, &COsUsbImpl::GetNextAcceptedDevice, a_device, false);
}

EOSSTS COsUsb::LoadOsUsbOpen(const char* a_text, OsUsbOpen* a_request)
try {
    return OsParseUsbOpenRequest(a_text, a_request);
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsUsb::OpenAndLock(OsUsbOpen* a_request, bool)
{
    return OsCallImpl(m_impl, &COsUsbImpl::OpenAndLock, a_request);
}

void COsUsb::Close(bool a_isDisconnected, const char* a_file, long a_line)
{
    OS_LOG_DEBUG("usb>>> closing osusb...%d <%s@%ld>", a_isDisconnected, OsStrOrDefault(a_file),
                 a_line);
    // COsUsbImpl::Close returns OS_STS_BUSY while another thread closes the scanner, so try again.
    EOSSTS status = OsCallImpl(m_impl, &COsUsbImpl::Close, a_isDisconnected);
    for (int i = 1; status == OS_STS_BUSY && i < 100; ++i) {
        COsTime::Sleep(10);
        status = OsCallImpl(m_impl, &COsUsbImpl::Close, a_isDisconnected);
    }
    if (status == OS_STS_BUSY) {
        OS_LOG_ERROR("Unable to fully close COsUsbImpl, exiting anyways...");
    }
}

EOSSTS COsUsb::Ioctl(EOSUSBIOCTL a_code, unsigned char* a_command, unsigned a_commandSize,
                     unsigned char* a_data, unsigned a_dataSize, unsigned* a_transferred,
                     unsigned a_milliseconds)
{
    return OsCallImpl(m_impl, &COsUsbImpl::Ioctl,
                      COsUsbImpl::IoctlRequest{OsGetUsbIoctlTableRow(a_code), a_command,
                                               a_commandSize, a_data, a_dataSize, a_milliseconds},
                      a_transferred);
}

int COsUsb::SetTimeout(EOSUSBPIPE a_pipe, int a_milliseconds)
{
    return OsCallImpl(m_impl, &COsUsbImpl::ExchangePipeTimeout, a_pipe, a_milliseconds);
}

EOSSTS COsUsb::RegisterCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind,
                                EOSSTS (*a_function)(void*), void* a_context)
{
    if (a_kind <= OS_USBCALLBACK_UNDEFINED || a_kind >= OS_USBCALLBACK_LAST) {
        OS_LOG_ERROR("usb>>> unrecognized a_eosusbcallback...%d", a_kind);
        return OS_STS_FAILED;
    }
    if (a_kind == OS_USBCALLBACK_CONNECTIONCHANGED && m_monitor != nullptr) {
        m_monitor->SetConnectionCallback(a_function, a_context, this);
    }
    // If there is a monitor but no transport, only OS_USBCALLBACK_CONNECTIONCHANGED has an effect,
    // and is registered above. Other callbacks are ignored.
    return m_monitor != nullptr && m_impl == nullptr
               ? OS_STS_SUCCESS
               : OsCallImpl(m_impl, &COsUsbImpl::RegisterCallback, a_pipe, a_kind, a_function,
                            a_context);
}

EOSSTS COsUsb::Lock(int a_milliseconds)
{
    return OsCallImpl(m_impl, &COsUsbImpl::Lock, a_milliseconds);
}

EOSSTS COsUsb::Unlock() { return OsCallImpl(m_impl, &COsUsbImpl::Unlock); }
int COsUsb::IsLocked() { return OsCallImpl(m_impl, &COsUsbImpl::IsLocked); }

EOSSTS COsUsb::PnpAdd(const char* a_entry)
{
    return OsCallImplOr(OS_STS_BUSY, m_pnpEntry, &OsUsbPnpEntry::Add, a_entry);
}

void COsUsb::PnpRemove() { OsCallImpl(m_pnpEntry, &OsUsbPnpEntry::Remove); }

EOSSTS COsUsb::PnpGetSerialNumbers(char* a_buffer, unsigned a_size)
{
    return OsCallImpl(m_pnpEntry, &OsUsbPnpEntry::GetSerialNumbersInPnpList, a_buffer, a_size);
}

EOSSTS COsUsb::IsResourceAvailable(const char* a_deviceFileName)
{
    return OsCallImplOr(OS_STS_BUSY, m_pnpEntry, &OsUsbPnpEntry::IsResourceAvailable,
                        a_deviceFileName);
}

void COsUsb::GetTaskLock(char* a_task, unsigned a_size, unsigned* a_length, int a_taskId)
{
    const std::string task = OsCallImpl(m_impl, &COsUsbImpl::GetTaskLock, a_taskId);
    const bool isGiven = OsStrCopyToBuffer(a_task, a_size, task) == OS_STS_SUCCESS;
    if (a_length != nullptr) {
        *a_length = isGiven ? static_cast<unsigned>(task.size()) : 0;
    }
}

EOSSTS COsUsb::DeviceIsReady() { return OsCallImpl(m_impl, &COsUsbImpl::DeviceIsReady); }

// Only checks the argument. The driver detects a lost connection without this call.
EOSSTS COsUsb::SetDeviceConnection(EOSUSBCONNECTION a_connection)
{
    const bool isKnown =
        a_connection == OS_USBCONNECTION_CONNECTED || a_connection == OS_USBCONNECTION_DISCONNECTED;
    OS_LOG(isKnown ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR, "usb>>> set device connection...%d",
           a_connection);
    return isKnown ? OS_STS_SUCCESS : OS_STS_FAILED;
}

void COsUsb::SetSessionEndFlag() { OsCallImpl(m_impl, &COsUsbImpl::SetSessionEndFlag); }

void COsUsb::SetDisconnectWontUnlock(bool a_keepsLock)
{
    OsCallImpl(m_impl, &COsUsbImpl::SetDisconnectWontUnlock, a_keepsLock);
}

// Does nothing, because remote control isn't supported on this platform. Still returns success, so
// that callers can continue without it.
EOSSTS COsUsb::RemoteControl(int, int, char*, EOSUSBPIPE, EOSUSBREMOTECONTROL, unsigned,
                             unsigned char*)
{
    return OS_STS_SUCCESS;
}

const char* COsUsb::GetWire(const OsUsbFind* a_device)
{
    return a_device != nullptr ? COsUsbImpl::FormatConnectionName(*a_device, 0)
                               : OsCallImplOr("WIRE-???", m_impl, &COsUsbImpl::GetWire);
}

EOSSTS COsUsb::GnuGetInfo(unsigned long long, unsigned long long a_devid, OsUsbInfo* a_info)
{
    return OsCallImpl(m_impl, &COsUsbImpl::GnuGetInfo, a_devid, a_info);
}

int COsUsb::Ping(const char* a_host, int a_lockPortOut, int, int a_retries, int a_milliseconds,
                 EOSSOCKETTLS* a_found, char* a_address, unsigned a_size, bool a_logsFailure,
                 EOSSOCKETTLS a_tls, const char*)
try {
    if (a_address != nullptr && a_size > 0) {
        *a_address = '\0';
    }
    if (a_retries == 0 || a_milliseconds == 0) {
        return 1;
    }
    std::string address;
    const bool isThere =
        OsPingScanner(a_host, a_lockPortOut, a_retries, a_milliseconds, a_tls, a_found,
                      a_address == nullptr ? nullptr : &address, a_logsFailure);
    if (isThere && a_address != nullptr) {
        std::ignore = OsStrCopyToBuffer(a_address, a_size, address);
    }
    return isThere ? 1 : 0;
}
OS_CATCH(0)

unsigned COsUsb::IsVuScannerServiceAvailable(bool, bool* a_isNotExcluded)
try {
    OsUsesScannerService(a_isNotExcluded);
    return OsGetScannerServiceState();
}
OS_CATCH(OS_SCANNERSERVICE_NONE)

void COsUsb::StartVuscannerserviceDesktop()
try {
    OsStartDesktopScannerService();
}
OS_CATCH()

int COsUsb::IsBusy(const char* a_folder)
try {
    return OsIsAnyScannerInUse(a_folder);
}
OS_CATCH(-1)

char* COsUsb::DeviceConfig(const char* a_library, bool)
try {
    return COsString::StrDup(OsReadDeviceConfig(a_library).c_str(), OS_SOURCE, __LINE__);
}
OS_CATCH(nullptr)

void COsUsb::DiscoverStaticipModel(const char* a_host, const char* a_lockPortOut,
                                   const char* a_lockPortIn, const char* a_eventPortIn,
                                   char* a_text, unsigned a_size)
try {
    const auto port = [](const char* a_text) { return std::atoi(OsStrOrDefault(a_text)); };
    // If the search fails, the result is an empty string.
    std::ignore = OsStrCopyToBuffer(a_text, a_size, "");
    const std::string device = OsQueryNetworkScannerXml(
        {OsStrOrDefault(a_host), port(a_lockPortOut), port(a_lockPortIn), port(a_eventPortIn)});
    std::ignore = OsStrCopyToBuffer(a_text, a_size, device);
}
OS_CATCH()

char* COsUsb::GetPcidFilePath()
try {
    thread_local std::string s_path;
    s_path = OsComputerIdPath();
    return s_path.data();
}
OS_CATCH(nullptr)

bool COsUsb::IsInstallerRunning(int a_mask, unsigned long long* a_pid)
{
    return OsIsInstallerRunning(a_mask, a_pid);
}
