// The scanner goes and comes back. Whoever finds out says so here, with no lock held.

#include <chrono>

#include "os/usb/os_cosusbimpl.h"

void COsUsbImpl::Listen()
{
    if (!m_isListening) {
        m_isListening = true;
        m_usb->openusb_set_event_callback(m_usb->Handle(), USB_ATTACH, OnPlug, this);
        m_usb->openusb_set_event_callback(m_usb->Handle(), USB_REMOVE, OnPlug, this);
    }
}

void COsUsbImpl::OnPlug(openusb_handle_t, openusb_devid_t a_devid, openusb_event a_event,
                        void* a_self)
{
    OS_LOG_DEBUG("USB Event (%s) Received for Dev Id %llu",
                 a_event == USB_ATTACH ? "USB_ATTACH" : "USB_REMOVE",
                 static_cast<unsigned long long>(a_devid));
    auto& self = *static_cast<COsUsbImpl*>(a_self);
    if (a_event == USB_ATTACH) {
        self.OnAttach(a_devid);
    } else if (self.m_devid.compare_exchange_strong(a_devid, 0)) {
        self.OnLost(nullptr);
    }
}

// The scanner has gone. Those who wait for it under T hear of it at once.
void COsUsbImpl::OnLost(const OsUsbPort* a_port)
{
    m_isLost = true;
    m_changed.NotifyAll();
    {
        const OsGuard guard(m_lock);
        const bool isNews = m_isOpen && !m_isClosing && m_isConnected &&
                            (a_port == nullptr || a_port == Port().get());
        m_isLost = false;
        if (!isNews) {
            return;
        }
        OS_LOG_ERROR("!!! Device has been removed...");
        const bool isReading = m_interrupt.IsReading(); // perhaps it ends with the connection
        Disconnect();
        if (!isReading) {
            GiveUpLock();
        }
    }
    if (m_isConnected) {
        return; // it is back already, and the client knows: the old news must not come last
    }
    std::ignore = Tell(OS_USBCONNECTION_DISCONNECTED);
    if (a_port != nullptr && !m_isNetwork) {
        OpenAnew();
    }
}

// A transfer may also fail on a bad cable, or when the scanner stumbles. If nobody pulls the cable,
// nobody will plug it in again.
void COsUsbImpl::OpenAnew()
{
    const openusb_devid_t devid = m_devid;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    OsGuard guard(m_lock);
    while (devid != 0 && m_devid == devid && !m_isClosing && m_changed.WaitUntil(m_lock, end)) {
    }
    guard.Unlock();
    if (devid != 0 && m_devid == devid) {
        std::ignore = Reconnect(false);
    }
}

// Another scanner of the same model leaves ours alone.
void COsUsbImpl::OnAttach(openusb_devid_t a_devid)
{
    {
        const OsGuard guard(m_lock);
        if (!m_isOpen || m_isConnected || IsNetwork() || !IsOurs(a_devid)) {
            return;
        }
        m_info.devid = a_devid;
        m_devid = a_devid;
    }
    std::ignore = Reconnect(false);
}

// The lock that this takes is given back as soon as the client has been told: he takes his own.
// a_keepsLock: for the request that brought us here.
EOSSTS COsUsbImpl::Reconnect(bool a_keepsLock)
{
    unsigned opening = 0;
    {
        const OsGuard guard(m_lock);
        if (m_isClosing || !m_isOpen || m_isConnected) {
            return m_isConnected ? OS_STS_SUCCESS : OS_STS_DISCONNECTED;
        }
        opening = m_opening;
        OS_LOG_ERROR("!!! Device has been added...");
        EOSSTS status = Open(true);
        for (int waited = 0; status == OS_STS_BUSY && !IsNetwork() && waited < 5000 && !m_isClosing;
             waited += 100) {
            Sleep(100);
            status = Open(true);
        }
        if (status != OS_STS_SUCCESS) {
            GiveUpLock();
            return status;
        }
    }
    const EOSSTS told = Tell(OS_USBCONNECTION_CONNECTED);
    const OsGuard guard(m_lock);
    if (!m_isConnected) {
        return OS_STS_DISCONNECTED;
    }
    if (opening != m_opening) {
        return told; // he has opened it anew himself
    }
    if (told != OS_STS_SUCCESS) {
        Disconnect();
    }
    const bool keepsOne = std::exchange(m_isLockOwed, false) || a_keepsLock;
    if (!m_request.nolock && !m_keepsLock && (!keepsOne || m_lockCount > 1)) {
        std::ignore = DeviceUnlock(false);
    }
    return told;
}

EOSSTS COsUsbImpl::Tell(int a_connection)
{
    if (m_isSessionEnd) {
        return OS_STS_SUCCESS;
    }
    OsUsbCallback record = {};
    record.connection = a_connection;
    const EOSSTS status = Call(OS_USBPIPE_LAST, OS_USBCALLBACK_CONNECTIONCHANGED, record);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("!!! OS_USBCALLBACK_CONNECTIONCHANGED callback failed...%d", status);
    }
    return status;
}

EOSSTS COsUsbImpl::Call(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, OsUsbCallback& a_record)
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

int COsUsbImpl::Attempts() const
{
    const auto attempts = static_cast<int32_t>(m_settings[OS_USBPIPE_INTERRUPT].retry.load());
    return !m_isNetwork ? 0 : attempts == 0 ? 1 : attempts;
}

EOSSTS COsUsbImpl::ReadEvent(uint8_t* a_data, unsigned a_size, unsigned* a_read)
{
    if (m_isNetwork && !m_isConnected) {
        std::ignore = Reconnect(true); // the read tells what is wrong
    }
    const bool isGuest = IsGuest();
    if (isGuest && !MayListen()) {
        return OS_STS_SUCCESS;
    }
    EOSSTS status = OS_STS_DISCONNECTED;
    const OsUsbPort* port = nullptr;
    {
        const Use use(*this);
        port = use.port.get();
        if (port != nullptr) {
            status = use.port->Read(OS_USBPIPE_INTERRUPT, a_data, a_size, a_read,
                                    isGuest ? ms_look : 0, false);
        }
    }
    const bool hasPaused = status == OS_STS_TIMEOUT || status == OS_STS_CANCELLED;
    if (hasPaused && !m_isNetwork && port == Port().get()) {
        return OS_STS_SUCCESS; // for another look, or since the interface was released
    }
    if (status == OS_STS_DISCONNECTED) {
        OnLost(port);
    }
    return status;
}

void COsUsbImpl::CancelReadEvent()
{
    const std::shared_ptr<OsUsbPort> port = Port();
    if (port != nullptr && m_isClosing && m_isClaiming) {
        port->End(); // the thread is looking for the scanner
    } else if (port != nullptr) {
        port->Cancel(OS_USBPIPE_INTERRUPT);
    }
}

void COsUsbImpl::TellEvent(uint8_t* a_data, unsigned a_size, unsigned a_read, bool a_isEnd)
{
    OsUsbCallback record = {};
    record.eosusbpipe = OS_USBPIPE_INTERRUPT;
    record.timeout = m_settings[OS_USBPIPE_INTERRUPT].timeout;
    record.status = a_isEnd ? 1 : 0;
    record.data = a_data;
    record.datasize = a_size;
    record.received = a_read;
    std::ignore = Call(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT, record);
}
