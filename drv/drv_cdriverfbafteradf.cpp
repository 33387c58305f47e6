#include "drv/drv_cdriverfbafteradf.h"

#include <chrono>
#include <tuple>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/paper/db_sizes.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dp_cdispatch.h"
#include "drv/drv_cdriver.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

// The thread of CDrvFbAfterAdf pauses for this time before it checks again, for example whether the
// task lock is free.
static constexpr int s_pauseMs = 5;

bool CDrvFbAfterAdf::CheckScanFbAfterAdf()
{
    const int source = DbGetSetting(DB_ID_PAPERSOURCE).GetNumber();
    if (DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE ||
        DbGetFeederOfPaperSource(source) == source || // the source doesn't contain both devices
        m_database.GetScanSource() != DB_SCANSOURCE_ADF || !CDatabase::CanScanFromFlatbed() ||
        m_device.Scan().GetUndeliveredImageCount() == 0) {
        return false;
    }
    const long configured =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_FB_AFTER_ADF, 2);
    if (configured == 0 || configured == 1) {
        return configured == 1;
    }
    if (!m_database.Config().Exists("paperdetectable", DB_CONFIGTARGET_FLATBED)) {
        return false;
    }
    const DpFromScannerScope exchange;
    return m_device.GetConfig(DB_ID_FIRMWARE_ENUM_FLATBED, DB_ID_FEEDERLOADED) == DEV_STS_SUCCESS &&
           DbGetSetting(DB_ID_FEEDERLOADED).GetNumber(DbValueKind::STORED) ==
               DB_ID_FEEDERLOADED_ENUM_TRUE;
}

void CDrvFbAfterAdf::AllowNextFlatbedScan()
{
    const OsGuard guard(m_lock);
    m_isStartAllowed = true;
}

void CDrvFbAfterAdf::Start(bool a_hasFeederImages)
{
    const OsGuard guard(m_lock);
    if (!std::exchange(m_isStartAllowed, false)) {
        return;
    }
    m_hasFeederImages = a_hasFeederImages;
    m_transitionStatus.store(DEV_STS_NOIMAGEAVAILABLE);
    if (m_thread.Start(a_hasFeederImages ? "fbafteradf" : "AdfToFlatbed",
                       OsThreadMethod<&CDrvFbAfterAdf::PassBaton>, this) != OS_STS_SUCCESS) {
        m_transitionStatus.store(DEV_STS_FAIL); // the reason has been logged
    }
}

// Has no effect if this object's own thread calls the function, which happens when this thread ends
// the scan from the feeder (CDriver::ScanEnd).
void CDrvFbAfterAdf::StopThreadAndWait()
{
    constexpr int timeout = 120'000; // milliseconds; sending the settings may take long
    if (m_thread.GetState() == OS_THREADSTATE_RUNNING &&
        m_thread.GetId() == COsThread::GetThreadId()) {
        return;
    }
    {
        const OsGuard guard(m_lock);
        m_isStartAllowed = false;
    }
    m_thread.End(timeout);
    m_device.Events().ExchangeIsContinuingOnFlatbed(false); // the next scan can use the feeder
    m_transitionStatus.store(DEV_STS_SUCCESS);
}

// Acquires the task lock. Returns false if the thread has to stop.
//
// First waits up to 10 seconds until the front end has released all images from the feeder, because
// they are deleted when the scan from the feeder ends.
//
// Tries to acquire the lock again and again instead of blocking, because the caller of
// StopThreadAndWait may hold the lock while waiting for this thread.
bool CDrvFbAfterAdf::WaitForTaskLock(std::unique_lock<OsRecursiveMutex>* a_taskLock)
{
    constexpr std::chrono::seconds timeout(10); // for a front end that never releases its images
    const auto last = std::chrono::steady_clock::now() + timeout;
    while (m_thread.GetCommand() == OS_THREADCMD_RUN) {
        if (a_taskLock->try_lock()) {
            if (!m_device.Scan().HasUnreleasedImages() || std::chrono::steady_clock::now() > last) {
                return true;
            }
            a_taskLock->unlock();
        }
        m_thread.Rest(s_pauseMs);
    }
    return false;
}

void CDrvFbAfterAdf::PassBaton()
{
    std::unique_lock turn(m_driver.TaskLock(), std::defer_lock);
    if (!WaitForTaskLock(&turn)) {
        return;
    }
    m_driver.ScanEnd();
    const EOSSTS status = m_driver.ScanBegin(DRV_SCANTYPE_SCAN, m_hasFeederImages);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("ScanBegin failed...%d", status);
    }
    turn.unlock();
    while (status != OS_STS_SUCCESS && m_driver.IsAskingUser() &&
           m_thread.GetCommand() == OS_THREADCMD_RUN) {
        // Wait until the user has closed the error message. The front end gets the status
        // afterwards.
        m_thread.Rest(s_pauseMs);
    }
    m_transitionStatus.store(status == OS_STS_SUCCESS      ? DEV_STS_SUCCESS
                             : status == OS_STS_DEVICEBUSY ? DEV_STS_BUSY
                                                           : DEV_STS_PAPERJAM);
    m_device.Events().Set(DEV_EVENT_IMAGEAVAILABLE); // makes the front end fetch the status
}
