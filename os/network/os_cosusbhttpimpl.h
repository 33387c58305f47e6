// The implementation of COsUsbHttp. These threads use it:
//
//  Thread                      Purpose
//  threads of the caller       start and stop the monitor, change the user, send requests
//  "COsUsbHttps::Monitor"      reads the settings, registers this computer, waits for events
//  "COsUsbHttps::Event"        writes events to the .events file, starts the programs of buttons
//  monitor of .buttons         requests a new registration when the file has changed
//
// To read the settings or change the registration, a thread must hold m_turn. m_lock protects
// shared data and is only held for a short time. A DELETE request ends the request with which the
// monitor thread waits for events.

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
    static constexpr const char* ms_missing = "Nope nope nope...";
    using Trace = EOSSTS (*)(void* a_text);

    COsUsbHttpImpl(unsigned a_maxButtons, const std::string& a_testFolder, Trace a_trace);
    ~COsUsbHttpImpl();
    static std::string ReadPcId(const std::string& a_testFolder);

    bool MonitorStart();
    void MonitorStop(bool a_unregisters);
    void MonitorUserChanged(const std::string& a_isLoggedIn, const std::string& a_sessionId,
                            const std::string& a_user);
    bool UpdateOcp(bool a_isNow);

    OsWebReply Request(const char* a_method, const std::string& a_path, const std::string& a_body,
                       int a_milliseconds);
    EOSSTS GetSettings(bool a_isUsb);
    EOSSTS PostEvent(bool a_withButtons, bool a_isForced);
    EOSSTS DeleteEvent(bool a_waits, bool a_takesTurn);

    EOSSTS UsbOpen() const;
    EOSSTS UsbHttpTest();
    // Returns a request in the format for USB. Returns an empty string if a_method isn't "GET",
    // "POST" or "DELETE".
    static std::string UsbFrame(const std::string& a_method, const std::string& a_url,
                                const std::string& a_body);

private:
    enum class State { STOPPED, RUNNING, STOPPING };
    struct Pairing { // with a scanner; the setup program starts it
        bool isFound = false;
        std::string id = {}; // empty for a USB scanner
    };

    // Return the path of a file of this model. a_ending is the end of its name, such as ".filter".
    // If there is a test folder, OwnFile returns a path in that folder.
    static std::string FilterFile(const char* a_ending);
    std::string OwnFile(const char* a_folder, const char* a_ending) const;

    // Requests, defined in os_cosusbhttpimpl.cpp and os_cosusbhttpcable.cpp.
    std::string BaseUrl();
    std::string User();
    OsWebReply RequestUsb(const char* a_method, const std::string& a_url,
                          const std::string& a_body);
    void Tell(const char* a_what, const std::vector<std::string>& a_texts) const;

    // The scanner's settings, defined in os_cosusbhttpsettings.cpp.
    bool ReadReply(const char* a_path, bool a_isUsb, std::string* a_reply);

    // The registration of this computer, defined in os_cosusbhttpbuttons.cpp.
    EOSSTS Withdraw(bool a_waits);
    static void TellPairing(const char* a_outcome);
    bool ReadPairing(Pairing* a_pairing);
    EOSSTS Register(const Pairing& a_pairing, bool a_withButtons, bool a_isForced, bool* a_isAsked)
        OS_REQUIRES(m_turn);
    std::string Registration(const Pairing& a_pairing, const OsPanelButtons& a_buttons) const;
    EOSSTS Post(const std::string& a_registration);
    bool IsShared();

    // The monitor thread, defined in os_cosusbhttpmonitor.cpp.
    void RunMonitor();
    bool GoesOn() const;
    bool IsStopping() const { return m_state == State::STOPPING; }
    EOSSTS MonitorNetwork();
    EOSSTS MonitorUsb();
    std::string FindBaseUrl(const OsUsbFind& a_device);
    void SetBaseUrl(const std::string& a_url);
    void WatchButtons();
    void OnButtonsChange();
    // RunPass and Poll return the milliseconds to wait before the next pass, or ms_end.
    int RunPass();
    int Poll();
    bool IsLoggedOut();
    bool TakeEvent(const std::string& a_event);

    // The event thread, defined in os_cosusbhttpevents.cpp.
    void Queue(const std::string& a_event);
    void RunEvents();
    void HandleEvent(const std::string& a_event);

    static constexpr const char* ms_usbUrl = "http://usb";
    static constexpr int ms_end = -1;

    const unsigned m_maxButtons;
    const std::string m_testFolder;
    const bool m_isTest; // the test folder existed already
    const Trace m_trace;
    const std::string m_pcId;

    std::atomic<State> m_state = State::STOPPED;
    std::atomic<bool> m_mustPost = false;
    std::atomic<bool> m_isSilentCableTold = false;
    std::atomic<unsigned> m_eventNumber = 0; // the sequence number of the last event
    bool m_isLoggedOut = false;              // only the monitor thread uses this and m_wasOdd
    bool m_wasOdd = false;

    OsMutex m_turn;
    bool m_isAnnounced OS_GUARDED_BY(m_turn) = false;
    std::string m_postedButtons OS_GUARDED_BY(m_turn);

    OsMutex m_lock;
    std::string m_baseUrl OS_GUARDED_BY(m_lock); // empty if there is no scanner
    std::string m_user OS_GUARDED_BY(m_lock);    // empty if no user is logged in
    std::string m_userMode OS_GUARDED_BY(m_lock);
    std::deque<std::string> m_events OS_GUARDED_BY(m_lock);

    COsSocket m_socket;
    // These members are declared last, so that they are destroyed before the members that they use.
    COsFile m_watch;
    COsThread m_monitor;
    COsThread m_eventThread;
};

// Replaces the PIN for the scanner's panel by asterisks. Call this for all texts that are logged or
// traced, because only the scanner may get the PIN.
std::string OsWithoutPin(std::string a_text);
