// OsMonitorButtons: opens the device library of a connected scanner to receive its button events.

#pragma once

#include <atomic>
#include <string>

#include "os/base/os_mutex.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorlibrary.h"
#include "os/process/os_costhread.h"

// Identifies a scanner. Created from a <device> element, or from the content of one.
struct OsMonitorDevice {
    explicit OsMonitorDevice(const std::string& a_deviceXml);

    std::string text;   // the content of the <device> element
    OsUsbFind record;   // connection, vendor, product, and serial number in lower case
    std::string folder; // name of the model's folder; empty if the element contains no valid name
};

bool OsIsScannerSetupRunning(); // true while a user sets up a scanner

// Shows the buttons of the model's .buttons file on the scanner's panel. Reports pressed buttons to
// clients, and starts the programs that users have assigned to them.
//
// Only the thread of the button monitor (COsMonitorCache) opens and closes the scanner. After this
// thread has ended, another thread may close the scanner.
//
// The callbacks of the device library run on threads of the library. They never send tasks to the
// library, because the library may wait until these threads end.
class OsMonitorButtons {
public:
    // a_thread is the thread that calls InitializeButtonMonitoring. It is woken when the scanner
    // must be opened again. If a_runsPrograms is true, pressed buttons start programs. a_device and
    // a_thread must outlive this object.
    OsMonitorButtons(const OsMonitorDevice& a_device, COsThread& a_thread, bool a_runsPrograms,
                     const OsMonitorUser& a_user)
        : m_device(a_device), m_thread(a_thread), m_runsPrograms(a_runsPrograms), m_user(a_user)
    {
    }
    ~OsMonitorButtons() { CleanupButtonMonitoring(); }

    // The result of an attempt to open the scanner:
    // - DONE: the scanner is open, or can't be opened at all. Don't try again.
    // - SETUP_RUNNING: a user is setting up a scanner. Try again later.
    // - BUSY: the scanner or its device library is in use. Try again later.
    enum class Result { DONE, SETUP_RUNNING, BUSY };
    // Opens the scanner and starts to monitor its buttons. If the scanner is open, closes it first.
    Result InitializeButtonMonitoring();
    // Closes the scanner.
    void CleanupButtonMonitoring();
    void MonitorUserChanged(const OsMonitorUser& a_user);
    // Returns true while a call to the device library is running. If this is still true after the
    // scanner was closed, don't delete this object, because the library may still use it.
    bool IsLibraryHanging() const { return m_library.IsTaskRunning(); }

private:
    // The result of opening the scanner: whether it is open, and what InitializeButtonMonitoring
    // returns.
    struct OpenResult {
        bool isOpen;
        Result result = Result::DONE;
    };
    OpenResult Open();
    OpenResult OpenDeviceWithEventLibrary(const std::string& a_libraryPath);
    OpenResult OpenDevice(const std::string& a_libraryPath);
    void BeginSession(const std::string& a_language);
    bool IsLibraryLoaded(const std::string& a_libraryPath);
    bool SendCommand(const char* a_operation, const char* a_command,
                     const std::string& a_argumentsXml = {}, std::string* a_reply = nullptr);

    OsMonitorUser GetLoggedInUser();
    void ReportUserToLibrary();
    static EOSSTS UpdateOcpLaunchpad(void* a_file);
    bool UpdateOcp(bool a_locksScanner);
    static void ConnectionChangeLaunchpad(void* a_text, void* a_record);
    static void ButtonEventLaunchpad(void* a_text, void* a_record);
    void ButtonEvent(const std::string& a_event, const OsUsbFind* a_record);

    const OsMonitorDevice& m_device;
    COsThread& m_thread;
    const bool m_runsPrograms;

    OsMonitorLibrary m_library;
    bool m_isOpen = false;
    bool m_hasSession = false;
    // True if the device library needs to know which user is logged in.
    std::atomic<bool> m_needsUserChanges = false;
    COsFile m_buttonFileWatch;
    // The buttons that the panel shows. While m_buttonFileWatch runs, only its callback uses this
    // member.
    std::string m_shownButtonsXml;
    std::atomic<int> m_eventCount = 0; // number of reported events

    OsMutex m_userLock;
    OsMonitorUser m_user OS_GUARDED_BY(m_userLock);
};
