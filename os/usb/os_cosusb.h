// COsUsb: finds, opens, locks and uses one scanner, over USB or the network. In other modes, it is
// a monitor, which reports the scanners that are connected or that users have chosen.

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

// Carries out the requests for a simulated scanner. A device library that simulates its scanner
// exports this function as "SimulationCallback".
using OsSimulationCallback = EOSSTS (*)(EOSUSBIOCTL a_code, unsigned long a_reserved, void* a_in,
                                        unsigned long a_inSize, void* a_out,
                                        unsigned long a_outSize, unsigned* a_transferred,
                                        unsigned long a_milliseconds, OsUsbCallback* a_callback,
                                        COsThread* a_thread);

// Finds a scanner and exchanges data with it, or monitors scanners. The mode (EOSUSBMONITORMODE)
// defines the purpose of an object.
//
// To use a scanner, call Init, then FindFirstConnected and FindNextConnected, then OpenAndLock.
// Then send requests with Ioctl, and call Close at the end.
//
// Callbacks run on the thread that has detected the event, without a lock. They may call any
// function of this object except MonitorStart, but must not delete it.
class OS_EXPORT COsUsb {
public:
    // In the mode OS_USBMONITORMODE_NONE, the first four arguments can describe a device that this
    // process uses. The device is then listed in pnp.list. a_deviceConfig is the device
    // configuration of the device library, and a_friendlyName selects the device in this
    // configuration. a_deviceFileName becomes the <devicefilename> in pnp.list.
    //
    // If a_skipsClose is true, Close does nothing.
    //
    // The arguments from a_filter on are for monitors; see OsMonitorOptions
    // (os/monitor/os_cosmonitor.h).
    COsUsb(COsResource* a_deviceConfig = nullptr, const char* a_deviceFileName = nullptr,
           const char* a_friendlyName = nullptr, const char* a_serialNumber = nullptr,
           bool a_skipsClose = false, EOSUSBMONITORMODE a_mode = OS_USBMONITORMODE_NONE,
           const char* a_filter = nullptr, const char* a_spare = nullptr,
           int (*a_callback)(const char* a_message, void* a_context) = nullptr,
           const void* a_context = nullptr, bool a_runsButtonPrograms = false,
           char* a_report = nullptr, unsigned a_reportSize = 0, bool a_ignoresFilters = false);
    ~COsUsb();

    // Prepares the search for scanners. a_devices is the <devicelist> of the supported devices.
    //
    // a_wires is a sum of EOSUSBWIRE values. If it contains OS_USBWIRE_USB, USB scanners can be
    // used. The other values have no effect. The sum must be from 1 to 17.
    //
    // a_settings is an XML text that can request a simulated scanner with
    // <simulation>true</simulation>. a_library is the loaded device library that simulates the
    // scanner. Both may be null.
    EOSSTS Init(int a_wires, const char* a_devices, const char* a_settings, COsFile* a_library);
    // Searches for connected devices and returns the first one. a_group is "models" for scanners,
    // "flatbed" for flatbed accessories, or empty for both. Returns OS_STS_NOTHING if there is no
    // such device. A flatbed accessory is only found if a scanner is connected, too.
    EOSSTS FindFirstConnected(OsUsbFind* a_device, const char* a_group);
    // Returns the next device that FindFirstConnected has found, or OS_STS_NOTHING after the last
    // one. For a_group, see FindFirstConnected.
    EOSSTS FindNextConnected(OsUsbFind* a_device, const char* a_group);
    // Returns the first device that the last search has found, without a new search. Returns
    // OS_STS_NOTHING if there is none.
    EOSSTS FindFirstDeviceSelection(OsUsbFind* a_device);
    // Like FindFirstDeviceSelection, but returns the next device, or OS_STS_NOTHING after the last
    // one.
    EOSSTS FindNextDeviceSelection(OsUsbFind* a_device);
    // Returns the first device in the <devicelist> that was passed to Init, or OS_STS_NOTHING if
    // there is none.
    EOSSTS FindFirstConstraint(OsUsbFind* a_device);
    // Returns the next device in the <devicelist> that was passed to Init, or OS_STS_NOTHING after
    // the last one.
    EOSSTS FindNextConstraint(OsUsbFind* a_device);
    // Reads an <osusbopen> element into a_request. Members that the text doesn't contain remain
    // unchanged.
    EOSSTS LoadOsUsbOpen(const char* a_text, OsUsbOpen* a_request);
    // Opens the scanner that a_request specifies, and locks it unless a_request->nolock is true. If
    // a_request is null, uses the last request again, for example after a lost connection. a_locks
    // is ignored.
    EOSSTS OpenAndLock(OsUsbOpen* a_request, bool a_locks);
    // Closes the scanner. If a_isDisconnected is true, only closes the connection. This object can
    // then restore the connection by itself, for example when the scanner is plugged in again.
    // a_file and a_line name the caller in the log.
    void Close(bool a_isDisconnected, const char* a_file, long a_line);

    // Sends a request to the scanner, in most cases a transfer on a pipe. a_data is the buffer for
    // the data. a_command is only needed by some requests, for example for the setup packet of a
    // control transfer. *a_transferred receives the number of transferred bytes. If a_milliseconds
    // is 0, the time-out of the pipe applies.
    //
    // Each pipe handles only one transfer at a time, but several threads can use different pipes at
    // the same time.
    EOSSTS Ioctl(EOSUSBIOCTL a_code, unsigned char* a_command, unsigned a_commandSize,
                 unsigned char* a_data, unsigned a_dataSize, unsigned* a_transferred,
                 unsigned a_milliseconds);
    // Sets the time-out of a pipe, and returns the previous one.
    int SetTimeout(EOSUSBPIPE a_pipe, int a_milliseconds);
    // Sets the function that is called for events of the type a_kind. Its argument is a pointer to
    // an OsUsbCallback, which contains a_context. If a_pipe is OS_USBPIPE_UNDEFINED or
    // OS_USBPIPE_LAST, the function is called for all pipes.
    //
    // For OS_USBCALLBACK_CONNECTIONCHANGED, a_pipe is ignored. The function is called when the
    // connection is lost, and when it is restored. If it returns a failure for a restored
    // connection, this connection is closed.
    //
    // For OS_USBCALLBACK_SIMULATION, pass an OsSimulationCallback that is cast to the type of
    // a_function.
    EOSSTS RegisterCallback(EOSUSBPIPE a_pipe, EOSUSBCALLBACK a_kind, EOSSTS (*a_function)(void*),
                            void* a_context);

    // Reserves the scanner for this process. Locks are counted: call Unlock once for each of them.
    // Waits up to a_milliseconds for other processes. With -1, waits as long as the scanner is
    // connected.
    //
    // Without a lock, events of a USB scanner are only received while no other process has locked
    // the scanner.
    EOSSTS Lock(int a_milliseconds);
    EOSSTS Unlock(); // releases one lock
    // Returns how many locks this object holds on the scanner. After a lost connection, the result
    // may be 0, because the locks may have been released.
    int IsLocked();

    // Replaces the entry of this object in pnp.list, the file in which processes list the devices
    // that they use. a_entry is a <device> element. Fails if pnp.list isn't open.
    // PnpGetSerialNumbers opens this file.
    EOSSTS PnpAdd(const char* a_entry);
    // Removes the entry of this object from pnp.list.
    void PnpRemove();
    const char* PnpGetChange() { return nullptr; } // only monitors report changes
    // Returns the serial numbers that pnp.list contained when it was last read. Each is followed by
    // a NUL, and an empty one ends the list. Opens and reads pnp.list if it isn't open.
    EOSSTS PnpGetSerialNumbers(char* a_buffer, unsigned a_size);
    // Checks whether a flatbed accessory is free (see COsUsbPnpList::IsResourceAvailable).
    // a_deviceFileName is the <devicefilename> of the accessory's entry in pnp.list.
    EOSSTS IsResourceAvailable(const char* a_deviceFileName);

    // The functions from here to MonitorConfigureNicsScanSsid are for monitors. They have no effect
    // in the mode OS_USBMONITORMODE_NONE.

    // Starts the monitor (see COsMonitor::MonitorStart). a_spare is ignored.
    EOSSTS MonitorStart(bool a_spare = false);
    void MonitorStop();
    // Returns a copy of a list of scanners, or null if the list is empty.
    // COsMonitor::MonitorGetSnapshot describes which list the arguments select. Free the copy with
    // MonitorFreeSnapshot.
    COsDeviceList* MonitorGetSnapshot(bool a_isFromService, bool a_onlyConnected,
                                      EOSUSBWIRE a_wire);
    void MonitorFreeSnapshot(COsDeviceList** a_list);
    // Locks a list and returns its first record, or null if the list is empty. Call
    // MonitorLinkUnlock afterwards in both cases. The first three arguments name the caller, and
    // must be set.
    OsUsbFind* MonitorLinkGetFirstAndLock(const char* a_function, const char* a_file, int a_line,
                                          COsDeviceList* a_list);
    // Returns the record after a_device, or null after the last record.
    OsUsbFind* MonitorLinkGetNext(COsDeviceList* a_list, OsUsbFind* a_device);
    void MonitorLinkUnlock(COsDeviceList* a_list);
    // Replaces the list of the scanners that users have chosen for this driver's model:
    // - To choose a network scanner, pass its name or address in a_pairingId.
    // - To choose a USB scanner, pass "usb" in a_devices.
    // - To store a complete <devicelist>, pass this list in a_devices, and null for a_result.
    // - To delete the list, pass null for a_devices and a_pairingId.
    //
    // OsFilterChange (os/monitor/os_monitorfilters.h) describes the arguments in more detail.
    // Arguments that aren't needed may be null. a_skipsWaiting is "true" or "false".
    //
    // In the first two cases, a_result must not be null. *a_result receives the <devicelist> of the
    // chosen scanner, or null. The caller frees this text with OsMemFree, even after a failure.
    EOSSTS MonitorConfigureSet(const char* a_devices, const char* a_pairingId,
                               const char* a_skipsWaiting, char** a_result,
                               const char* a_displayImage, const char* a_displayText);
    // Returns the <devicelist> of the scanners that users have chosen for this driver's model. The
    // text is valid until the next call on the same thread.
    const char* MonitorConfigureGet();
    // Call this when a user has logged in (a_isLoggedIn is "true") or out.
    void MonitorUserChanged(const char* a_isLoggedIn, const char* a_sessionId, const char* a_name);
    // Returns this computer's network interfaces (see COsMonitor::NicsGet). The caller frees the
    // text with OsMemFree.
    char* MonitorConfigureNicsGet();
    // Not supported: returns false.
    bool MonitorConfigureNicsSet(const char* a_first, const char* a_second);
    // Writes the file a_file, which requests that the previous settings of the network interfaces
    // are restored. a_text is ignored. Only the mode OS_USBMONITORMODE_FILTER supports this
    // function. In other modes, it returns false.
    bool MonitorConfigureNicsRevert(const char* a_file, const char* a_text);
    // Requests a search for Wi-Fi networks (see COsMonitor::NicsScanSsid). a_spare is ignored.
    bool MonitorConfigureNicsScanSsid(const char* a_file, const char* a_text, COsThread* a_spare);

    // Returns the task that requests the lock of a scanner. a_taskId becomes the id of the task.
    // *a_length receives the length, or 0 if a_task is too small.
    void GetTaskLock(char* a_task, unsigned a_size, unsigned* a_length, int a_taskId);

    // Call this when the scanner is ready again after a lost connection. Events of a USB scanner
    // are read again only after this call.
    EOSSTS DeviceIsReady();
    EOSSTS SetDeviceConnection(EOSUSBCONNECTION a_connection); // has no effect
    void SetSessionEndFlag(); // changes of the connection are no longer reported
    void SetDisconnectWontUnlock(bool a_keepsLock); // keep the lock after reconnections
    // Not supported on this platform: does nothing and returns OS_STS_SUCCESS.
    EOSSTS RemoteControl(int a_vendor, int a_product, char* a_serialNumber, EOSUSBPIPE a_pipe,
                         EOSUSBREMOTECONTROL a_request, unsigned a_size, unsigned char* a_data);

    // Returns the connection of a scanner as text, such as "USBSCAN/2.0" or "ETHER/TLS1.3". If
    // a_device is null, this is the connection of the current scanner. The text is valid until the
    // next call on the same thread.
    const char* GetWire(const OsUsbFind* a_device);
    // Reads the description of a USB device. a_devid is its id in OpenUSB, and a_handle is ignored.
    EOSSTS GnuGetInfo(unsigned long long a_handle, unsigned long long a_devid, OsUsbInfo* a_info);

    // Like OsPingScanner, but returns 1 if the scanner answers, else 0. a_lockPortIn is ignored.
    static int Ping(const char* a_host, int a_lockPortOut, int a_lockPortIn, int a_retries,
                    int a_milliseconds, EOSSOCKETTLS* a_found, char* a_address, unsigned a_size,
                    bool a_logsFailure, EOSSOCKETTLS a_tls, const char* a_spare = nullptr);
    // Returns 1 if a process uses a scanner of a model, 0 if none does, and -1 after a failure.
    // a_folder is the folder "device" that contains the lock files of the model's scanners. If
    // a_folder is null or empty, checks this driver's model.
    static int IsBusy(const char* a_folder);
    // Returns true if a program is running that sets up scanners or removes the software. The
    // function OsIsInstallerRunning describes the arguments.
    static bool IsInstallerRunning(int a_mask, unsigned long long* a_pid);
    // Returns an EOSSCANNERSERVICE, which says whether the driver uses the scanner service, and
    // whether the service is running. a_wia is ignored.
    //
    // *a_isNotExcluded receives false if the model can't use the service. It receives true if the
    // model can use the service, or if the model wasn't checked. a_isNotExcluded may be null.
    static unsigned IsVuScannerServiceAvailable(bool a_wia, bool* a_isNotExcluded);
    // Starts the scanner service for this user if it isn't running.
    static void StartVuscannerserviceDesktop();
    // Returns the device configuration in the library with the path a_library: an XML text that
    // describes the scanners of a model. If a_library is null, reads it from scancore.so. The
    // caller frees the text with OsMemFree. a_wia is ignored.
    static char* DeviceConfig(const char* a_library, bool a_wia);
    // Returns the path of the file that contains the identifier of this computer. The path is valid
    // until the next call on the same thread.
    static char* GetPcidFilePath();
    // Identifies the scanner at a_host, which is a name or an address (see
    // OsQueryNetworkScannerXml). a_text receives a <device> element, or an empty text if no
    // supported scanner was found. If a port is null or empty, the default port of the model is
    // used.
    void DiscoverStaticipModel(const char* a_host, const char* a_lockPortOut,
                               const char* a_lockPortIn, const char* a_eventPortIn, char* a_text,
                               unsigned a_size);

    // Clears the name of a Wi-Fi network. Returns false if a_ssid is null.
    static bool SsidNameClear(OsUsbSsidName* a_ssid);
    // Copies the name of a Wi-Fi network. Returns false if a pointer is null.
    static bool SsidNameCopy(OsUsbSsidName* a_target, const OsUsbSsidName* a_source);
    // Sets the name of a Wi-Fi network to the a_length bytes at a_octets. If the new name isn't
    // valid, returns false and keeps the old name.
    static bool SsidNameSetFromOctet(OsUsbSsidName* a_ssid, const unsigned char* a_octets,
                                     unsigned a_length);
    // Like SsidNameSetFromOctet, but the new name is a string.
    static bool SsidNameSetFromName(OsUsbSsidName* a_ssid, const char* a_name);
    // Like SsidNameSetFromOctet, but a_hex contains the bytes as hexadecimal digits.
    static bool SsidNameSetFromHex(OsUsbSsidName* a_ssid, const char* a_hex);
    // Looks up the address of a host. Returns 0, or 1 after a failure.
    static int DnsLookup(const char* a_host, char* a_address, unsigned a_size);
    // Not supported on this platform: always returns 1 and an empty name.
    static unsigned GetDnsName(const char* a_host, EOSUSBWIRE a_wire, const char* a_address,
                               char* a_name, unsigned a_size, EOSSOCKETTLS a_tls);

    static void WaitForWia(COsUsb*) {}
    static const char* GetInfData(const char*, char*, unsigned) { return ""; }
    static bool IsFileFlagSessionAware() { return false; }

private:
    // m_impl and m_monitor are null if this object's mode (EOSUSBMONITORMODE) doesn't need them.
    std::unique_ptr<COsUsbImpl> m_impl;        // the transport
    std::unique_ptr<COsMonitor> m_monitor;     // the monitor
    std::unique_ptr<OsUsbPnpEntry> m_pnpEntry; // this object's entry in pnp.list
};
static_assert(sizeof(COsUsb) == 3 * sizeof(void*)); // other programs rely on this size
