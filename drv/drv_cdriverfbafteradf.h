// CDrvFbAfterAdf: continues a scan on the flatbed when the feeder is empty, without a new
// <scanbegin>.

#pragma once

#include <atomic>
#include <mutex>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"
#include "os/process/os_costhread.h"

class CDatabase;
class CDev;
class CDriver;

// Continues a scan on the flatbed when the feeder is empty. For this, a separate thread ends the
// scan from the feeder and starts a new scan on the flatbed.
class CDrvFbAfterAdf {
public:
    CDrvFbAfterAdf(CDriver& a_driver, CDev& a_device, CDatabase& a_database)
        : m_driver(a_driver), m_device(a_device), m_database(a_database)
    {
    }

    // Returns true if the scan should continue on the flatbed, for example because there is a sheet
    // on it. Call this when the feeder has returned its last image.
    bool CheckScanFbAfterAdf();
    // Starts the thread that continues the scan on the flatbed. Only the first call after
    // AllowNextFlatbedScan has an effect. a_hasFeederImages is false if the feeder was empty from
    // the beginning. Thread-safe.
    void Start(bool a_hasFeederImages);
    // Lets the next call of Start continue the scan on the flatbed. Other calls of Start have no
    // effect. Call this when a scan begins that may continue on the flatbed.
    void AllowNextFlatbedScan();
    // Stops the thread that continues the scan on the flatbed, and waits for its end. Call this
    // before a scan starts or ends.
    void StopThreadAndWait();
    // Returns the status that the front end gets instead of an image, for example while the scan
    // changes from the feeder to the flatbed. DEV_STS_SUCCESS means that images can be fetched as
    // usual.
    EDEVSTS GetTransitionStatus() const { return m_transitionStatus; }

private:
    void PassBaton();
    bool WaitForTaskLock(std::unique_lock<OsRecursiveMutex>* a_taskLock);

    CDriver& m_driver;
    CDev& m_device;
    CDatabase& m_database;
    std::atomic<EDEVSTS> m_transitionStatus = DEV_STS_SUCCESS;
    bool m_hasFeederImages = false; // the argument of Start, for the thread
    OsMutex m_lock;
    bool m_isStartAllowed OS_GUARDED_BY(m_lock) = false;
    COsThread m_thread;
};
