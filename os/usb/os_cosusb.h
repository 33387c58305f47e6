// COsUsb: finds, opens, locks and drives one scanner, on the USB cable or in the network.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/device/os_usbcallback.h"
#include "os/usb/os_usbioctl.h"
#include "os/usb/os_usbopen.h"

enum EOSUSBREMOTECONTROL : int {
    OS_USBREMOTECONTROL_PAUSE = 1,
    OS_USBREMOTECONTROL_RESUME = 2,
};

class COsDeviceList;
class COsMonitor;
class COsResource;
class COsFile;
class COsThread;
class COsUsb;
class COsUsbImpl;
class OsUsbPnpEntry;

// Stands for a pipe of a device library that simulates its scanner.
using OsSimulationCallback = EOSSTS (*)(EOSUSBIOCTL a_code, unsigned long a_reserved, void* a_in,
                                        unsigned long a_inSize, void* a_out,
                                        unsigned long a_outSize, unsigned* a_transferred,
                                        unsigned long a_milliseconds, OsUsbCallback* a_callback,
                                        COsThread* a_thread);

// Init, then FindFirstConnected and FindNextConnected, OpenAndLock, Ioctl, Close. Callbacks are
// called while no lock is held, on the thread that found out; they may call anything here, but not
// delete the object.
class OS_EXPORT COsUsb {
public:
    // The first four list the device in pnp.list as long as this object lives: what the device
    // library serves, and which of its devices this is. The last ones are for a device monitor. A
    // filter is a <devicelist>, or for a client the <device> of its scanner; a callback gets the
    // XML messages of mode 3; a report takes the <reportstatus> of the scanner service.
    COsUsb(COsResource* a_deviceConfig = nullptr, const char* a_deviceFileName = nullptr,
           const char* a_friendlyName = nullptr, const char* a_serialNumber = nullptr,
           bool a_skipsClose = false, EOSUSBMONITORMODE a_mode = OS_USBMONITORMODE_NONE,
           const char* a_filter = nullptr, const char* a_spare = nullptr,
           int (*a_callback)(const char* a_message, void* a_context) = nullptr,
           const void* a_context = nullptr, bool a_runsButtonPrograms = false,
           char* a_report = nullptr, unsigned a_reportSize = 0, bool a_skipsStaleFilters = false);
    ~COsUsb();

    // a_wires: EOSUSBWIRE bits. a_devices is a <devicelist>, a_settings may ask for simulation,
    // then done by the loaded a_library.
    EOSSTS Init(int a_wires, const char* a_devices, const char* a_settings, COsFile* a_library);
    // Scanners that are there; a_group is "models", "flatbed" or empty. OS_STS_NOTHING at the end.
    EOSSTS FindFirstConnected(OsUsbFind* a_device, const char* a_group);
    EOSSTS FindNextConnected(OsUsbFind* a_device, const char* a_group);
    EOSSTS FindFirstDeviceSelection(OsUsbFind* a_device);
    EOSSTS FindNextDeviceSelection(OsUsbFind* a_device);
    // What Init registered.
    EOSSTS FindFirstConstraint(OsUsbFind* a_device);
    EOSSTS FindNextConstraint(OsUsbFind* a_device);
    EOSSTS LoadOsUsbOpen(const char* a_text, OsUsbOpen* a_request);
    EOSSTS OpenAndLock(OsUsbOpen* a_request, bool a_locks);
    void Close(bool a_isDisconnected, const char* a_file, long a_line);

    // One transfer at a time on each pipe; several pipes can be used by several threads at once. A
    // time-out of 0 is that of the pipe.
    EOSSTS Ioctl(EOSUSBIOCTL a_code, unsigned char* a_command, unsigned a_commandSize,
                 unsigned char* a_data, unsigned a_dataSize, unsigned* a_transferred,
                 unsigned a_milliseconds);
    int SetTimeout(EOSUSBPIPE a_pipe, int a_milliseconds); // gives the one before
    // A callback gets an OsUsbCallback. For pipe 0 or 13 it serves all pipes.
    EOSSTS RegisterCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, EOSSTS (*a_function)(void*),
                            void* a_context);

    // Between processes. Locks count. a_milliseconds: -1 waits as long as the scanner is there.
    // When the scanner goes, who listens for buttons keeps his lock, and who doesn't loses it: ask
    // IsLocked before you lock again. Without a lock, buttons on the cable are only heard while
    // nobody else has the scanner.
    EOSSTS Lock(int a_milliseconds);
    EOSSTS Unlock();
    int IsLocked();

    // pnp.list, in which processes tell of their devices. PnpAdd takes a <device> in place of the
    // one that the constructor has listed.
    EOSSTS PnpAdd(const char* a_entry);
    void PnpRemove();
    const char* PnpGetChange() { return nullptr; } // only device monitors follow the list
    // Each with its NUL, and an empty one at the end; as the list was last read.
    EOSSTS PnpGetSerialNumbers(char* a_buffer, unsigned a_size);
    // An accessory that scanners share: OS_STS_BUSY while one of them has it, OS_STS_FILENOTFOUND
    // when nobody has listed it.
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);

    // The device monitor, in every mode but the first.
    EOSSTS MonitorStart(bool a_spare = false);
    void MonitorStop();
    // The scanners that the monitor knows: those that are there, or those that count on a wire; or
    // what the scanner service has found. Null when there are none. The caller gives the list back.
    COsDeviceList* MonitorGetSnapshot(bool a_isFromService, bool a_isConnected, EOSUSBWIRE a_wire);
    void MonitorFreeSnapshot(COsDeviceList** a_list);
    OsUsbFind* MonitorLinkGetFirstAndLock(const char* a_function, const char* a_file, int a_line,
                                          COsDeviceList* a_list);
    OsUsbFind* MonitorLinkGetNext(COsDeviceList* a_list, OsUsbFind* a_device);
    void MonitorLinkUnlock(COsDeviceList* a_list); // also when there was no first one
    // Which scanners of this model the users have chosen; see os/monitor/os_monitorfilters.h. Texts
    // may be null. A result is a tracked block; without one nothing is asked of the scanner.
    EOSSTS MonitorConfigureSet(const char* a_devices, const char* a_pairingId,
                               const char* a_isOnlyList, char** a_result,
                               const char* a_displayImage, const char* a_displayText);
    const char* MonitorConfigureGet(); // valid until the thread's next call
    void MonitorUserChanged(const char* a_isLoggedIn, const char* a_sessionId, const char* a_name);
    // The network interfaces; the text is a tracked block.
    char* MonitorConfigureNicsGet();
    bool MonitorConfigureNicsSet(const char* a_first, const char* a_second);
    bool MonitorConfigureNicsRevert(const char* a_file, const char* a_text);
    bool MonitorConfigureNicsScanSsid(const char* a_file, const char* a_text, COsThread* a_spare);

    // The task that asks a scanner for its lock.
    void GetTaskLock(char* a_task, unsigned a_size, unsigned* a_length, int a_id);

    EOSSTS DeviceIsReady(); // after a reconnection, events are read again from now on
    EOSSTS SetDeviceConnection(EOSUSBCONNECTION a_connection);
    void SetSessionEndFlag(); // no more news of the connection
    void SetDisconnectWontUnlock(bool a_keepsLock);
    EOSSTS RemoteControl(int a_vendor, int a_product, char* a_serialNumber, EOSUSBPIPE a_pipe,
                         EOSUSBREMOTECONTROL a_request, unsigned a_size, unsigned char* a_data);

    // "USBSCAN/2.0", "ETHER/TLS1.3"; of the current scanner with null. Valid until the thread's
    // next call.
    const char* GetWire(const OsUsbFind* a_device);
    EOSSTS GnuGetInfo(unsigned long long a_handle, unsigned long long a_devid, OsUsbInfo* a_info);

    // 1: a scanner answers at this address. Ports of 0 mean the usual ones.
    static int Ping(const char* a_host, int a_lockPortOut, int a_lockPortIn, int a_retries,
                    int a_milliseconds, EOSSOCKETTLS* a_found, char* a_address, unsigned a_size,
                    bool a_logsMissing, EOSSOCKETTLS a_tls, const char* a_spare = nullptr);
    static int IsBusy(const char* a_folder); // 1: somebody works with a scanner; -1: no such folder
    static bool IsInstallerRunning(int a_mask, unsigned long long* a_pid);
    // 0: the driver looks for its scanner itself; 1: the scanner service is to be used, but doesn't
    // run; 2: it runs. a_isNotExcluded may be null.
    static unsigned IsVuScannerServiceAvailable(bool a_wia, bool* a_isNotExcluded);
    static void StartVuscannerserviceDesktop();                   // if this user lacks it
    static char* DeviceConfig(const char* a_library, bool a_wia); // a tracked block
    // The file that holds this computer's identifier. Valid until the thread's next call.
    static char* GetPcidFilePath();
    // Asks the scanner at a name or address what it is. a_text receives the <device> of the
    // installed model that it belongs to; an empty one when there is none. Ports that are null,
    // empty or "0" are the model's own.
    void DiscoverStaticipModel(const char* a_host, const char* a_lockPortOut,
                               const char* a_lockPortIn, const char* a_eventPortIn, char* a_text,
                               unsigned a_size);

    // Names of wireless networks. What is no such name is refused, and leaves the record as it was.
    static bool SsidNameClear(OsUsbSsidName* a_ssid);
    static bool SsidNameCopy(OsUsbSsidName* a_target, const OsUsbSsidName* a_source);
    static bool SsidNameSetFromOctet(OsUsbSsidName* a_ssid, const unsigned char* a_octets,
                                     unsigned a_length);
    static bool SsidNameSetFromName(OsUsbSsidName* a_ssid, const char* a_name);
    static bool SsidNameSetFromHex(OsUsbSsidName* a_ssid, const char* a_hex);
    // 0: the address of a host, as text; 1: nobody knows it.
    static int DnsLookup(const char* a_host, char* a_address, unsigned a_size);
    // Nobody knows names for addresses on this platform: always 1, and an empty name.
    static unsigned GetDnsName(const char* a_host, EOSUSBWIRE a_wire, const char* a_address,
                               char* a_name, unsigned a_size, EOSSOCKETTLS a_tls);

    static void WaitForWia(COsUsb*) {}
    static const char* GetInfData(const char*, char*, unsigned) { return ""; }
    static bool IsFileFlagSessionAware() { return false; }

private:
    // Each mode has what it needs.
    std::unique_ptr<COsUsbImpl> m_impl;    // drives one scanner
    std::unique_ptr<COsMonitor> m_monitor; // knows of all of them
    std::unique_ptr<OsUsbPnpEntry> m_pnpEntry;
};
static_assert(sizeof(COsUsb) == 3 * sizeof(void*)); // as other programs know it
