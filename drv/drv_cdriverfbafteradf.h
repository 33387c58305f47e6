// CDrvFbAfterAdf: a scan that goes on on the flatbed once the feeder is empty, without a new
// command of the caller.

#pragma once

#include <atomic>
#include <mutex>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"
#include "os/process/os_costhread.h"

class CDatabase;
class CDev;
class CDriver;

// The old scan ends and the new one begins on a thread of its own, as a task between the caller's.
// The caller, who asks for images, hears meanwhile that there is none yet.
class CDrvFbAfterAdf {
public:
    CDrvFbAfterAdf(CDriver& a_driver, CDev& a_device, CDatabase& a_database)
        : m_driver(a_driver), m_device(a_device), m_database(a_database)
    {
    }

    // Whether a scan of the feeder, which has brought pages and ended, goes on. The settings say
    // so, or what lies on the flatbed.
    bool CheckScanFbAfterAdf();
    // Once for each scan of the caller, and from any thread. a_isOfPages: the feeder had some.
    void Start(bool a_isOfPages);
    void Allow(); // a scan of the caller begins
    void End();   // one that is on its way doesn't begin any more. Waits for its thread
    // What the caller hears in place of an image; a success is nothing.
    EDEVSTS GetTransitionStatus() const { return m_status; }

private:
    void PassBaton();
    bool AwaitTurn(std::unique_lock<OsRecursiveMutex>* a_turn);

    CDriver& m_driver;
    CDev& m_device;
    CDatabase& m_database;
    std::atomic<EDEVSTS> m_status = DEV_STS_SUCCESS;
    bool m_isOfPages = false; // the thread's own while it runs
    OsMutex m_lock;
    bool m_isAllowed OS_GUARDED_BY(m_lock) = false;
    COsThread m_thread;
};
