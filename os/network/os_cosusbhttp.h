// COsUsbHttp: a client for the web API of a network scanner. It reads the scanner's settings, shows
// this computer's buttons on the scanner's panel, and receives events when they are pressed.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsThread;
class COsUsbHttpImpl;

class OS_EXPORT COsUsbHttp {
public:
    // The arguments:
    // - a_maxButtons: the number of buttons on the panel; UINT_MAX means 9
    // - a_testFolder: for tests: the folder that contains files such as .buttons, which are
    //   normally in the folders of the scanner service; may be null
    // - a_trace: a function that receives the texts of requests and replies, which are
    //   null-terminated strings; may be null
    // - a_isMonitoring: pass false if you only need a_pcid; the functions of this object then have
    //   no effect
    // - a_pcid: receives the identifier of this computer; a_size is the size of this buffer
    COsUsbHttp(unsigned a_maxButtons, const char* a_testFolder, EOSSTS (*a_trace)(void*),
               bool a_isMonitoring, char* a_pcid, unsigned a_size);
    ~COsUsbHttp();

    // Starts to monitor a scanner: the first one in the device list that the scanner service writes
    // for this driver's model. If it is a network scanner, the function first reads its settings,
    // which can take long. If the list is empty, the monitor waits for a scanner in the background.
    // a_devices is ignored.
    //
    // Events of the scanner are written to the model's .events file. They are only received while a
    // user is logged in (see MonitorUserChanged).
    bool MonitorStart(const char* a_devices);
    // Stops the monitor. If a_unregisters is true, also removes this computer's buttons from the
    // scanner's panel.
    void MonitorStop(bool a_unregisters);
    // Call this when a user has logged in or out. a_isLoggedIn is "true" or "false". a_sessionId is
    // only written to the log.
    void MonitorUserChanged(const char* a_isLoggedIn, const char* a_sessionId, const char* a_user);
    // Call this when the buttons for the scanner's panel have changed. If a_isNow is true, cancels
    // the current request to the scanner, so that the new buttons are sent immediately.
    bool UpdateOcp(bool a_isNow);

    // Sends a request to the monitored scanner. Fails if no scanner was found. If the scanner is
    // connected over USB, only logs the request, and returns OS_STS_SUCCESS without a reply.
    // a_method is "GET", "POST" or "DELETE", and a_path is a path such as "api/config/settings".
    //
    // *a_reply receives a buffer that the caller frees with OsMemFree. a_reply, a_replySize and
    // a_httpStatus may be null.
    EOSSTS WriteRead(const char* a_method, const char* a_path, const char* a_body, unsigned a_size,
                     char** a_reply, unsigned* a_replySize, int a_milliseconds, bool a_reserved,
                     int* a_httpStatus);
    // Reads the settings of the scanner and writes them to the model's .inquiry file. Returns
    // OS_STS_UPDATE if this has also changed the model's filter. Fails if a_isUsb is true, because
    // requests can't be sent over USB.
    EOSSTS GetApiConfigSettings(bool a_isUsb);
    // Registers this computer with the scanner. If a_sendsButtons is true, the scanner's panel then
    // shows the buttons of this computer. If a_evenIfUnchanged is true, registers the computer even
    // if the buttons haven't changed since the last registration.
    //
    // Returns OS_STS_NOTOWNER if another computer uses the scanner, and OS_STS_FILENOTFOUND if
    // there are no buttons.
    EOSSTS PostApiScannerEvent(bool a_sendsButtons, bool a_evenIfUnchanged);
    // Removes the buttons that this computer has added to the scanner's panel. If
    // a_retriesWhileBusy is true, tries again while the scanner is busy. a_drains is ignored.
    //
    // If a_retriesWhileBusy and a_takesRegistrationLock are both true, first waits until no other
    // thread reads the scanner's settings or changes the buttons.
    EOSSTS DeleteApiScannerEvent(bool a_drains, bool a_retriesWhileBusy,
                                 bool a_takesRegistrationLock);

    // Returns success if the model has USB endpoints for the web API. Doesn't open them, because
    // this class can't use the web API over USB.
    EOSSTS UsbOpen();
    // Not supported: succeeds, but returns no reply.
    EOSSTS ReadUsb(COsThread* a_thread, char** a_reply, unsigned* a_size, int a_milliseconds, bool,
                   bool, unsigned char a_kind);
    void DrainUsb() {} // not supported
    void UsbClose() {} // not supported

    // For developers: sends the request in the file that the environment variable TAV_USBHTTPTEST
    // specifies.
    EOSSTS UsbHttpTest();
    // For developers: writes transferred data to a file in the log folder, if the configuration
    // enables that.
    void UsbEventDump(bool a_isSent, const char* a_name, const unsigned char* a_data,
                      unsigned a_size);

    // Replaces the USB devices in the filter file a_file with those in a_deviceConfig, the device
    // configuration of a model. Keeps the network scanners in the file. If a_file or a_deviceConfig
    // is null, uses the filter file or the device configuration of this driver's model.
    //
    // If a_startsServices is true, the function starts the OS services, and stops them at the end.
    static EOSSTS PrimeFilterFile(bool a_startsServices, const char* a_file,
                                  const char* a_deviceConfig);

private:
    OsPtr<COsUsbHttpImpl> m_impl;
};
