// The scan thread: waits for paper, starts the scan in the scanner, and fetches the images.

#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"

void CDevScan::Run()
{
    const DevImageNumbers before = m_imageNumbers;
    const OsTimeRecord start = OsSystemTime();
    const DbSetting index = DbGetSetting(DB_ID_PRINTERINDEX);
    m_printerIndex = index.GetNumber();

    Progress progress;
    EDEVSTS status = DEV_STS_SUCCESS;
    if (WaitForPaper(&status) && BeginScanInDevice(&status)) {
        status = FetchImages(&progress);
    }
    FinishScan(status, progress, before, start);
}

bool CDevScan::IsEndRequested() const
{
    return m_thread.GetCommand() != OS_THREADCMD_RUN || m_isStopRequested;
}

void CDevScan::Push(const DevScanRecord& a_record)
{
    if (a_record.status == DEV_STS_DISCONNECTED) {
        m_stopReason.store(DEV_STS_DISCONNECTED); // GetOutput returns this status after all images
        // The device library may return this status without calling the callback for a lost
        // connection. So notify the front end here.
        m_parts.events.QueueDeviceLostEvent();
    }
    m_lastPushedStatus.store(a_record.status);
    const auto& processRecord = m_parts.driver.processRecord;
    if (processRecord &&
        processRecord(a_record.status, a_record.text.c_str(), a_record.deviceReport.c_str())) {
        OS_LOG_DEBUG("imgqueue: was processed driver assistant");
        return;
    }
    std::ignore = m_output.Push(a_record); // has space, because FetchImages waits for it
}

void CDevScan::Push(EDEVSTS a_status)
{
    DevScanRecord record;
    record.status = a_status;
    Push(record);
}

void CDevScan::NotifyFrontEndOfOutput() const
{
    if (m_notifyOutput) {
        m_notifyOutput();
    }
}

// ---- Before the first sheet

// Waits up to 10 seconds for paper in the feeder. Returns false if the scan ends here. In this
// case, a_endStatus is DEV_STS_DISCONNECTED if the device was disconnected, and otherwise
// DEV_STS_SUCCESS.
bool CDevScan::WaitForPaper(EDEVSTS* a_endStatus)
{
    constexpr int step = 250;
    constexpr std::chrono::seconds timeout(10);
    const auto last = std::chrono::steady_clock::now() + timeout;
    if (!m_options.isPreviewOfLastSheet) {
        QueryFeederLoaded();
    }
    const auto end = [&](EDEVSTS a_reason) {
        OS_LOG_DEBUG("ScanThread: ends before the first sheet...%d", a_reason);
        *a_endStatus = a_reason == DEV_STS_DISCONNECTED ? a_reason : DEV_STS_SUCCESS;
        Push(a_reason);
        return false;
    };
    // A preview of the last scanned sheet needs no paper.
    const bool isAwaited = m_options.isFromFeeder && !m_options.isPreviewOfLastSheet &&
                           m_feederLoaded == DB_ID_FEEDERLOADED_ENUM_FALSE;
    if (isAwaited) {
        m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_WAITPAPER, nullptr, timeout.count());
    }
    while (isAwaited && m_feederLoaded == DB_ID_FEEDERLOADED_ENUM_FALSE && !IsEndRequested()) {
        if (std::chrono::steady_clock::now() >= last) {
            m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_CLEARINDICATOR);
            return end(DEV_STS_NOMEDIA);
        }
        if (!m_parts.events.IsOnline()) {
            return end(DEV_STS_DISCONNECTED);
        }
        m_thread.Rest(step); // the loop checks why the thread was woken
        QueryFeederLoaded();
    }
    if (isAwaited) {
        m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_CLEARINDICATOR);
    }
    return IsEndRequested() ? end(m_stopReason) : true;
}

// Notifies the scanner's other device that a scan begins or ends. Only some models require this.
void CDevScan::NotifyOtherDeviceOfScan(bool a_isScanBeginning)
{
    CDatabase& database = m_parts.database;
    const bool isFeeder = m_options.part == DB_ID_FIRMWARE_ENUM_ADF;
    const EDBCONFIGTARGET target = isFeeder ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    if (!m_parts.device.HasFlatbed() || !database.Config().Exists("model", DB_CONFIGTARGET_ADF) ||
        !database.Config().EnumExists("usenotificationonly", "scanbegin", target)) {
        return;
    }
    const EDBID_FIRMWARE other = isFeeder ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
    // The result is ignored, because the scan doesn't depend on the other device.
    std::ignore = a_isScanBeginning ? m_parts.device.AnnounceScanOfOtherDevice(other)
                                    : m_parts.device.ScanEnd(other);
}

bool CDevScan::BeginScanInDevice(EDEVSTS* a_status)
{
    NotifyOtherDeviceOfScan(true);
    *a_status = m_parts.device.ScanBegin(m_options.part, m_options.cache);
    if (*a_status == DEV_STS_LAMPSWARMINGUP) {
        *a_status = WaitForLampsAndBegin();
    }
    if (*a_status == DEV_STS_SUCCESS && m_options.usesMirel) {
        *a_status = m_parts.mirel.ScanBegin(m_options.part, m_options.cache);
        if (*a_status != DEV_STS_SUCCESS) {
            // The scan ends even if this fails.
            std::ignore = m_parts.device.SendCommand(m_options.part, "scanrequeststop");
        }
    }
    if (*a_status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("ScanThread: ScanBegin failed %d...", *a_status);
        Push(*a_status);
        if (*a_status == DEV_STS_CANCEL) {
            *a_status = DEV_STS_SUCCESS;
        }
        return false;
    }
    m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_SCANSOURCE);
    if (m_options.isOnDemand) {
        m_parts.events.Set(DEV_EVENT_IMAGEAVAILABLE);
    }
    return true;
}

// Waits until the lamps are warm, then tries again to start the scan. The device has reported how
// long the lamps need.
EDEVSTS CDevScan::WaitForLampsAndBegin()
{
    constexpr int shortest = 2; // seconds; shorter times aren't shown to the user
    const auto seconds = [&] {
        const auto time =
            static_cast<int32_t>(m_parts.database.Config().GetNumber("lampwarmuptime"));
        return std::max(std::abs(time), 1);
    };
    m_parts.events.Set(DEV_EVENT_LAMPSWARMING, std::to_string(seconds()));
    bool isShown = false;
    EDEVSTS status = DEV_STS_LAMPSWARMINGUP;
    while (status == DEV_STS_LAMPSWARMINGUP) {
        if (!isShown && seconds() > shortest) {
            m_parts.messages.Show(DEV_DLG_POWERUP, DEV_MSG_WARMUP, nullptr, seconds());
            isShown = true;
        }
        const bool isWoken = m_thread.WaitForEvent(seconds() * 1000) == OS_STS_SUCCESS;
        if (IsEndRequested() || !m_parts.events.IsOnline()) {
            status = IsEndRequested() ? m_stopReason.load() : DEV_STS_DISCONNECTED;
            // The scan ends even if this fails.
            std::ignore = m_parts.device.SendCommand(m_options.part, "scanrequeststop");
        } else if (!isWoken) {
            status = m_parts.device.ScanBegin(m_options.part, m_options.cache);
        }
    }
    if (isShown) {
        m_parts.messages.Show(DEV_DLG_POWERUP, DEV_MSG_CLEARINDICATOR);
    }
    return status;
}

// ---- Images

// Fetches the images until the scan ends. Returns the status for FinishScan.
EDEVSTS CDevScan::FetchImages(Progress* a_progress)
{
    constexpr int whileFull = 100;
    constexpr int forever = -1;
    const auto stop = [&](EDEVSTS a_status) {
        // The scan ends even if this fails.
        std::ignore = m_parts.device.SendCommand(m_options.part, "scanrequeststop");
        Push(a_status);
        NotifyFrontEndOfOutput();
        return a_status;
    };
    std::string report;
    EDEVSTS last = DEV_STS_SUCCESS; // the last status that the scanner has returned
    while (true) {
        if (!m_parts.events.IsOnline()) {
            return stop(DEV_STS_DISCONNECTED);
        }
        if (m_thread.GetCommand() != OS_THREADCMD_RUN) {
            // Ignore the status that stop() returns: the scan was halted on request, so the scanner
            // hasn't failed.
            std::ignore = stop(m_stopReason);
            return last;
        }
        if (m_isStopRequested && !a_progress->isStopSent) {
            a_progress->isStopSent = true;
            const EDEVSTS status = m_parts.device.SendCommand(m_options.part, "scanrequeststop");
            if (status != DEV_STS_SUCCESS) {
                return stop(status);
            }
        }
        if (!SendQueuedTasksToScanner()) {
            return stop(DEV_STS_FAIL);
        }
        if (m_isWaitingForCaller && !m_isStopRequested) {
            m_thread.Rest(forever); // GetOutput wakes the thread
            continue;
        }
        if (IsOutputQueueFull()) {
            m_thread.Rest(whileFull);
            continue;
        }
        m_isWaitingForScanner = true;
        const EDEVSTS status = m_parts.device.GetOutput(m_options.part, &report);
        if (status == DEV_STS_NOIMAGEAVAILABLE) {
            m_thread.Rest(forever); // OnImageAvailable wakes the thread
            continue;
        }
        m_isWaitingForScanner = false;
        if (!ProcessOutput(status, report, a_progress)) {
            return m_lastPushedStatus;
        }
        last = status == DEV_STS_ENDOFSHEET ? DEV_STS_SUCCESS : status;
    }
}

// Tells the scanner and the imaging component which images were released, and sends the queued
// messages to the scanner. Returns false if the scanner refuses a message.
bool CDevScan::SendQueuedTasksToScanner()
{
    CDevDevice& device = m_parts.device;
    for (DevScanRecord record; m_releasedImages.Pop(&record);) {
        if (record.isFromMirel) {
            m_parts.mirel.ImageEnd(m_options.part, record.text);
        } else {
            // If this fails, the image is released when the scan ends.
            std::ignore = device.ImageEnd(m_options.part, record.text);
        }
    }
    for (DevScanRecord record; m_scannerMessages.Pop(&record);) {
        if (device.SendTaskWithContent(DB_ID_FIRMWARE_ENUM_ADF, record.text) != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("ScanThread: the scanner refused a message...");
            return false;
        }
    }
    return true;
}

// ---- End of the scan

// Stores the number that will be printed on the next sheet. If this number is too large, stores 0.
void CDevScan::StoreNextPrintedNumber()
{
    const DbSetting index = DbGetSetting(DB_ID_PRINTERINDEX);
    if (!index) {
        return;
    }
    const DbSetting digits = DbGetSetting(DB_ID_PRINTERINDEXDIGITS);
    const auto length = static_cast<int>(std::to_string(m_printerIndex).size());
    const bool fits =
        (!digits || length <= digits.GetNumber()) && m_printerIndex <= index.GetLimits().max;
    // Store the number like one that the scanner has reported. If the user then cancels the
    // settings window, the old number isn't restored, so no number is printed twice.
    const DpFromScannerScope exchange;
    index.SetFromScanner(fits ? m_printerIndex : 0);
}

static bool IsErrorUnrelatedToFeeding(EDEVSTS a_status)
{
    constexpr EDEVSTS none[] = {DEV_STS_SUCCESS,  DEV_STS_ENDOFJOB,       DEV_STS_NOIMAGEAVAILABLE,
                                DEV_STS_PAPERJAM, DEV_STS_DOUBLEDOCUMENT, DEV_STS_CANCEL,
                                DEV_STS_NOMEDIA};
    return std::ranges::find(none, a_status) == std::end(none);
}

void CDevScan::NotifyFrontEndOfScanEnd(EDEVSTS a_status)
{
    switch (a_status) {
    case DEV_STS_PAPERJAM:
        m_parts.messages.SetLastError("Paper Jam");
        return m_parts.events.Set(DEV_EVENT_PAPERJAM);
    case DEV_STS_DOUBLEDOCUMENT:
        m_parts.messages.SetLastError("Multi-Page Paper Feed Detected");
        return m_parts.events.Set(DEV_EVENT_MULTIFEED);
    case DEV_STS_FAIL:
        m_parts.messages.SetLastError("Unknown Error");
        break;
    default:
        break;
    }
    if (a_status != DEV_STS_ENDOFJOB || !m_hasDeliveredImage) {
        m_parts.events.Set(DEV_EVENT_IMAGEAVAILABLE); // the front end then fetches the status
    }
}

void CDevScan::FinishScan(EDEVSTS a_status, const Progress& a_progress,
                          const DevImageNumbers& a_firstNumbers, const OsTimeRecord& a_startTime)
{
    const EDEVSTS status = m_parts.events.IsOnline() ? a_status : DEV_STS_DISCONNECTED;
    OS_LOG(OS_LOGFLAG_DATA, "Exiting thread... edevsts=%d", status);
    NotifyFrontEndOfScanEnd(status);
    if (m_options.usesMirel) {
        NotifyFrontEndOfOutput();
    }
    m_printerIndex += a_progress.images > 0 ? 1 : 0;
    StoreNextPrintedNumber();

    const bool isMultifeed =
        status == DEV_STS_DOUBLEDOCUMENT && DbGetSetting(DB_ID_MULTIFEEDRESPONSE).GetNumber() !=
                                                DB_ID_MULTIFEEDRESPONSE_ENUM_ENDOFJOBGENERATEIMAGE;
    const unsigned multifeeds = a_progress.multifeeds + (isMultifeed ? 1 : 0);
    m_parts.data.SaveScanResult(
        m_options.part, m_parts.database,
        {.status = status,
         .start = a_startTime,
         .images = static_cast<unsigned>(a_progress.images),
         .sheets = static_cast<unsigned>(m_imageNumbers.page - a_firstNumbers.page),
         .multifeeds = multifeeds,
         .isPaperJam = status == DEV_STS_PAPERJAM,
         .isOtherError = IsErrorUnrelatedToFeeding(status)});
}
