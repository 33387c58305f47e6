// OsMonitorButtons: an open scanner whose panel reports its buttons.

#pragma once

#include <atomic>
#include <string>

#include "os/base/os_mutex.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorlibrary.h"
#include "os/process/os_costhread.h"

// Who a <device> is, or what stands in one.
struct OsMonitorDevice {
    explicit OsMonitorDevice(const std::string& a_text);

    std::string text;   // what stands in the <device>
    OsUsbFind record;   // its connection, model and serial number
    std::string folder; // of the model; empty when it can be none
};

bool OsIsWizardRunning(); // somebody is connecting scanners

// The thread of its cache opens and closes it; whoever ends that thread closes it for good. Threads
// of the library and of the watch of the panel's file come in, and wait for nobody here.
class OsMonitorButtons {
public:
    // a_thread opens it. Its waits end when the scanner has gone.
    OsMonitorButtons(const OsMonitorDevice& a_device, COsThread& a_thread, bool a_runsPrograms,
                     const OsMonitorUser& a_user)
        : m_device(a_device), m_thread(a_thread), m_runsPrograms(a_runsPrograms), m_user(a_user)
    {
    }
    ~OsMonitorButtons() { CleanupButtonMonitoring(); }

    // BLOCKED while scanners are being connected, BUSY while somebody else has this one. All else
    // is DONE, also what can't succeed before something changes.
    enum class Result { DONE, BLOCKED, BUSY };
    Result InitializeButtonMonitoring();
    void CleanupButtonMonitoring();
    void MonitorUserChanged(const OsMonitorUser& a_user);
    bool IsHanging() const { return m_library.IsHanging(); }

private:
    // What became of an opening: whether it stays open, and what the caller is told.
    struct Opening {
        bool isOpen;
        Result result = Result::DONE;
    };
    Opening Open();
    Opening OpenDeviceEvent(const std::string& a_library);
    Opening OpenDevice(const std::string& a_library);
    void BeginSession(const std::string& a_language);
    bool IsLibraryTaken(const std::string& a_library);
    bool Do(const char* a_caller, const char* a_command, const std::string& a_elements = {},
            std::string* a_reply = nullptr);

    OsMonitorUser User();
    void TellUser();
    static EOSSTS UpdateOcpLaunchpad(void* a_file);
    bool UpdateOcp(bool a_locks);
    static void ConnectionChangeLaunchpad(void* a_text, void* a_record);
    static void ButtonEventLaunchpad(void* a_text, void* a_record);
    void ButtonEvent(const std::string& a_event, const OsUsbFind* a_record);

    const OsMonitorDevice& m_device;
    COsThread& m_thread;
    const bool m_runsPrograms;

    OsMonitorLibrary m_library;
    bool m_isOpen = false;
    bool m_hasSession = false;
    std::atomic<bool> m_isMonitoring = false; // by a library that also wants to know the user
    COsFile m_panelWatch;
    std::string m_panel; // what the panel shows; of the watch
    std::atomic<int> m_events = 0;

    OsMutex m_userLock;
    OsMonitorUser m_user OS_GUARDED_BY(m_userLock);
};
