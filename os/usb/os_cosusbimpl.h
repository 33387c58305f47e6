// COsUsbImpl: the transport of a COsUsb, which exchanges data with one scanner.
//
// T is m_lock. It protects the record of the scanner, its opening and closing, and the lock between
// processes. T is always released before a callback is called.
//
// thread                                          may wait for  callbacks that it calls
// C  callers of COsUsb                            T, transfers  changes of the connection
// I  the interrupt thread                         its read, T   events, changes of the connection
// H  OpenUSB: a device was plugged in or removed  T, transfers  changes of the connection
// F  the watch of the device list                 T, the list   changes of the connection
// E  OpenUSB: a transfer has ended                nothing       none
//
// Lock order: the locks of the device library, T, then the locks of the device list, the port or
// the callbacks, then the lock of the log.
//
// Values that all threads must see immediately are atomic. For example, a thread that detects a
// lost connection sets m_isLost before it acquires T. Threads that wait for the scanner with T (see
// Sleep) then notice this and give up.
//
// Transfers don't acquire T. Each transfer holds a reference to the port and is counted in
// m_running, so that Close can wait for its end. No thread waits for the end of another thread
// while it holds T.

#pragma once

#include <atomic>

#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"
#include "os/usb/os_copenusb.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_scannerlock.h"
#include "os/usb/os_usbdescriptors.h"
#include "os/usb/os_usbinterrupt.h"
#include "os/usb/os_usbport.h"
#include "os/usb/os_usbprobe.h"

class COsUsbImpl final : public OsUsbEvents {
public:
    static constexpr const char* ms_missing = "m_posusbimpl is null...";
    // Milliseconds between two checks whether another process wants the scanner.
    static constexpr int ms_look = 250;

    // a_owner is passed to callbacks. If a_skipsClose is true, Close does nothing. If a_followsList
    // is true, the scanner service has found the scanner. The transport then watches the device
    // list of the service, because the scanner may change to another connection.
    COsUsbImpl(COsUsb* a_owner, bool a_skipsClose, bool a_followsList)
        : m_owner(a_owner), m_skipsClose(a_skipsClose), m_followsList(a_followsList)
    {
    }
    ~COsUsbImpl();

    // See the corresponding functions of COsUsb.
    EOSSTS Init(int a_wires, const char* a_devices, const char* a_settings, COsFile* a_library);
    EOSSTS FindFirst(OsUsbFind* a_device, const char* a_group);
    EOSSTS FindNext(OsUsbFind* a_device, const char* a_group);
    EOSSTS Selection(OsUsbFind* a_device, bool a_isFirst);
    EOSSTS Constraint(OsUsbFind* a_device, bool a_isFirst);
    EOSSTS OpenAndLock(OsUsbOpen* a_request);
    EOSSTS Close(bool a_isDisconnected);

    // A request of COsUsb::Ioctl.
    struct Request {
        const OsUsbIoctlRow& row;
        uint8_t* command;
        unsigned commandSize;
        uint8_t* data;
        unsigned dataSize;
        unsigned milliseconds;
    };
    EOSSTS Ioctl(const Request& a_request, unsigned* a_transferred);
    int SetPipeTimeout(EOSUSBPIPE a_pipe, int a_milliseconds);
    EOSSTS RegisterCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, EOSSTS (*a_function)(void*),
                            void* a_context);

    EOSSTS Lock(int a_milliseconds);
    EOSSTS Unlock();
    int IsLocked();
    std::string GetTaskLock(int a_id) const { return m_scannerLock.Task(a_id); }
    EOSSTS DeviceIsReady();
    void SetSessionEndFlag() { m_isSessionEnd = true; }
    void SetDisconnectWontUnlock(bool a_keepsLock) { m_keepsLock = a_keepsLock; }
    const char* GetWire(); // the connection of the current scanner
    static const char* WireName(const OsUsbFind& a_device, int a_tls);
    EOSSTS GnuGetInfo(uint64_t a_devid, OsUsbInfo* a_info);

    // The functions of OsUsbEvents. The interrupt thread calls them.
    EOSSTS ReadEvent(uint8_t* a_data, unsigned a_size, unsigned* a_read) override;
    int Attempts() const override;
    void CancelReadEvent() override;
    bool IsOnline() const override { return m_isConnected && m_isReady && !m_isLost; }
    void TellEvent(uint8_t* a_data, unsigned a_size, unsigned a_read, bool a_isEnd) override;

private:
    struct Callback {
        EOSSTS (*function)(void*) = nullptr;
        void* context = nullptr;
    };
    struct PipeSettings {
        std::atomic<unsigned> timeout = OsUsbPort::ms_timeout;
        std::atomic<uint64_t> retry = 0; // the lower 32 bits: attempts for network scanners
        std::atomic<unsigned> rest = 0;  // the connection that has more data of the last read, or 0
    };
    class Use; // keeps the port open during a transfer

    // Searching for scanners.
    EOSSTS InitUsb(int a_wires, const char* a_settings) OS_REQUIRES(m_lock);
    EOSSTS InitSimulation(COsFile* a_library) OS_REQUIRES(m_lock);
    EOSSTS Give(bool (OsUsbProbeVariant::*a_get)(OsUsbFind*), OsUsbFind* a_device);
    EOSSTS GiveOfGroup(bool a_isFirst, OsUsbFind* a_device, const char* a_group)
        OS_REQUIRES(m_lock);
    void Select(const OsUsbFind& a_device) OS_REQUIRES(m_lock);

    // Opening the scanner.
    EOSSTS TakeRequest(OsUsbOpen* a_request) OS_REQUIRES(m_lock);
    void ChoosePipes() OS_REQUIRES(m_lock);
    EOSSTS OpenScanner(OsUsbOpen* a_request, bool* a_hasEvents);
    EOSSTS Open(bool a_isAgain) OS_REQUIRES(m_lock);
    EOSSTS OpenOnce(bool a_isAgain) OS_REQUIRES(m_lock);
    EOSSTS OpenPort() OS_REQUIRES(m_lock);
    EOSSTS OpenCable() OS_REQUIRES(m_lock);
    EOSSTS FindDevid() OS_REQUIRES(m_lock);
    void Listen() OS_REQUIRES(m_lock);
    void StopListening() OS_EXCLUDES(m_lock);
    EOSSTS LockForOpen(bool a_isAgain) OS_REQUIRES(m_lock);
    void Disconnect() OS_REQUIRES(m_lock);
    void ForgetRests();
    std::shared_ptr<OsUsbPort> Port();
    void SetPort(std::shared_ptr<OsUsbPort> a_port);

    // Locking the scanner for this process.
    EOSSTS DeviceLock(int a_milliseconds) OS_REQUIRES(m_lock);
    EOSSTS DeviceUnlock(bool a_isForced) OS_REQUIRES(m_lock);
    // Releases all locks. Ignores failures, because the scanner may be disconnected.
    void GiveUpLock() OS_REQUIRES(m_lock) { std::ignore = DeviceUnlock(true); }
    EOSSTS ClaimScanner(OsUsbPort& a_port) OS_REQUIRES(m_lock);
    EOSSTS ClaimAgain();
    EOSSTS LockFile(int a_milliseconds) OS_REQUIRES(m_lock);
    std::string LockPath() const OS_REQUIRES(m_lock);
    bool IsGuest(); // true if a USB scanner isn't locked by this process
    bool MayListen();
    void MarkLock() OS_REQUIRES(m_lock);

    // Lost and restored connections.
    static void OnPlug(openusb_handle_t, openusb_devid_t a_devid, openusb_event a_event,
                       void* a_self);
    void OnAttach(openusb_devid_t a_devid);
    void OnLost(const OsUsbPort* a_port); // a_port has failed; null: the current port
    void OpenAnew();
    EOSSTS Reconnect(bool a_keepsLock);
    EOSSTS WatchList() OS_EXCLUDES(m_lock);
    static EOSSTS OnListChange(void* a_file);
    void OnList(COsFile* a_watch);
    void OnUnlisted();
    void Reopen(const OsUsbFind& a_device); // a_device is the same scanner on another connection
    EOSSTS Move(const OsUsbFind& a_device) OS_REQUIRES(m_lock);
    bool IsOurs(openusb_devid_t a_devid) OS_REQUIRES(m_lock);
    EOSSTS Tell(int a_connection);
    EOSSTS Call(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, OsUsbCallback& a_record);

    // Processing requests.
    EOSSTS Act(const Request& a_request, unsigned* a_transferred);
    EOSSTS TransferOrRetry(const Request& a_request, unsigned* a_transferred);
    EOSSTS Transfer(const Request& a_request, unsigned* a_transferred);
    EOSSTS Simulate(const Request& a_request, unsigned* a_transferred);
    void Cancel(EOSUSBPIPE a_pipe);
    unsigned DefaultTimeout(EOSUSBPIPE a_pipe);
    EOSSTS SetTimeout(const Request& a_request, unsigned* a_transferred);
    EOSSTS SetRetry(const Request& a_request, unsigned* a_transferred);
    EOSSTS GiveChunkSize(const Request& a_request, unsigned* a_transferred);
    EOSSTS GiveDeviceInfo(const Request& a_request, unsigned* a_transferred);
    EOSSTS Reset(const Request& a_request);
    void CalculateMaxChunkSize() OS_REQUIRES(m_lock);

    void Sleep(int a_milliseconds) OS_REQUIRES(m_lock); // releases m_lock while waiting
    bool IsNetwork() const OS_REQUIRES(m_lock);

    COsUsb* const m_owner;
    const bool m_skipsClose;
    const bool m_followsList;
    std::array<PipeSettings, OS_USBPIPE_LAST> m_settings;

    std::atomic<bool> m_hasInfo = false;     // only changes with m_lock held
    std::atomic<bool> m_isOpen = false;      // also true while the scanner is disconnected
    std::atomic<bool> m_isConnected = false; // only changes with m_lock held
    std::atomic<bool> m_isLost = false;      // a thread has detected a loss, and waits for m_lock
    std::atomic<bool> m_isClosing = false;
    std::atomic<bool> m_isReady = false;
    std::atomic<bool> m_isSessionEnd = false;
    std::atomic<bool> m_keepsLock = false;
    std::atomic<bool> m_isSimulation = false;
    std::atomic<bool> m_isNetwork = false;
    std::atomic<bool> m_isClaiming = false; // the scanner is being asked for its lock
    std::atomic<int> m_lockCount = 0;       // only changes with m_lock held
    std::atomic<unsigned> m_maxChunk = 0;
    std::atomic<int> m_wire = OS_USBWIRE_UNDEFINED;
    std::atomic<EOSUSBVERSION> m_speed = {};
    std::atomic<openusb_devid_t> m_devid = 0; // of the open scanner; 0 after it was unplugged

    OsMutex m_lock;
    OsCondition m_changed;
    std::unique_ptr<COpenUsb> m_usb; // set by Init
    std::unique_ptr<OsUsbProbeVariant> m_probe OS_GUARDED_BY(m_lock);
    bool m_isRegistered OS_GUARDED_BY(m_lock) = false;
    OsUsbInfo m_info OS_GUARDED_BY(m_lock); // the current scanner
    std::string m_lockName OS_GUARDED_BY(m_lock);
    OsUsbOpen m_request OS_GUARDED_BY(m_lock) = {};
    OsUsbPipes m_pipes OS_GUARDED_BY(m_lock) = {};
    bool m_isOpening OS_GUARDED_BY(m_lock) = false;
    unsigned m_opening OS_GUARDED_BY(m_lock) = 0; // counts the calls of OpenAndLock
    bool m_isListening OS_GUARDED_BY(m_lock) = false;

    COsFile m_lockFile OS_GUARDED_BY(m_lock);
    COsFile m_lockMark OS_GUARDED_BY(m_lock); // shows the lock, for debugging
    bool m_isLockDisabled OS_GUARDED_BY(m_lock) = false;
    bool m_isLockOwed OS_GUARDED_BY(m_lock) = false; // lock again when reconnecting; see OnUnlisted
    OsScannerLock m_scannerLock; // for scanners with their own lock; used with m_lock held
    bool m_hasScannerLock OS_GUARDED_BY(m_lock) = false;

    OsMutex m_portLock; // protects the port; never held for long
    OsCondition m_idle;
    std::shared_ptr<OsUsbPort> m_port OS_GUARDED_BY(m_portLock);
    unsigned m_connection OS_GUARDED_BY(m_portLock) = 0; // increases with each new port
    int m_running OS_GUARDED_BY(m_portLock) = 0;         // transfers that use the port

    OsMutex m_callbackLock;
    std::array<std::array<Callback, OS_USBCALLBACK_LAST>, OS_USBPIPE_LAST + 1>
        m_callbacks OS_GUARDED_BY(m_callbackLock);

    // Declared last: their threads use the members above, and end before these are destroyed.
    OsUsbInterrupt m_interrupt{*this};
    COsFile m_listWatch;
};

// Keeps the port alive during a transfer, and makes Close wait for the end of the transfer.
class COsUsbImpl::Use {
public:
    explicit Use(COsUsbImpl& a_usb) : m_usb(a_usb)
    {
        const OsGuard guard(m_usb.m_portLock);
        port = m_usb.m_port;
        connection = m_usb.m_connection;
        m_usb.m_running++;
    }
    ~Use()
    {
        port.reset(); // before the count changes, because this may delete the port
        const OsGuard guard(m_usb.m_portLock);
        m_usb.m_running--;
        m_usb.m_idle.NotifyAll();
    }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

    std::shared_ptr<OsUsbPort> port;
    unsigned connection = 0;

private:
    COsUsbImpl& m_usb;
};
