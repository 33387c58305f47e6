// COsMonitorCache: keeps the buttons of a scanner's panel working, as long as the scanner is there.

#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "os/monitor/os_monitorbuttons.h"

// Its thread opens the scanner, and opens it again when that has failed or the scanner was gone.
class COsMonitorCache {
public:
    COsMonitorCache(bool a_runsButtonPrograms, const std::string& a_device,
                    const OsMonitorUser& a_user)
        : m_device(a_device), m_buttons(m_device, m_thread, a_runsButtonPrograms, a_user)
    {
    }
    ~COsMonitorCache() { Close(); }

    const OsMonitorDevice& Device() const { return m_device; }
    // The scanner is closed soon, and only opened again when no other of its model has been added:
    // that one is connected in a better way. False when the device is of another model.
    bool CleanupButtonMonitoring(const OsUsbFind& a_device);

private:
    friend class COsMonitorCacheMgr;
    void ReconnectionStart();
    void ReconnectionThread();
    void Reconnect();
    int Open(bool* a_isSettled, int* a_failures);
    bool Wait(int a_milliseconds);
    bool IsWanted() const;
    void Close(); // for good

    const OsMonitorDevice m_device;
    // Of all scanners of a model one is opened: this one. The manager chooses.
    std::atomic<bool> m_isReconnecting = false;
    OsMutex m_threadLock; // the thread takes it never
    bool m_isClosed OS_GUARDED_BY(m_threadLock) = false;
    COsThread m_thread;
    OsMonitorButtons m_buttons;
    std::shared_ptr<COsMonitorCache> m_self; // a library that hangs may still call in
};

using OsMonitorCachePtr = std::shared_ptr<COsMonitorCache>;

// The caches of a monitor. Whoever asks for one keeps it as long as he needs it; no lock is held.
class COsMonitorCacheMgr {
public:
    ~COsMonitorCacheMgr();

    // a_device: a <device>, or what stands in one. With a_reconnects the buttons of its model are
    // looked after from now on: through this scanner, or one that is connected in a better way.
    OsMonitorCachePtr New(bool a_runsButtonPrograms, bool a_reconnects,
                          const std::string& a_device);
    void Delete(const OsMonitorCachePtr& a_cache);             // null does nothing
    OsMonitorCachePtr Find(const std::string& a_device) const; // null: there is none
    std::vector<OsMonitorCachePtr> GetAll() const;
    void MonitorUserChanged(const OsMonitorUser& a_user); // for all, and those to come

private:
    OsMonitorCachePtr Choose(const OsMonitorCachePtr& a_new) OS_REQUIRES(m_lock);
    OsMonitorCachePtr ChooseNext(const COsMonitorCache& a_gone) OS_REQUIRES(m_lock);

    mutable OsMutex m_lock;
    std::vector<OsMonitorCachePtr> m_caches OS_GUARDED_BY(m_lock);
    OsMonitorUser m_user OS_GUARDED_BY(m_lock);
};
