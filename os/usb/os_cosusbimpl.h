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
// A thread that detects a lost connection sets m_isConnectionLost before it acquires T. Threads
// that wait for the scanner with T (see Sleep) then give up.
//
// Transfers don't acquire T. Each transfer holds a reference to the port and is counted in
// m_runningTransfers, so that Close can wait for its end. No thread waits for the end of another
// thread while it holds T.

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

class COsUsbImpl final : public OsUsbEventSource {
public:
    static constexpr const char* ms_noImplMessage = "m_posusbimpl is null...";
    // Milliseconds between two checks whether another process wants the scanner.
    static constexpr int ms_lockCheckIntervalMs = 250;

    // a_owner is passed to callbacks. If a_skipsClose is true, Close does nothing. If a_watchesList
    // is true, the transport watches the device list of the scanner service, because a network
    // scanner may change to another connection.
    COsUsbImpl(COsUsb* a_owner, bool a_skipsClose, bool a_watchesList)
        : m_owner(a_owner), m_skipsClose(a_skipsClose), m_watchesList(a_watchesList)
    {
    }
    ~COsUsbImpl();

    // ---- Functions that COsUsb calls. The comments in COsUsb describe them.

    EOSSTS Init(int a_connectionMask, const char* a_deviceListXml, const char* a_settingsXml,
                COsFile* a_library);
    EOSSTS FindFirst(OsUsbFind* a_device, const char* a_group);
    EOSSTS FindNext(OsUsbFind* a_device, const char* a_group);
    EOSSTS GetNextOnlineDevice(OsUsbFind* a_device, bool a_fromStart);
    EOSSTS GetNextAcceptedDevice(OsUsbFind* a_device, bool a_fromStart);
    EOSSTS OpenAndLock(OsUsbOpen* a_request);
    EOSSTS Close(bool a_isDisconnected);

    // A request of COsUsb::Ioctl.
    struct IoctlRequest {
        const OsUsbIoctlTableRow& row;
        uint8_t* command;
        unsigned commandSize;
        uint8_t* data;
        unsigned dataSize;
        unsigned milliseconds;
    };
    EOSSTS Ioctl(const IoctlRequest& a_request, unsigned* a_transferred);
    int ExchangePipeTimeout(EOSUSBPIPE a_pipe, int a_timeoutMs);
    EOSSTS RegisterCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, EOSSTS (*a_function)(void*),
                            void* a_context);

    EOSSTS Lock(int a_timeoutMs);
    EOSSTS Unlock();
    int IsLocked();
    std::string GetTaskLock(int a_taskId) const { return m_scannerLock.CreateLockTask(a_taskId); }
    EOSSTS DeviceIsReady();
    void SetSessionEndFlag() { m_isSessionEnd = true; }
    void SetDisconnectWontUnlock(bool a_keepsLock) { m_keepsLock = a_keepsLock; }
    const char* GetWire(); // the connection of the current scanner
    static const char* FormatConnectionName(const OsUsbFind& a_device, int a_tlsVersion);
    EOSSTS GnuGetInfo(uint64_t a_devid, OsUsbInfo* a_info);

    // ---- Functions that OsUsbInterrupt calls. The comments in OsUsbEventSource describe them.

    EOSSTS ReadEvent(uint8_t* a_data, unsigned a_size, unsigned* a_read) override;
    int GetConnectionLossesBeforeStop() const override;
    void CancelEventRead() override;
    bool IsOnline() const override { return m_isConnected && m_isReady && !m_isConnectionLost; }
    void PassEventToDeviceLibrary(uint8_t* a_data, unsigned a_bufferSize, unsigned a_eventSize,
                                  bool a_isEndOfEvents) override;

private:
    struct Callback {
        EOSSTS (*function)(void*) = nullptr;
        void* context = nullptr;
    };
    struct PipeSettings {
        std::atomic<unsigned> timeout = OsUsbPort::ms_defaultTimeoutMs;
        std::atomic<uint64_t> retry = 0; // the lower 32 bits: attempts for network scanners
        // The number of the port (see m_portNumber) on which the last read has left unread data, or
        // 0 if there is no such data.
        std::atomic<unsigned> portWithUnreadData = 0;
    };
    class PortInUseScope; // keeps the port open during a transfer

    // ---- Searching for scanners

    EOSSTS CreateScannerProbe(int a_connectionMask, const char* a_settingsXml) OS_REQUIRES(m_lock);
    EOSSTS RegisterSimulationCallback(COsFile* a_simulatorLibrary) OS_REQUIRES(m_lock);
    EOSSTS GetDeviceFromProbe(bool (OsUsbProbeBase::*a_getter)(OsUsbFind*), OsUsbFind* a_device);
    EOSSTS GetNextDeviceOfGroup(bool a_fromStart, OsUsbFind* a_device, const char* a_group)
        OS_REQUIRES(m_lock);
    void Select(const OsUsbFind& a_device) OS_REQUIRES(m_lock);

    // ---- Opening and closing the scanner

    EOSSTS StoreOpenRequest(OsUsbOpen* a_request) OS_REQUIRES(m_lock);
    void SelectPipesToOpen() OS_REQUIRES(m_lock);
    EOSSTS OpenScanner(OsUsbOpen* a_request, bool* a_hasEventPipe);
    EOSSTS Open(bool a_isReopening) OS_REQUIRES(m_lock);
    EOSSTS LockAndOpenPort(bool a_isReopening) OS_REQUIRES(m_lock);
    EOSSTS OpenPort() OS_REQUIRES(m_lock);
    EOSSTS OpenUsbPort() OS_REQUIRES(m_lock);
    EOSSTS FindUsbDeviceId() OS_REQUIRES(m_lock);
    void StartWatchingUsbConnections() OS_REQUIRES(m_lock);
    void StopWatchingConnections() OS_EXCLUDES(m_lock);
    EOSSTS LockScannerForOpening(bool a_isReopening) OS_REQUIRES(m_lock);
    void Disconnect() OS_REQUIRES(m_lock);
    void ForgetUnreadData();
    std::shared_ptr<OsUsbPort> GetPort();
    void SetPort(std::shared_ptr<OsUsbPort> a_port);

    // ---- Locking the scanner

    EOSSTS DeviceLock(int a_timeoutMs) OS_REQUIRES(m_lock);
    EOSSTS DeviceUnlock(bool a_isForced) OS_REQUIRES(m_lock);
    // Releases all locks. Ignores failures, because the scanner may be disconnected.
    void ReleaseAllScannerLocks() OS_REQUIRES(m_lock) { std::ignore = DeviceUnlock(true); }
    EOSSTS ReserveScanner(OsUsbPort& a_port) OS_REQUIRES(m_lock);
    EOSSTS LockScannerForRequest();
    EOSSTS AcquireLockFile(int a_timeoutMs) OS_REQUIRES(m_lock);
    std::string GetLockFilePath() const OS_REQUIRES(m_lock);
    bool IsUsbScannerNotLockedByUs(); // true if a USB scanner isn't locked by this process
    bool CanReadEvents();
    void CreateDebugLockFile() OS_REQUIRES(m_lock);

    // ---- Lost and restored connections

    static void OnUsbEvent(openusb_handle_t, openusb_devid_t a_devid, openusb_event a_event,
                           void* a_self);
    void OnDeviceAttached(openusb_devid_t a_devid);
    // Handles a lost connection. a_failedPort is the port on which a transfer has failed. Null
    // stands for the current port.
    void OnConnectionLost(const OsUsbPort* a_failedPort);
    void ReopenAfterFailedTransfer();
    EOSSTS Reconnect(bool a_keepsLock);
    EOSSTS WatchDeviceList() OS_EXCLUDES(m_lock);
    static EOSSTS OnDeviceListChanged(void* a_watch);
    void UpdateConnectionFromDeviceList(COsFile* a_watch);
    void OnRemovedFromDeviceList();
    void Reopen(const OsUsbFind& a_device); // a_device is the same scanner on another connection
    EOSSTS SelectScannerOnNewConnection(const OsUsbFind& a_device) OS_REQUIRES(m_lock);
    bool IsCurrentScanner(openusb_devid_t a_devid) OS_REQUIRES(m_lock);
    EOSSTS CallConnectionChangeCallback(int a_connection);
    EOSSTS InvokeCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, OsUsbCallback& a_record);

    // ---- Requests that Ioctl receives

    EOSSTS ExecuteRequest(const IoctlRequest& a_request, unsigned* a_transferred);
    EOSSTS TransferWithRetries(const IoctlRequest& a_request, unsigned* a_transferred);
    EOSSTS Transfer(const IoctlRequest& a_request, unsigned* a_transferred);
    EOSSTS SimulateTransfer(const IoctlRequest& a_request, unsigned* a_transferred);
    void Cancel(EOSUSBPIPE a_pipe);
    unsigned GetDefaultTimeoutMs(EOSUSBPIPE a_pipe);
    EOSSTS SetTimeout(const IoctlRequest& a_request, unsigned* a_transferred);
    EOSSTS SetRetry(const IoctlRequest& a_request, unsigned* a_transferred);
    EOSSTS GetChunkSize(const IoctlRequest& a_request, unsigned* a_chunkSize);
    EOSSTS GetDeviceInfo(const IoctlRequest& a_request, unsigned* a_transferred);
    EOSSTS Reset(const IoctlRequest& a_request);
    void CalculateMaxChunkSize() OS_REQUIRES(m_lock);

    void Sleep(int a_milliseconds) OS_REQUIRES(m_lock); // releases m_lock while waiting
    bool IsNetworkScanner() const OS_REQUIRES(m_lock);

    COsUsb* const m_owner;
    const bool m_skipsClose;
    const bool m_watchesList;
    std::array<PipeSettings, OS_USBPIPE_LAST> m_settings;

    std::atomic<bool> m_hasScanner = false;  // only changes with m_lock held
    std::atomic<bool> m_isOpen = false;      // also true while the scanner is disconnected
    std::atomic<bool> m_isConnected = false; // only changes with m_lock held
    // Set by a thread that has detected a lost connection. Other threads then stop waiting for the
    // scanner.
    std::atomic<bool> m_isConnectionLost = false;
    std::atomic<bool> m_isClosing = false;
    std::atomic<bool> m_isReady = false;
    std::atomic<bool> m_isListening = false; // only changes with m_lock held
    std::atomic<bool> m_isSessionEnd = false;
    std::atomic<bool> m_keepsLock = false;
    std::atomic<bool> m_isSimulation = false;
    std::atomic<bool> m_isNetworkScanner = false;
    std::atomic<bool> m_isClaiming = false; // the scanner is being asked for its lock
    std::atomic<int> m_lockCount = 0;       // only changes with m_lock held
    std::atomic<unsigned> m_maxChunkSize = 0;
    std::atomic<int> m_wire = OS_USBWIRE_UNDEFINED;
    std::atomic<EOSUSBVERSION> m_speed = {};
    std::atomic<openusb_devid_t> m_devid = 0; // of the open scanner; 0 after it was unplugged

    OsMutex m_lock;
    OsCondition m_stateChanged;
    std::unique_ptr<COpenUsb> m_usb; // set by Init
    std::unique_ptr<OsUsbProbeBase> m_probe OS_GUARDED_BY(m_lock);
    bool m_isRegistered OS_GUARDED_BY(m_lock) = false;
    OsUsbInfo m_scannerInfo OS_GUARDED_BY(m_lock); // the current scanner
    std::string m_lockFileName OS_GUARDED_BY(m_lock);
    OsUsbOpen m_openRequest OS_GUARDED_BY(m_lock) = {};
    OsUsbPipes m_pipes OS_GUARDED_BY(m_lock) = {};
    bool m_isOpening OS_GUARDED_BY(m_lock) = false;
    unsigned m_openCount OS_GUARDED_BY(m_lock) = 0; // counts the calls of OpenAndLock

    COsFile m_lockFile OS_GUARDED_BY(m_lock);
    COsFile m_debugLockFile OS_GUARDED_BY(m_lock); // shows the lock, for debugging
    bool m_isLockDisabled OS_GUARDED_BY(m_lock) = false;
    // True if Reconnect must lock the scanner again (see OnRemovedFromDeviceList).
    bool m_locksAfterReconnect OS_GUARDED_BY(m_lock) = false;
    OsScannerLock m_scannerLock; // the scanner's own lock; Acquire and Release need m_lock
    bool m_hasScannerLock OS_GUARDED_BY(m_lock) = false;

    OsMutex m_portLock; // protects the port; never held for long
    OsCondition m_transferEnded;
    std::shared_ptr<OsUsbPort> m_port OS_GUARDED_BY(m_portLock);
    unsigned m_portNumber OS_GUARDED_BY(m_portLock) = 0;  // increases with each new port
    int m_runningTransfers OS_GUARDED_BY(m_portLock) = 0; // transfers that use the port

    OsMutex m_callbackLock;
    std::array<std::array<Callback, OS_USBCALLBACK_LAST>, OS_USBPIPE_LAST + 1>
        m_callbacks OS_GUARDED_BY(m_callbackLock);

    // The members from here on are declared last, so that their threads end before the members that
    // they use are destroyed.
    OsUsbInterrupt m_interrupt{*this};
    COsFile m_listWatch;
};

// Keeps the port alive during a transfer, and makes Close wait for the end of the transfer.
class COsUsbImpl::PortInUseScope {
public:
    explicit PortInUseScope(COsUsbImpl& a_usb) : m_usb(a_usb)
    {
        const OsGuard guard(m_usb.m_portLock);
        port = m_usb.m_port;
        portNumber = m_usb.m_portNumber;
        m_usb.m_runningTransfers++;
    }
    ~PortInUseScope()
    {
        port.reset(); // before the count changes, because this may delete the port
        const OsGuard guard(m_usb.m_portLock);
        m_usb.m_runningTransfers--;
        m_usb.m_transferEnded.NotifyAll();
    }
    PortInUseScope(const PortInUseScope&) = delete;
    PortInUseScope& operator=(const PortInUseScope&) = delete;

    std::shared_ptr<OsUsbPort> port;
    unsigned portNumber = 0;

private:
    COsUsbImpl& m_usb;
};
