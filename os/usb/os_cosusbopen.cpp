// COsUsbImpl: opens the selected scanner, for the first time or after a lost connection.

#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/device/os_usbpresent.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_netpipes.h"
#include "os/usb/os_usbcable.h"
#include "os/usb/os_usbdescriptors.h"

EOSSTS COsUsbImpl::OpenAndLock(OsUsbOpen* a_request)
{
    bool hasEvents = false;
    EOSSTS status = OpenScanner(a_request, &hasEvents);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    // m_lock must not be held here: Start and WatchDeviceList may wait for the end of the threads
    // that they started the last time, and these threads may need m_lock.
    status = hasEvents ? m_interrupt.Start() : OS_STS_SUCCESS;
    if (status == OS_STS_SUCCESS) {
        status = WatchDeviceList();
    }
    if (status != OS_STS_SUCCESS) {
        std::ignore = Close(false);
    }
    return status;
}

EOSSTS COsUsbImpl::OpenScanner(OsUsbOpen* a_request, bool* a_hasEventPipe)
{
    const OsGuard guard(m_lock);
    if (!m_hasScanner) {
        OS_LOG_ERROR("usb>>> must call GetFirst first...");
        return OS_STS_FAILED;
    }
    if (m_isOpening || (m_isOpen && (a_request != nullptr || m_isConnected))) {
        OS_LOG_ERROR("usb>>> device is already open...");
        return OS_STS_FAILED;
    }
    if (a_request != nullptr) {
        const EOSSTS status = StoreOpenRequest(a_request);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    m_openCount++;
    ForgetUnreadData();
    const EOSSTS status = Open(a_request == nullptr);
    *a_hasEventPipe = m_pipes[OS_USBPIPE_INTERRUPT].endpoint != 0;
    return status;
}

EOSSTS COsUsbImpl::StoreOpenRequest(OsUsbOpen* a_request)
{
    if (a_request->pvHandle == nullptr) {
        OS_LOG_ERROR(
            "usb>>> must set OsUsbOpen.pvHandle to the appropriate OsUsbFind structure...");
        return OS_STS_FAILED;
    }
    const OsUsbFind& chosen = *a_request->pvHandle;
    Select(chosen);
    if (strcmp(chosen.group, "models") == 0 || strcmp(chosen.group, "flatbed") == 0) {
        a_request->mainmodel = *chosen.group == 'm';
    }
    if (a_request->device.eosusbwire == OS_USBWIRE_UNDEFINED) {
        a_request->device = m_scannerInfo.device;
    }
    m_openRequest = *a_request;
    m_openRequest.pvHandle = nullptr; // points to a record of the caller, which may be deleted
    SelectPipesToOpen();
    return OS_STS_SUCCESS;
}

// Returns true if a pipe must be opened. Pipes for events are only needed if the device library
// monitors the buttons, unless the flags of the pipe specify something else (see EOSUSBPIPEFLAGS).
static bool ShouldOpenPipe(const OsUsbPipeEntry& a_entry, const OsUsbOpen& a_request,
                           bool a_isNetwork)
{
    const auto has = [&](unsigned a_flag) { return (a_entry.flags & a_flag) != 0; };
    if (a_entry.eosusbpipe != OS_USBPIPE_INTERRUPT && !has(OS_USBPIPEFLAGS_BULKINTERRUPT)) {
        return true;
    }
    if (has(OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS) && !has(OS_USBPIPEFLAGS_MONITORBUTTONEVENTS)) {
        return !a_request.monitorbuttonevents;
    }
    const bool isMonitor =
        a_request.monitorbuttonevents && !(a_isNetwork && has(OS_USBPIPEFLAGS_REMOVEFROMNET));
    if (has(OS_USBPIPEFLAGS_MONITORBUTTONEVENTS)) {
        return isMonitor;
    }
    return has(OS_USBPIPEFLAGS_PAUSE) || isMonitor;
}

void COsUsbImpl::SelectPipesToOpen()
{
    m_pipes = {};
    for (const OsUsbPipeEntry& entry : m_openRequest.pipes) {
        if (!OsUsbIsValidPipe(entry.eosusbpipe)) {
            return;
        }
        if (ShouldOpenPipe(entry, m_openRequest, IsNetworkScanner())) {
            m_pipes[entry.eosusbpipe] = entry;
        } else {
            OS_LOG_DEBUG("Removing interrupt line (we don't need it)...%d", entry.eosusbpipe);
        }
    }
}

// Locks the scanner so that it can be opened. If another process is using a USB scanner, may try
// several times, because that process may be about to finish.
EOSSTS COsUsbImpl::LockScannerForOpening(bool a_isReopening)
{
    const bool isPatient = !a_isReopening && !IsNetworkScanner();
    if (m_openRequest.nolock) {
        return OS_STS_SUCCESS;
    }
    EOSSTS status = DeviceLock(a_isReopening ? 0 : m_openRequest.locktimeout);
    for (int attempt = 1; status == OS_STS_BUSY && isPatient && attempt < 6; ++attempt) {
        OS_LOG_DEBUG("usb>>> unable to acquire device lock...<busy>");
        Sleep(1000);
        status = m_isClosing ? OS_STS_FAILED : DeviceLock(m_openRequest.locktimeout);
    }
    return status;
}

EOSSTS COsUsbImpl::Open(bool a_isReopening)
{
    if (m_isOpening) { // another thread is opening the scanner
        return OS_STS_BUSY;
    }
    m_isOpening = true;
    const EOSSTS status = LockAndOpenPort(a_isReopening);
    m_isOpening = false;
    return status;
}

EOSSTS COsUsbImpl::LockAndOpenPort(bool a_isReopening)
{
    m_isConnectionLost = false;
    // Lock a USB scanner before opening it. Processes that only read its events notice the locked
    // lock file, and then release the USB interface.
    const bool locksFirst = !IsNetworkScanner();
    EOSSTS status = locksFirst ? LockScannerForOpening(a_isReopening) : OS_STS_SUCCESS;
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("usb>>> unable to acquire device lock...<%d>", status);
        return status;
    }
    if (!m_isSimulation) {
        status = OpenPort();
    }
    if (status == OS_STS_SUCCESS && !locksFirst) {
        status = LockScannerForOpening(a_isReopening);
    } else if (status == OS_STS_SUCCESS && !m_isSimulation && m_lockCount > 0) {
        status = ReserveScanner(*GetPort());
    }
    m_isConnected = status == OS_STS_SUCCESS;
    if (status == OS_STS_SUCCESS) {
        CalculateMaxChunkSize();
        for (int pipe = 1; m_isNetworkScanner && pipe < OS_USBPIPE_LAST; ++pipe) {
            m_settings[pipe].timeout = GetDefaultTimeoutMs(static_cast<EOSUSBPIPE>(pipe));
        }
        m_isOpen = true;
        return status;
    }
    std::ignore = DeviceUnlock(a_isReopening ? m_lockCount == 1 : true);
    Disconnect();
    return status;
}

EOSSTS COsUsbImpl::OpenPort()
{
    if (!IsNetworkScanner()) {
        return OpenUsbPort();
    }
    // Network scanners send all events on a single pipe. Treat it as the interrupt pipe.
    OsUsbPipeEntry& events = m_pipes[OS_USBPIPE_BULKINTERRUPT];
    if (events.endpoint != 0) {
        m_pipes[OS_USBPIPE_INTERRUPT] = events;
        m_pipes[OS_USBPIPE_INTERRUPT].eosusbpipe = OS_USBPIPE_INTERRUPT;
        events = {};
    }
    SetPort(std::make_shared<OsNetPipes>(m_scannerInfo.device, m_pipes, m_scannerLock));
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::OpenUsbPort()
{
    if (m_scannerInfo.device.eosusbwire != OS_USBWIRE_USB) {
        OS_LOG_ERROR("unrecognized eosusbwire...%d", m_scannerInfo.device.eosusbwire);
        return OS_STS_FAILED;
    }
    EOSSTS status = FindUsbDeviceId();
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    // This comes first, so that a removal is noticed while the scanner is being opened.
    StartWatchingUsbConnections();
    const bool isLimited = COsCfg::GetLong(OS_CFGTAG_FORCE_OPEN_USB16K, 0) != 0;
    auto port = std::make_shared<OsUsbCable>(*m_usb);
    status = port->Open(m_openRequest, isLimited ? 16384 : 0, &m_scannerInfo, &m_pipes);
    if (status == OS_STS_SUCCESS) {
        m_speed = m_scannerInfo.device.speed;
        SetPort(std::move(port));
    }
    return status;
}

// Finds the scanner among the USB devices. This is necessary if its record comes from the scanner
// service, because each process has its own device ids.
EOSSTS COsUsbImpl::FindUsbDeviceId()
{
    openusb_devid_t* list = nullptr;
    uint32_t count = 0;
    if (m_usb == nullptr) {
        return OS_STS_FAILED;
    }
    if (m_scannerInfo.devid == 0 &&
        m_usb->openusb_get_devids_by_bus(m_usb->GetHandle(), 0, &list, &count) == OPENUSB_SUCCESS) {
        for (uint32_t i = 0; i < count && m_scannerInfo.devid == 0; ++i) {
            m_scannerInfo.devid = IsCurrentScanner(list[i]) ? list[i] : 0;
        }
        m_usb->openusb_free_devid_list(list);
    }
    if (m_scannerInfo.devid == 0) {
        OS_LOG_ERROR("usb>>> the scanner isn't on the cable...%04x/%04x", m_scannerInfo.device.vid,
                     m_scannerInfo.device.pid);
        return OS_STS_FAILED;
    }
    m_devid = m_scannerInfo.devid;
    return OS_STS_SUCCESS;
}

// Returns true if a USB device is the current scanner: the model and the serial number are the
// same. Missing serial numbers, and those that consist of zeros, are not compared.
bool COsUsbImpl::IsCurrentScanner(openusb_devid_t a_devid)
{
    usb_device_desc device;
    if (m_usb->openusb_parse_device_desc(m_usb->GetHandle(), a_devid, nullptr, 0, &device) !=
            OPENUSB_SUCCESS ||
        device.idVendor != m_scannerInfo.device.vid ||
        device.idProduct != m_scannerInfo.device.pid) {
        return false;
    }
    const auto isKnown = [](const char* a_number) {
        return a_number[strspn(a_number, "0")] != '\0';
    };
    OsUsbInfo info;
    return !isKnown(m_scannerInfo.device.serialnumber) ||
           OsReadUsbDescription(*m_usb, a_devid, &info) != OS_STS_SUCCESS ||
           !isKnown(info.device.serialnumber) ||
           OsToUdevSerialNumber(info.device.serialnumber) ==
               OsToUdevSerialNumber(m_scannerInfo.device.serialnumber);
}

std::shared_ptr<OsUsbPort> COsUsbImpl::GetPort()
{
    const OsGuard guard(m_portLock);
    return m_port;
}

void COsUsbImpl::SetPort(std::shared_ptr<OsUsbPort> a_port)
{
    const OsGuard guard(m_portLock);
    m_port = std::move(a_port);
    m_portNumber++;
}

bool COsUsbImpl::IsNetworkScanner() const
{
    const int wire = m_scannerInfo.device.eosusbwire;
    return wire == OS_USBWIRE_ETHER || wire == OS_USBWIRE_WIFI || wire == OS_USBWIRE_STATICIP;
}
