// COsUsbImpl: handles lost and restored connections, and reads events. The thread that has detected
// a change handles it. Call these functions without m_lock, except for StartWatchingUsbConnections.

#include <chrono>

#include "os/usb/os_cosusbimpl.h"

// Registers OnUsbEvent, which OpenUSB calls when a USB device was plugged in or removed.
void COsUsbImpl::StartWatchingUsbConnections()
{
    if (!m_isListening) {
        m_usb->openusb_set_event_callback(m_usb->GetHandle(), USB_ATTACH, OnUsbEvent, this);
        m_usb->openusb_set_event_callback(m_usb->GetHandle(), USB_REMOVE, OnUsbEvent, this);
        // Set this last. If OnUsbEvent handled events during the registration, there could be a
        // deadlock.
        m_isListening = true;
    }
}

void COsUsbImpl::OnUsbEvent(openusb_handle_t, openusb_devid_t a_devid, openusb_event a_event,
                            void* a_self)
{
    OS_LOG_DEBUG("USB Event (%s) Received for Dev Id %llu",
                 a_event == USB_ATTACH ? "USB_ATTACH" : "USB_REMOVE",
                 static_cast<unsigned long long>(a_devid));
    auto& self = *static_cast<COsUsbImpl*>(a_self);
    if (!self.m_isListening) {
        return;
    }
    if (a_event == USB_ATTACH) {
        self.OnDeviceAttached(a_devid);
    } else if (self.m_devid.compare_exchange_strong(a_devid, 0)) {
        self.OnConnectionLost(nullptr);
    }
}

// Handles a lost connection. First wakes the threads that wait for the scanner (see Sleep), so that
// they don't continue to wait for a scanner that is disconnected.
void COsUsbImpl::OnConnectionLost(const OsUsbPort* a_failedPort)
{
    m_isConnectionLost = true;
    m_stateChanged.NotifyAll();
    {
        const OsGuard guard(m_lock);
        const bool isNews = m_isOpen && !m_isClosing && m_isConnected &&
                            (a_failedPort == nullptr || a_failedPort == GetPort().get());
        m_isConnectionLost = false;
        if (!isNews) {
            return;
        }
        OS_LOG_ERROR("!!! Device has been removed...");
        // Call IsReading before Disconnect, because Disconnect may end the reading of events.
        const bool isReading = m_interrupt.IsReading();
        Disconnect();
        if (!isReading) {
            ReleaseAllScannerLocks();
        }
    }
    if (m_isConnected) {
        return; // the scanner is connected again, and the device library already knows
    }
    std::ignore = CallConnectionChangeCallback(OS_USBCONNECTION_DISCONNECTED);
    if (a_failedPort != nullptr && !m_isNetworkScanner) {
        ReopenAfterFailedTransfer();
    }
}

// Opens the scanner again after a failed transfer. First waits a second, and does nothing if the
// scanner is unplugged during this time.
void COsUsbImpl::ReopenAfterFailedTransfer()
{
    const openusb_devid_t devid = m_devid;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    OsGuard guard(m_lock);
    while (devid != 0 && m_devid == devid && !m_isClosing &&
           m_stateChanged.WaitUntil(m_lock, end)) {
    }
    guard.Unlock();
    if (devid != 0 && m_devid == devid) {
        std::ignore = Reconnect(false);
    }
}

// Opens the scanner again after it was plugged in. Ignores other devices (see IsCurrentScanner).
void COsUsbImpl::OnDeviceAttached(openusb_devid_t a_devid)
{
    {
        const OsGuard guard(m_lock);
        if (!m_isOpen || m_isConnected || IsNetworkScanner() || !IsCurrentScanner(a_devid)) {
            return;
        }
        m_scannerInfo.devid = a_devid;
        m_devid = a_devid;
    }
    std::ignore = Reconnect(false);
}

// Locks the scanner, opens it again and notifies the device library. At the end, unlocks the
// scanner, unless it must remain locked, for example because a_keepsLock is true.
EOSSTS COsUsbImpl::Reconnect(bool a_keepsLock)
{
    unsigned opening = 0;
    {
        const OsGuard guard(m_lock);
        if (m_isClosing || !m_isOpen || m_isConnected) {
            return m_isConnected ? OS_STS_SUCCESS : OS_STS_DISCONNECTED;
        }
        opening = m_openCount;
        OS_LOG_ERROR("!!! Device has been added...");
        EOSSTS status = Open(true);
        for (int waited = 0;
             status == OS_STS_BUSY && !IsNetworkScanner() && waited < 5000 && !m_isClosing;
             waited += 100) {
            Sleep(100);
            status = Open(true);
        }
        if (status != OS_STS_SUCCESS) {
            ReleaseAllScannerLocks();
            return status;
        }
    }
    const EOSSTS told = CallConnectionChangeCallback(OS_USBCONNECTION_CONNECTED);
    const OsGuard guard(m_lock);
    if (!m_isConnected) {
        return OS_STS_DISCONNECTED;
    }
    if (opening != m_openCount) {
        return told; // the device library has opened the scanner again itself
    }
    if (told != OS_STS_SUCCESS) {
        Disconnect();
    }
    const bool keepsOne = std::exchange(m_locksAfterReconnect, false) || a_keepsLock;
    if (!m_openRequest.nolock && !m_keepsLock && (!keepsOne || m_lockCount > 1)) {
        std::ignore = DeviceUnlock(false);
    }
    return told;
}

EOSSTS COsUsbImpl::CallConnectionChangeCallback(int a_connection)
{
    if (m_isSessionEnd) {
        return OS_STS_SUCCESS;
    }
    OsUsbCallback record = {};
    record.connection = a_connection;
    const EOSSTS status = InvokeCallback(OS_USBPIPE_LAST, OS_USBCALLBACK_CONNECTIONCHANGED, record);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("!!! OS_USBCALLBACK_CONNECTIONCHANGED callback failed...%d", status);
    }
    return status;
}

EOSSTS COsUsbImpl::InvokeCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, OsUsbCallback& a_record)
{
    OsGuard guard(m_callbackLock);
    const Callback callback = m_callbacks[a_pipe][a_kind];
    guard.Unlock();
    if (callback.function == nullptr || m_isClosing) {
        return OS_STS_SUCCESS;
    }
    a_record.size = sizeof a_record;
    a_record.eosusbcallback = a_kind;
    a_record.context = callback.context;
    a_record.owner = m_owner;
    OS_LOG_DEBUG("usb>>> InvokeCallback begin (%d %d)", a_pipe, a_kind);
    const EOSSTS status = callback.function(&a_record);
    OS_LOG_DEBUG("usb>>> InvokeCallback end   (%d %d) returned=%d", a_pipe, a_kind, status);
    return status;
}

EOSSTS COsUsbImpl::DeviceIsReady()
{
    OS_LOG_DEBUG("usb>>> DeviceIsReady is being set to 1...");
    m_isReady = true;
    return OS_STS_SUCCESS;
}

int COsUsbImpl::GetConnectionLossesBeforeStop() const
{
    const auto attempts = static_cast<int32_t>(m_settings[OS_USBPIPE_INTERRUPT].retry.load());
    return !m_isNetworkScanner ? 0 : attempts == 0 ? 1 : attempts;
}

EOSSTS COsUsbImpl::ReadEvent(uint8_t* a_data, unsigned a_size, unsigned* a_read)
{
    if (m_isNetworkScanner && !m_isConnected) {
        std::ignore = Reconnect(true); // the read below reports failures
    }
    const bool isGuest = IsUsbScannerNotLockedByUs();
    if (isGuest && !CanReadEvents()) {
        return OS_STS_SUCCESS;
    }
    EOSSTS status = OS_STS_DISCONNECTED;
    const OsUsbPort* port = nullptr;
    {
        const PortInUseScope use(*this);
        port = use.port.get();
        if (port != nullptr) {
            status = use.port->Read(OS_USBPIPE_INTERRUPT, a_data, a_size, a_read,
                                    isGuest ? ms_lockCheckIntervalMs : 0, false);
        }
    }
    // The read can end without an event: after its timeout (OS_STS_TIMEOUT), or because the USB
    // interface was released (OS_STS_CANCELLED).
    const bool hasPaused = status == OS_STS_TIMEOUT || status == OS_STS_CANCELLED;
    if (hasPaused && !m_isNetworkScanner && port == GetPort().get()) {
        return OS_STS_SUCCESS; // no event yet
    }
    if (status == OS_STS_DISCONNECTED) {
        OnConnectionLost(port);
    }
    return status;
}

void COsUsbImpl::CancelEventRead()
{
    const std::shared_ptr<OsUsbPort> port = GetPort();
    if (port != nullptr && m_isClosing && m_isClaiming) {
        port->CancelAllTransfers(); // also ends a request for the scanner's own lock
    } else if (port != nullptr) {
        port->Cancel(OS_USBPIPE_INTERRUPT);
    }
}

void COsUsbImpl::PassEventToDeviceLibrary(uint8_t* a_data, unsigned a_bufferSize,
                                          unsigned a_eventSize, bool a_isEndOfEvents)
{
    OsUsbCallback record = {};
    record.eosusbpipe = OS_USBPIPE_INTERRUPT;
    record.timeout = m_settings[OS_USBPIPE_INTERRUPT].timeout;
    record.status = a_isEndOfEvents ? 1 : 0;
    record.data = a_data;
    record.datasize = a_bufferSize;
    record.received = a_eventSize;
    std::ignore = InvokeCallback(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT, record);
}
