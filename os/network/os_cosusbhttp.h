// COsUsbHttp: the client of one network scanner's web API: its settings, this computer's buttons on
// its panel, and the events that come back.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsThread;
class COsUsbHttpImpl;

class OS_EXPORT COsUsbHttp {
public:
    // Buttons: -1 means 9. A test folder stands in for the folders of the scanner service. a_trace
    // gets the texts of requests and replies, and calls nothing here. a_pcid receives this
    // computer's identifier, for which alone monitoring can be left out.
    COsUsbHttp(unsigned a_maxButtons, const char* a_testFolder, EOSSTS (*a_trace)(void*),
               bool a_isMonitoring, char* a_pcid, unsigned a_size);
    ~COsUsbHttp();

    // Follows the scanner that the model's list names, from a <devicelist> with its record on,
    // until MonitorStop. Events go into the model's .events file. Who isn't logged in gets none.
    bool MonitorStart(const char* a_devices);
    void MonitorStop(bool a_unregisters);
    void MonitorUserChanged(const char* a_isLoggedIn, const char* a_sessionId, const char* a_user);
    bool UpdateOcp(bool a_isNow); // the buttons have changed

    // "GET", "POST" or "DELETE" of a path such as "api/config/settings". The reply is a tracked
    // block that the caller frees. What isn't wanted may be null.
    EOSSTS WriteRead(const char* a_method, const char* a_path, const char* a_body, unsigned a_size,
                     char** a_reply, unsigned* a_replySize, int a_milliseconds, bool a_reserved,
                     int* a_httpStatus);
    // OS_STS_UPDATE: the model's filter has changed.
    EOSSTS GetApiConfigSettings(bool a_isUsb);
    // Shows this computer's buttons on the panel. OS_STS_NOTOWNER: another computer has the
    // scanner; OS_STS_FILENOTFOUND: there are no buttons.
    EOSSTS PostApiScannerEvent(bool a_withButtons, bool a_isForced);
    EOSSTS DeleteApiScannerEvent(bool a_drains, bool a_waits, bool a_locks);

    // The same through the scanner's cable. The route is checked, but nothing travels on it here.
    EOSSTS UsbOpen();
    EOSSTS ReadUsb(COsThread* a_thread, char** a_reply, unsigned* a_size, int a_milliseconds, bool,
                   bool, unsigned char a_kind);
    void DrainUsb() {}
    void UsbClose() {}

    // For developers: a request out of a file, and transfers as files.
    EOSSTS UsbHttpTest();
    void UsbEventDump(bool a_isSent, const char* a_name, const unsigned char* a_data,
                      unsigned a_size);

    // Fills a model's filter file with its USB devices, and keeps the network scanners in it. Null
    // means this model's own file, or what this model says of its devices.
    static EOSSTS PrimeFilterFile(bool a_startsServices, const char* a_file,
                                  const char* a_deviceConfig);

private:
    OsPtr<COsUsbHttpImpl> m_impl;
};
