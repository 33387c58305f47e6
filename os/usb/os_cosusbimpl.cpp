// COsUsbImpl: searches for scanners, selects one, and closes it.

#include "os/usb/os_cosusbimpl.h"

#include <algorithm>
#include <chrono>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/usb/os_usbdescriptors.h"
#include "os/usb/os_usbtrace.h"

static void LogOpenUsbMessage(openusb_handle_t, const char* a_format, va_list a_arguments)
{
    char text[1024];
    vsnprintf(text, sizeof text, a_format, a_arguments);
    OS_LOG_DEBUG("%s", text);
}

COsUsbImpl::~COsUsbImpl()
{
    std::ignore = Close(false);
    // An earlier attempt to open the scanner may have failed after it had started to watch the
    // connections.
    StopWatchingConnections();
    m_interrupt.Stop();
}

// Stops the callbacks that report lost and restored connections. Waits for running callbacks, which
// may in turn wait for m_lock, so the caller must not hold m_lock.
void COsUsbImpl::StopWatchingConnections()
{
    m_listWatch.MonitorStop();
    if (m_usb != nullptr) {
        m_usb->openusb_set_event_callback(m_usb->GetHandle(), USB_ATTACH, nullptr, nullptr);
        m_usb->openusb_set_event_callback(m_usb->GetHandle(), USB_REMOVE, nullptr, nullptr);
    }
}

// Creates the object that searches for scanners. Loads the USB library only if it is needed:
// simulated scanners and network scanners work without it.
EOSSTS COsUsbImpl::CreateScannerProbe(int a_connectionMask, const char* a_settingsXml)
{
    const bool isSimulation =
        std::string(OsStrOrDefault(a_settingsXml)).find("<simulation>true</simulation>") !=
        std::string::npos;
    const bool needsUsb = !isSimulation && (a_connectionMask & OS_USBWIRE_USB) != 0;
    if (m_probe != nullptr) {
        return OS_STS_SUCCESS;
    }
    if (needsUsb) {
        m_usb = std::make_unique<COpenUsb>();
        if (m_usb->GetHandle() == 0) {
            OS_LOG_ERROR("openusb_init failed...");
            m_usb = nullptr;
            return OS_STS_FAILED;
        }
        const bool isDebugging = g_poslog != nullptr && g_poslog->GetDebugLevel() > 0;
        m_usb->openusb_set_debug(m_usb->GetHandle(), isDebugging ? 2 : 0, 0, LogOpenUsbMessage);
    }
    m_probe = OsCreateScannerProbe(m_usb.get());
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::Init(int a_connectionMask, const char* a_deviceListXml,
                        const char* a_settingsXml, COsFile* a_library)
{
    OS_LOG_DEBUG("usb>>> Init(%d,%p,%p,%p)", a_connectionMask, a_deviceListXml, a_settingsXml,
                 a_library);
    const OsGuard guard(m_lock);
    if (m_isOpen) {
        OS_LOG_ERROR("usb>>> device is already open...");
        return OS_STS_FAILED;
    }
    if (a_connectionMask < OS_USBWIRE_USB ||
        a_connectionMask > OS_USBWIRE_STATICIP + OS_USBWIRE_USB) {
        OS_LOG_ERROR("usb>>> please specify one or more valid wires...%d", a_connectionMask);
        return OS_STS_FAILED;
    }
    for (PipeSettings& pipe : m_settings) {
        pipe.timeout = m_hasScanner ? pipe.timeout.load() : OsUsbPort::ms_defaultTimeoutMs;
    }
    EOSSTS status = CreateScannerProbe(a_connectionMask, a_settingsXml);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (a_deviceListXml != nullptr && !m_isRegistered) {
        status = m_probe->RegisterDevicesForProbe(a_deviceListXml, a_settingsXml);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usb>>> RegisterDevicesForProbe failed...");
            return status;
        }
        m_isRegistered = true;
    }
    m_isSimulation = m_probe->IsSimulation();
    return m_isSimulation && a_library != nullptr ? RegisterSimulationCallback(a_library)
                                                  : OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::RegisterSimulationCallback(COsFile* a_simulatorLibrary)
{
    if (!a_simulatorLibrary->SharedLibraryInUse()) {
        OS_LOG_ERROR("usb>>> osfile provided, but no library loaded...");
        return OS_STS_FAILED;
    }
    void* const function = a_simulatorLibrary->SharedLibraryGetProc("SimulationCallback");
    if (function == nullptr) {
        OS_LOG_ERROR("usb>>> SimulationCallback not found...");
        return OS_STS_FAILED;
    }
    return RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_SIMULATION,
                            reinterpret_cast<EOSSTS (*)(void*)>(function), nullptr);
}

EOSSTS COsUsbImpl::GetDeviceFromProbe(bool (OsUsbProbeBase::*a_getter)(OsUsbFind*),
                                      OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    if (a_device == nullptr || m_probe == nullptr) {
        OS_LOG_ERROR("usb>>> %s...",
                     a_device == nullptr ? "a_posusbfind is null" : "must call init first");
        return OS_STS_FAILED;
    }
    return (m_probe.get()->*a_getter)(a_device) ? OS_STS_SUCCESS : OS_STS_NOTHING;
}

EOSSTS COsUsbImpl::GetNextDeviceOfGroup(bool a_fromStart, OsUsbFind* a_device, const char* a_group)
{
    const std::string group = OsStrOrDefault(a_group);
    bool isThere = a_fromStart ? m_probe->GetFirst(a_device) : m_probe->GetNext(a_device);
    while (isThere && !group.empty() && group != a_device->group) {
        isThere = m_probe->GetNext(a_device);
    }
    if (!isThere) {
        return OS_STS_NOTHING;
    }
    OsLogFoundScanner(*a_device);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::FindFirst(OsUsbFind* a_device, const char* a_group)
{
    const OsGuard guard(m_lock);
    if (m_isOpen || a_device == nullptr || m_probe == nullptr) {
        OS_LOG_ERROR("usb>>> %s...", m_isOpen              ? "device is already open"
                                     : a_device == nullptr ? "a_posusbfind is null"
                                                           : "must call init first");
        return OS_STS_FAILED;
    }
    EOSSTS status = m_probe->Probe();
    if (status == OS_STS_SUCCESS) {
        m_isSimulation = m_probe->IsSimulation();
        status = GetNextDeviceOfGroup(true, a_device, a_group);
    }
    if (status == OS_STS_SUCCESS) {
        Select(*a_device);
    } else {
        OS_LOG_DEBUG("usb>>> nothing found...");
    }
    return status;
}

EOSSTS COsUsbImpl::FindNext(OsUsbFind* a_device, const char* a_group)
{
    const OsGuard guard(m_lock);
    if (!m_hasScanner || m_isOpen || a_device == nullptr) {
        OS_LOG_ERROR("usb>>> %s...",
                     m_isOpen ? "device is already open" : "must call FindFirst first");
        return OS_STS_FAILED;
    }
    return GetNextDeviceOfGroup(false, a_device, a_group);
}

void COsUsbImpl::Select(const OsUsbFind& a_device)
{
    m_scannerInfo = {};
    if (a_device.usbinfo != nullptr) {
        m_scannerInfo = *a_device.usbinfo;
    }
    m_scannerInfo.device = a_device;
    m_scannerInfo.device.usbinfo = nullptr;
    m_hasScanner = true;
    m_isConnected = a_device.eosusbconnection == OS_USBCONNECTION_CONNECTED;
    m_isNetworkScanner = IsNetworkScanner();
    m_wire = a_device.eosusbwire;
    m_speed = a_device.speed;
    // The name of the lock file contains the serial number that the search has found, because all
    // processes find the same number. Later the scanner itself may report a different one.
    char ids[9];
    snprintf(ids, sizeof ids, "%04x%04x", a_device.vid & 0xFFFF, a_device.pid & 0xFFFF);
    std::string number = a_device.serialnumber;
    constexpr size_t maxLength = 200; // longer file names may not be possible
    number.erase(0, number.size() - std::min(number.size(), maxLength));
    m_lockFileName = std::string("usb") + ids + number + ".lock";
    std::replace(m_lockFileName.begin(), m_lockFileName.end(), '/',
                 '_'); // the number may contain a '/'
}

EOSSTS COsUsbImpl::GetNextOnlineDevice(OsUsbFind* a_device, bool a_fromStart)
{
    return GetDeviceFromProbe(
        a_fromStart ? &OsUsbProbeBase::GetFirstOnline : &OsUsbProbeBase::GetNextOnline, a_device);
}

EOSSTS COsUsbImpl::GetNextAcceptedDevice(OsUsbFind* a_device, bool a_fromStart)
{
    return GetDeviceFromProbe(
        a_fromStart ? &OsUsbProbeBase::GetFirstFilter : &OsUsbProbeBase::GetNextFilter, a_device);
}

EOSSTS COsUsbImpl::Close(bool a_isDisconnected)
{
    if (m_skipsClose || (!m_isOpen && !m_isClosing)) {
        return OS_STS_SUCCESS;
    }
    if (a_isDisconnected) {
        const OsGuard guard(m_lock);
        Disconnect();
        return OS_STS_SUCCESS;
    }
    if (m_isClosing.exchange(true)) {
        OS_LOG_DEBUG("usb>>> closing osusb (busy)...");
        return OS_STS_BUSY;
    }
    m_isOpen = false;
    m_stateChanged.NotifyAll(); // wakes the threads that wait for the scanner in Sleep
    StopWatchingConnections();
    m_interrupt.Stop();
    if (const std::shared_ptr<OsUsbPort> port = m_isClaiming ? GetPort() : nullptr) {
        // Another thread holds m_lock while it tries to lock the scanner. Cancel the transfers of
        // that thread, so that it releases m_lock.
        port->CancelAllTransfers();
    }
    {
        const OsGuard guard(m_lock);
        m_isOpen = false; // Reconnect may have set m_isOpen again
        m_isListening = false;
        // Do this before Disconnect, while the scanner can still be notified.
        ReleaseAllScannerLocks();
        Disconnect();
    }
    {
        const OsGuard guard(m_portLock);
        while (m_runningTransfers > 0) {
            m_transferEnded.Wait(m_portLock);
        }
    }
    const OsGuard guard(m_lock);
    m_hasScanner = false;
    m_locksAfterReconnect = false;
    if (!m_openRequest.keep) {
        m_openRequest = {};
    }
    m_isClosing = false;
    OS_LOG_DEBUG("usb>>> closing osusb: we are completely closed...");
    return OS_STS_SUCCESS;
}

// Closes the connection. m_scannerInfo and m_openRequest remain valid, because the scanner may be
// connected again.
void COsUsbImpl::Disconnect()
{
    std::shared_ptr<OsUsbPort> port;
    {
        const OsGuard guard(m_portLock);
        port.swap(m_port);
    }
    if (port != nullptr) {
        port->CancelAllTransfers();
    }
    m_hasScannerLock = false; // the scanner's own lock ends with the connection
    m_isReady = false;
    m_isConnected = false;
}

// Releases m_lock while it waits. Afterwards the caller must check again what other threads may
// have changed. Returns early if the connection is lost or closed.
void COsUsbImpl::Sleep(int a_milliseconds)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(a_milliseconds);
    while (!m_isClosing && !m_isConnectionLost && m_stateChanged.WaitUntil(m_lock, end)) {
    }
}

EOSSTS COsUsbImpl::GnuGetInfo(uint64_t a_devid, OsUsbInfo* a_info)
{
    if (m_usb == nullptr || a_info == nullptr) {
        OS_LOG_ERROR("usb>>> must call init first...");
        return OS_STS_FAILED;
    }
    return OsReadUsbDescription(*m_usb, a_devid, a_info);
}

EOSSTS COsUsbImpl::RegisterCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind,
                                    EOSSTS (*a_function)(void*), void* a_context)
{
    const bool isOfPipe =
        a_kind == OS_USBCALLBACK_INTERRUPT || a_kind == 4 || a_kind == OS_USBCALLBACK_SIMULATION;
    const OsGuard guard(m_callbackLock);
    for (int pipe = 1; pipe <= OS_USBPIPE_LAST; ++pipe) {
        const bool isMeant = !isOfPipe                  ? pipe == OS_USBPIPE_LAST
                             : OsUsbIsValidPipe(a_pipe) ? pipe == a_pipe
                                                        : pipe != OS_USBPIPE_LAST;
        if (isMeant) {
            m_callbacks[pipe][a_kind] = {a_function, a_context};
        }
    }
    return OS_STS_SUCCESS;
}

// Doesn't acquire m_lock, which another thread may hold for a long time while it searches for
// scanners.
const char* COsUsbImpl::GetWire()
{
    OsUsbFind device = {};
    device.eosusbwire = static_cast<EOSUSBWIRE>(m_wire.load());
    device.speed = m_speed;
    const std::shared_ptr<OsUsbPort> port = GetPort();
    return m_hasScanner ? FormatConnectionName(device, port == nullptr ? 0 : port->IsSecure())
                        : "WIRE-???";
}

const char* COsUsbImpl::FormatConnectionName(const OsUsbFind& a_device, int a_tlsVersion)
{
    static thread_local char text[32];
    if (a_device.eosusbwire == OS_USBWIRE_USB) {
        const unsigned version = a_device.speed;
        const bool isKnown = version == OS_USBVERSION_10 || version == OS_USBVERSION_11 ||
                             version == OS_USBVERSION_20 || version == OS_USBVERSION_30;
        if (isKnown) {
            snprintf(text, sizeof text, "USBSCAN/%u.%u", version >> 8, version & 255);
        } else {
            snprintf(text, sizeof text, "USBSCAN/UNKNOWN(%u)", version);
        }
        return text;
    }
    const char* const name = a_device.eosusbwire == OS_USBWIRE_ETHER      ? "ETHER"
                             : a_device.eosusbwire == OS_USBWIRE_WIFI     ? "WIFI"
                             : a_device.eosusbwire == OS_USBWIRE_STATICIP ? "STATICIP"
                                                                          : nullptr;
    if (name == nullptr) {
        snprintf(text, sizeof text, "UNKNOWN(%d)", a_device.eosusbwire);
    } else if (a_tlsVersion == 0) {
        snprintf(text, sizeof text, "%s", name);
    } else if (a_tlsVersion == 303 || a_tlsVersion == 304) {
        snprintf(text, sizeof text, "%s/TLS1.%d", name, a_tlsVersion - 301);
    } else {
        snprintf(text, sizeof text, "%s/TLS(%d)", name, a_tlsVersion);
    }
    return text;
}
