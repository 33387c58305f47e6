// COsUsbImpl: the transport behind a COsUsb, which drives one scanner.
//
//  thread                                   may wait for         calls the client
//  C  callers: Lock, Open, Ioctl, Close     T, transfers         connection changes (T let go)
//  I  the interrupt thread                  its read, T          events, connection changes
//  H  the USB library: devices come and go  T, transfers         connection changes (T let go)
//  F  the watch of the scanner list         T, the list          connection changes (T let go)
//  E  the USB library: ends of transfers    nothing              never
//
//  T  m_lock: the record of the scanner, its opening and closing, and the lock between processes
//  order: the client's own locks > T > lists, port, callbacks > log
//
// What every thread has to see at once is atomic and written before T is taken: whoever finds the
// scanner gone says so there, and waits under T, which let it go meanwhile, look at it. Transfers
// don't take T: each holds the port, and counts as running; a close waits for them. No thread is
// joined under T.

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
    static constexpr int ms_look = 250; // ms, between two looks whether others want the scanner

    // a_followsList: the scanner is one that the scanner service has found, and may move.
    COsUsbImpl(COsUsb* a_owner, bool a_skipsClose, bool a_followsList)
        : m_owner(a_owner), m_skipsClose(a_skipsClose), m_followsList(a_followsList)
    {
    }
    ~COsUsbImpl();

    EOSSTS Init(int a_wires, const char* a_devices, const char* a_settings, COsFile* a_library);
    EOSSTS FindFirst(OsUsbFind* a_device, const char* a_group);
    EOSSTS FindNext(OsUsbFind* a_device, const char* a_group);
    EOSSTS Selection(OsUsbFind* a_device, bool a_isFirst);
    EOSSTS Constraint(OsUsbFind* a_device, bool a_isFirst);
    EOSSTS OpenAndLock(OsUsbOpen* a_request);
    EOSSTS Close(bool a_isDisconnected);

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
    const char* GetWire(); // of the current scanner
    static const char* WireName(const OsUsbFind& a_device, int a_tls);
    EOSSTS GnuGetInfo(uint64_t a_devid, OsUsbInfo* a_info);

    // Of the interrupt thread.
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
        std::atomic<uint64_t> retry = 0; // low half: attempts in the network
        std::atomic<unsigned> rest = 0;  // the connection that has the rest of what was read
    };
    class Use; // of the port, by a transfer

    // Search.
    EOSSTS InitUsb(int a_wires, const char* a_settings) OS_REQUIRES(m_lock);
    EOSSTS InitSimulation(COsFile* a_library) OS_REQUIRES(m_lock);
    EOSSTS Give(bool (OsUsbProbeVariant::*a_get)(OsUsbFind*), OsUsbFind* a_device);
    EOSSTS GiveOfGroup(bool a_isFirst, OsUsbFind* a_device, const char* a_group)
        OS_REQUIRES(m_lock);
    void Select(const OsUsbFind& a_device) OS_REQUIRES(m_lock);

    // Opening.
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

    // The lock between processes.
    EOSSTS DeviceLock(int a_milliseconds) OS_REQUIRES(m_lock);
    EOSSTS DeviceUnlock(bool a_isForced) OS_REQUIRES(m_lock);
    // All of it. The scanner may have gone, and then nobody can tell it.
    void GiveUpLock() OS_REQUIRES(m_lock) { std::ignore = DeviceUnlock(true); }
    EOSSTS ClaimScanner(OsUsbPort& a_port) OS_REQUIRES(m_lock);
    EOSSTS ClaimAgain();
    EOSSTS LockFile(int a_milliseconds) OS_REQUIRES(m_lock);
    std::string LockPath() const OS_REQUIRES(m_lock);
    bool IsGuest(); // of whoever has the lock
    bool MayListen();
    void MarkLock() OS_REQUIRES(m_lock);

    // Coming and going.
    static void OnPlug(openusb_handle_t, openusb_devid_t a_devid, openusb_event a_event,
                       void* a_self);
    void OnAttach(openusb_devid_t a_devid);
    void OnLost(const OsUsbPort* a_port); // that somebody used; null: the one of now
    void OpenAnew();
    EOSSTS Reconnect(bool a_keepsLock);
    EOSSTS WatchList() OS_EXCLUDES(m_lock);
    static EOSSTS OnListChange(void* a_file);
    void OnList(COsFile* a_watch);
    void OnUnlisted();
    void Reopen(const OsUsbFind& a_device); // on another connection
    EOSSTS Move(const OsUsbFind& a_device) OS_REQUIRES(m_lock);
    bool IsOurs(openusb_devid_t a_devid) OS_REQUIRES(m_lock);
    EOSSTS Tell(int a_connection);
    EOSSTS Call(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, OsUsbCallback& a_record);

    // Requests.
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

    void Sleep(int a_milliseconds) OS_REQUIRES(m_lock); // lets the others in
    bool IsNetwork() const OS_REQUIRES(m_lock);

    COsUsb* const m_owner;
    const bool m_skipsClose;
    const bool m_followsList;
    std::array<PipeSettings, OS_USBPIPE_LAST> m_settings;

    std::atomic<bool> m_hasInfo = false;     // written under T
    std::atomic<bool> m_isOpen = false;      // also while the scanner is away
    std::atomic<bool> m_isConnected = false; // written under T
    std::atomic<bool> m_isLost = false;      // somebody knows, and waits for T to say so
    std::atomic<bool> m_isClosing = false;
    std::atomic<bool> m_isReady = false;
    std::atomic<bool> m_isSessionEnd = false;
    std::atomic<bool> m_keepsLock = false;
    std::atomic<bool> m_isSimulation = false;
    std::atomic<bool> m_isNetwork = false;
    std::atomic<bool> m_isClaiming = false; // the scanner is being asked, which may take a while
    std::atomic<int> m_lockCount = 0;       // written under T
    std::atomic<unsigned> m_maxChunk = 0;
    std::atomic<int> m_wire = OS_USBWIRE_UNDEFINED;
    std::atomic<EOSUSBVERSION> m_speed = {};
    std::atomic<openusb_devid_t> m_devid = 0; // of the scanner that is open; 0: it was pulled

    OsMutex m_lock;
    OsCondition m_changed;
    std::unique_ptr<COpenUsb> m_usb; // from Init to the end
    std::unique_ptr<OsUsbProbeVariant> m_probe OS_GUARDED_BY(m_lock);
    bool m_isRegistered OS_GUARDED_BY(m_lock) = false;
    OsUsbInfo m_info OS_GUARDED_BY(m_lock); // the current scanner
    std::string m_lockName OS_GUARDED_BY(m_lock);
    OsUsbOpen m_request OS_GUARDED_BY(m_lock) = {};
    OsUsbPipes m_pipes OS_GUARDED_BY(m_lock) = {};
    bool m_isOpening OS_GUARDED_BY(m_lock) = false;
    unsigned m_opening OS_GUARDED_BY(m_lock) = 0; // its number: each client's gets another
    bool m_isListening OS_GUARDED_BY(m_lock) = false;

    COsFile m_lockFile OS_GUARDED_BY(m_lock);
    COsFile m_lockMark OS_GUARDED_BY(m_lock); // shows the lock to people who debug
    bool m_isLockDisabled OS_GUARDED_BY(m_lock) = false;
    bool m_isLockOwed OS_GUARDED_BY(m_lock) = false; // the list took it from a client who listens
    OsScannerLock m_scannerLock; // of a scanner that gives one itself; taken under T
    bool m_hasScannerLock OS_GUARDED_BY(m_lock) = false;

    OsMutex m_portLock; // guards what follows; never held for long
    OsCondition m_idle;
    std::shared_ptr<OsUsbPort> m_port OS_GUARDED_BY(m_portLock);
    unsigned m_connection OS_GUARDED_BY(m_portLock) = 0; // its number: each port gets another
    int m_running OS_GUARDED_BY(m_portLock) = 0;

    OsMutex m_callbackLock;
    std::array<std::array<Callback, OS_USBCALLBACK_LAST>, OS_USBPIPE_LAST + 1>
        m_callbacks OS_GUARDED_BY(m_callbackLock);

    // Their threads use all of the above, and are stopped before it goes.
    OsUsbInterrupt m_interrupt{*this};
    COsFile m_listWatch;
};

// Holds the port, and counts, so that a close waits for whoever still works with it.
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
        port.reset(); // perhaps the last one to have it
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
