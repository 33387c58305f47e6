// The inside of COsUsbHttp.
//
//  thread                              does
//  callers: start, stop, user changes  requests; a DELETE ends a long poll that is running
//  "COsUsbHttps::Monitor"              the settings, this computer's registration, the long poll
//  "COsUsbHttps::Event"                events into the .events file, programs of buttons
//  the watch of the .buttons file      only asks for a new registration
//
// m_turn lets one thread at a time read the settings or change the registration. m_lock guards
// what threads share, and is never held for long.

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
    // A request as it would travel through the cable; empty for other methods than Request has.
    static std::string UsbFrame(const std::string& a_method, const std::string& a_url,
                                const std::string& a_body);

private:
    enum class State { STOPPED, RUNNING, STOPPING };
    struct Pairing { // with a scanner, which the set-up program begins
        bool isFound = false;
        std::string id = {}; // empty for one on the cable
    };

    // Files of the model. Those of this client lie in the test folder, if there is one.
    static std::string FilterFile(const char* a_ending);
    std::string OwnFile(const char* a_folder, const char* a_ending) const;

    // Requests.
    std::string BaseUrl();
    std::string User();
    OsWebReply RequestUsb(const char* a_method, const std::string& a_url,
                          const std::string& a_body);
    void Tell(const char* a_what, const std::vector<std::string>& a_texts) const;

    // Settings.
    bool ReadReply(const char* a_path, bool a_isUsb, std::string* a_reply);

    // The registration.
    EOSSTS Withdraw(bool a_waits);
    static void TellPairing(const char* a_outcome);
    bool ReadPairing(Pairing* a_pairing);
    EOSSTS Register(const Pairing& a_pairing, bool a_withButtons, bool a_isForced, bool* a_isAsked)
        OS_REQUIRES(m_turn);
    std::string Registration(const Pairing& a_pairing, const OsPanelButtons& a_buttons) const;
    EOSSTS Post(const std::string& a_registration);
    bool IsShared();

    // The monitor thread.
    void RunMonitor();
    bool GoesOn() const;
    bool IsStopping() const { return m_state == State::STOPPING; }
    EOSSTS MonitorNetwork();
    EOSSTS MonitorUsb();
    std::string FindBaseUrl(const OsUsbFind& a_device);
    void SetBaseUrl(const std::string& a_url);
    void WatchButtons();
    void OnButtonsChange();
    int RunPass(); // this and the next give the pause after them, or ms_end
    int Poll();
    bool IsLoggedOut();
    bool TakeEvent(const std::string& a_event);

    // The event thread.
    void Queue(const std::string& a_event);
    void RunEvents();
    void HandleEvent(const std::string& a_event);

    static constexpr const char* ms_usbUrl = "http://usb";
    static constexpr int ms_end = -1;

    const unsigned m_maxButtons;
    const std::string m_testFolder;
    const bool m_isTest; // the test folder was there before
    const Trace m_trace;
    const std::string m_pcId;

    std::atomic<State> m_state = State::STOPPED;
    std::atomic<bool> m_mustPost = false;
    std::atomic<bool> m_isSilentCableTold = false;
    std::atomic<unsigned> m_eventNumber = 0; // of the last event
    bool m_isLoggedOut = false;              // of the monitor thread, as the next one
    bool m_wasOdd = false;

    OsMutex m_turn;
    bool m_isAnnounced OS_GUARDED_BY(m_turn) = false;
    std::string m_postedButtons OS_GUARDED_BY(m_turn);

    OsMutex m_lock;
    std::string m_baseUrl OS_GUARDED_BY(m_lock); // empty: there is no scanner
    std::string m_user OS_GUARDED_BY(m_lock);    // empty: nobody is logged in
    std::string m_userMode OS_GUARDED_BY(m_lock);
    std::deque<std::string> m_events OS_GUARDED_BY(m_lock);

    COsSocket m_socket;
    // They use all of the above, and are stopped before it goes.
    COsFile m_watch;
    COsThread m_monitor;
    COsThread m_eventThread;
};

// The code that a panel asks for is for the scanner alone: what is logged or traced has stars in
// its place.
std::string OsWithoutPin(std::string a_text);
