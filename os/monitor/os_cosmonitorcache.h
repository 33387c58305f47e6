// COsMonitorCache: the button monitor, which handles the panel buttons of one connected scanner.

#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "os/monitor/os_monitorbuttons.h"

// The button monitor of one connected scanner. Its thread opens the scanner, and opens it again
// after a lost connection.
//
// If several scanners of a model are connected, only one of them is opened. COsMonitorCacheMgr
// chooses this scanner.
class COsMonitorCache {
public:
    COsMonitorCache(bool a_runsButtonPrograms, const std::string& a_deviceXml,
                    const OsMonitorUser& a_user)
        : m_device(a_deviceXml), m_buttons(m_device, m_thread, a_runsButtonPrograms, a_user)
    {
    }
    ~COsMonitorCache() { Close(); }

    const OsMonitorDevice& GetDevice() const { return m_device; }
    // If a_device is of another model than this scanner, returns false. Otherwise wakes the thread,
    // which closes the scanner, and opens it again if the buttons must still be monitored.
    bool CleanupButtonMonitoring(const OsUsbFind& a_device);

private:
    friend class COsMonitorCacheMgr;
    void ReconnectionStart();
    void ReconnectionThread();
    void MonitorUntilReplaced();
    int Open(bool* a_hasButtonFile, int* a_failures);
    bool WaitUntilWoken(int a_milliseconds);
    bool ShouldBeOpen() const;
    void Close(); // ends the thread and closes the scanner for good

    const OsMonitorDevice m_device;
    // True if COsMonitorCacheMgr has chosen this scanner. Only the chosen scanner of a model is
    // kept open.
    std::atomic<bool> m_isChosenForModel = false;
    OsMutex m_threadLock; // never acquired by m_thread
    bool m_isClosed OS_GUARDED_BY(m_threadLock) = false;
    COsThread m_thread;
    OsMonitorButtons m_buttons;
    // Keeps this object alive after Delete if a call to its device library hangs, because the
    // library may still use this object.
    std::shared_ptr<COsMonitorCache> m_selfWhileHanging;
};

using OsButtonMonitorPtr = std::shared_ptr<COsMonitorCache>;

// Contains the button monitors of this process. Any thread may use this object. A returned pointer
// keeps its button monitor alive, even after Delete.
class COsMonitorCacheMgr {
public:
    ~COsMonitorCacheMgr();

    // Creates the button monitor of a connected scanner. a_deviceXml is a <device> element, or the
    // content of one. Returns null if there is not enough memory.
    //
    // The scanner is opened as soon as programs are assigned to its buttons, unless another scanner
    // of the same model has a better connection. If a_opensScannerNow is false, the scanner isn't
    // opened before the next call of New or Delete for this model.
    //
    // If a_runsButtonPrograms is true, pressed buttons start the programs that users have assigned
    // to them.
    OsButtonMonitorPtr New(bool a_runsButtonPrograms, bool a_opensScannerNow,
                           const std::string& a_deviceXml);
    // Closes the scanner of a_buttonMonitor, which may take a while, and removes a_buttonMonitor.
    // Afterwards, another button monitor of the same model may open its scanner. Does nothing if
    // a_buttonMonitor is null.
    void Delete(const OsButtonMonitorPtr& a_buttonMonitor);
    // Returns the button monitor for the scanner and the type of connection in a_deviceXml (see
    // New), or null if there is none.
    OsButtonMonitorPtr Find(const std::string& a_deviceXml) const;
    std::vector<OsButtonMonitorPtr> GetAll() const;
    // Call this when a user has logged in or out. Informs all button monitors, also those that are
    // created later.
    void MonitorUserChanged(const OsMonitorUser& a_user);

private:
    OsButtonMonitorPtr ChooseScannerToOpen(const OsButtonMonitorPtr& a_newMonitor)
        OS_REQUIRES(m_lock);
    OsButtonMonitorPtr ChooseNextScannerToOpen(const COsMonitorCache& a_removedMonitor)
        OS_REQUIRES(m_lock);

    mutable OsMutex m_lock;
    std::vector<OsButtonMonitorPtr> m_buttonMonitors OS_GUARDED_BY(m_lock);
    OsMonitorUser m_user OS_GUARDED_BY(m_lock);
};
