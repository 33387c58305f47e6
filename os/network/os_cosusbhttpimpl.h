// The implementation of COsUsbHttp. These threads use it:
//
//  Thread                      Purpose
//  threads of the caller       start and stop the monitor, change the user, send requests
//  "COsUsbHttps::Monitor"      reads the settings, registers this computer, waits for events
//  "COsUsbHttps::Event"        writes events to the .events file, starts the programs of buttons
//  monitor of .buttons         requests a new registration when the file has changed
//
// To read the settings or register this computer, a thread must hold m_registrationLock. m_lock
// protects shared data and is only held for a short time. A DELETE request ends the request with
// which the monitor thread waits for events.

#pragma once

#include <atomic>
#include <deque>
#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/channel/os_cossocket.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_coswebapi.h"
#include "os/network/os_webrequest.h"
#include "os/process/os_costhread.h"

struct OsPanelButtons;

class COsUsbHttpImpl {
public:
    static constexpr const char* ms_noImplMessage = "Nope nope nope...";
    using Trace = EOSSTS (*)(void* a_text);

    COsUsbHttpImpl(unsigned a_maxButtons, const std::string& a_testFolder, Trace a_trace);
    ~COsUsbHttpImpl();
    static std::string ReadComputerId(const std::string& a_testFolder);

    bool MonitorStart();
    void MonitorStop(bool a_unregisters);
    void MonitorUserChanged(const std::string& a_isLoggedIn, const std::string& a_sessionId,
                            const std::string& a_user);
    bool UpdateOcp(bool a_isNow);

    OsWebReply SendRequest(const char* a_method, const std::string& a_urlPath,
                           const std::string& a_body, int a_timeoutMs);
    EOSSTS GetSettings(bool a_isUsb);
    EOSSTS RegisterComputerAtScanner(bool a_sendsButtons, bool a_evenIfUnchanged);
    EOSSTS UnregisterComputerAtScanner(bool a_retriesWhileBusy, bool a_takesRegistrationLock);

    EOSSTS UsbOpen() const;
    EOSSTS UsbHttpTest();
    // Returns a request in the format for USB. Returns an empty string if a_method isn't "GET",
    // "POST" or "DELETE".
    static std::string CreateHttpRequestForUsb(const std::string& a_method,
                                               const std::string& a_url, const std::string& a_body);

private:
    enum class State { STOPPED, RUNNING, STOPPING };
    // The data that the setup program provides while a user sets up a scanner.
    struct Pairing {
        bool isFound = false; // true if the setup program has provided the data
        std::string id = {};  // names or addresses of a network scanner; empty for USB
    };

    // ---- Defined in os_cosusbhttpimpl.cpp and os_cosusbhttpcable.cpp

    // Returns the path of a file of this driver's model in the folder with the filters. a_extension
    // is the end of the file name, such as ".filter".
    static std::string GetModelFileInFilterFolder(const char* a_extension);
    // Returns the path of this driver's file in a_folder, a folder of the scanner service. The file
    // is named after the model. In tests, returns the path of a file in m_testFolder instead.
    std::string GetModelFilePath(const char* a_folder, const char* a_extension) const;
    std::string GetBaseUrl();
    std::string GetLoggedInUserName();
    OsWebReply LogUsbRequestWithoutSending(const char* a_method, const std::string& a_url,
                                           const std::string& a_body);
    void PassToTraceCallback(const char* a_title, const std::vector<std::string>& a_texts) const;

    // ---- Defined in os_cosusbhttpsettings.cpp

    bool SendGetWithRetries(const char* a_urlPath, bool a_isUsb, std::string* a_reply);

    // ---- Defined in os_cosusbhttpbuttons.cpp

    EOSSTS SendUnregistration(bool a_retriesWhileBusy);
    static void WritePairingResultForSetup(const char* a_pairingResult);
    bool ReadPairingFile(Pairing* a_pairing);
    EOSSTS RegisterButtons(const Pairing& a_pairing, bool a_sendsButtons, bool a_evenIfUnchanged,
                           bool* a_hasPairingResult) OS_REQUIRES(m_registrationLock);
    std::string CreateRegistrationJson(const Pairing& a_pairing,
                                       const OsPanelButtons& a_buttons) const;
    EOSSTS SendRegistration(const std::string& a_registrationJson);
    bool IsScannerSharedByComputers();

    // ---- Defined in os_cosusbhttpmonitor.cpp

    void RunRegistrationAndPolling();
    bool IsMonitorThreadRunning() const;
    bool IsMonitorStopping() const { return m_state == State::STOPPING; }
    EOSSTS MonitorNetwork();
    EOSSTS MonitorUsb();
    std::string FindBaseUrl(const OsUsbFind& a_device);
    void SetBaseUrl(const std::string& a_url);
    void StartWatchingButtonFile();
    void OnButtonFileChanged();
    // Registers this computer with the scanner if necessary, and waits for an event of the scanner.
    // Returns how many milliseconds the monitor thread waits before the next call, or
    // ms_stopMonitor if the thread must end.
    int RegisterOrPollEvents();
    // Waits for an event of the scanner. Returns the same as RegisterOrPollEvents.
    int Poll();
    bool UnregisterIfLoggedOut();
    bool QueueEventIfValid(const std::string& a_eventJson);

    // ---- Defined in os_cosusbhttpevents.cpp

    void QueueEvent(const std::string& a_eventJson);
    void RunEventHandlerThread();
    void WriteEventAndStartButtonProgram(const std::string& a_eventJson);

    static constexpr const char* ms_usbUrl = "http://usb";
    static constexpr int ms_stopMonitor = -1;

    const unsigned m_maxButtons;
    const std::string m_testFolder;
    const bool m_hadTestFolder; // the test folder existed already
    const Trace m_trace;
    const std::string m_computerId;

    std::atomic<State> m_state = State::STOPPED;
    std::atomic<bool> m_mustRegister = false;
    std::atomic<bool> m_isUsbErrorLogged = false;
    std::atomic<unsigned> m_eventNumber = 0; // the sequence number of the last event
    bool m_isLoggedOut = false; // only the monitor thread uses this and m_wasReplyUnexpected
    bool m_wasReplyUnexpected = false;

    OsMutex m_registrationLock;
    bool m_isMonitoringReported OS_GUARDED_BY(m_registrationLock) = false;
    std::string m_registeredButtons OS_GUARDED_BY(m_registrationLock);

    OsMutex m_lock;
    std::string m_baseUrl OS_GUARDED_BY(m_lock);  // empty until a scanner is found
    std::string m_userName OS_GUARDED_BY(m_lock); // empty if no user is logged in
    std::string m_userMode OS_GUARDED_BY(m_lock);
    std::deque<std::string> m_queuedEvents OS_GUARDED_BY(m_lock);

    COsSocket m_socket;
    // The members from here on are declared last, so that they are destroyed before the members
    // that they use.
    COsFile m_buttonFileWatch;
    COsThread m_monitorThread;
    COsThread m_eventThread;
};

// Replaces the PIN for the scanner's panel by asterisks. Call this for all texts that are logged or
// traced, because only the scanner may get the PIN.
std::string OsHidePin(std::string a_text);
