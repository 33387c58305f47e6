// Returns images to the caller, releases them, and ends the scan.

#include <algorithm>
#include <strings.h>

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/image/os_cosimage.h"

using namespace std::chrono_literals;

// ---- Images

// Waits a short time for the next image. Callers that get no image usually pause before they try
// again, and these pauses would slow down a fast scanner.
EDEVSTS CDevScan::GetOutput(DevScanOutput* a_output)
{
    constexpr auto timeout = 20ms;
    *a_output = {};
    if (m_nextImage) {
        return ReturnNextImage(a_output);
    }
    bool hasWaited = false;
    for (DevScanRecord record;;) {
        const DevSheetEnd sheet = CheckIfNextImageEndsSheet();
        if (sheet == DevSheetEnd::UNDECIDED) {
            return DEV_STS_NOIMAGEAVAILABLE;
        }
        if (sheet == DevSheetEnd::EMPTY || !m_output.Pop(&record)) {
            const EDEVSTS status = GetStatusForEmptyQueue();
            if (status != DEV_STS_NOIMAGEAVAILABLE || hasWaited ||
                !m_output.WaitForRecord(timeout)) {
                return status;
            }
            hasWaited = true;
            continue;
        }
        switch (record.status) {
        case DEV_STS_SUCCESS:
            m_nextImage = {std::move(record), sheet};
            return ReturnNextImage(a_output);
        case DEV_STS_USERINPUT:
            a_output->text = std::move(record.text);
            return DEV_STS_USERINPUT;
        case DEV_STS_DISCONNECTED: // GetStatusForEmptyQueue returns this status after all images
        case DEV_STS_ENDOFOUTPUT:
        case DEV_STS_BLANKIMAGE:
            break;
        case DEV_STS_ENDOFSHEET:
            if (m_options.returnsEndOfSheet) {
                return DEV_STS_ENDOFSHEET;
            }
            break;
        default:
            OS_LOG_DEBUG("Getoutput: %d", record.status);
            return record.status;
        }
    }
}

// Returns whether the first image in m_output must be marked as the last one of its sheet. Usually,
// only a later record in m_output shows this.
DevSheetEnd CDevScan::CheckIfNextImageEndsSheet()
{
    const bool isOver = m_thread.GetState() != OS_THREADSTATE_RUNNING; // no more records follow
    const DevSheetEnd sheet = CheckIfQueuedImageEndsSheet();
    if (sheet != DevSheetEnd::UNDECIDED || isOver) {
        m_undecidedSince = {};
        m_hasReducedStorage = m_hasReducedStorage && sheet != DevSheetEnd::ENDS;
        return sheet == DevSheetEnd::UNDECIDED ? DevSheetEnd::NOTHINGTOMARK : sheet;
    }
    const auto isOfScanner = [](const DevScanRecord& a_image) { return !a_image.isFromMirel; };
    const size_t held = m_unreleasedImages.Count(isOfScanner) + m_releasedImages.Count(isOfScanner);
    const auto isLast = [&] {
        const std::string window = OsXmlReadElement(m_output.GetFirstRecordText(), "windowid");
        return std::ranges::count(m_options.lastWindows, window) != 0;
    };
    // If isFull is true, the scanner can't store another image. It may then wait until an image is
    // released before it reports the end of the sheet.
    const bool isFull = m_hasReducedStorage || held >= static_cast<size_t>(m_options.cache);
    if (isFull && isLast()) {
        return DevSheetEnd::ENDS;
    }
    const auto now = std::chrono::steady_clock::now();
    if (m_undecidedSince == std::chrono::steady_clock::time_point() || !m_isWaitingForScanner) {
        m_undecidedSince = now;
    }
    // Give the scanner some time to report whether this image is the last one of its sheet.
    if (now < m_undecidedSince + (isFull ? 300ms : 5000ms)) {
        return sheet;
    }
    m_undecidedSince = {};
    m_hasReducedStorage = m_hasReducedStorage || !isFull;
    return isLast() ? DevSheetEnd::ENDS : DevSheetEnd::NOTHINGTOMARK;
}

// Returns the image in m_nextImage. So that the image isn't lost, it stays in m_nextImage until all
// steps that can fail are complete.
EDEVSTS CDevScan::ReturnNextImage(DevScanOutput* a_output)
{
    const auto& [record, sheet] = *m_nextImage;
    constexpr std::string_view goesOn = "<endofsheet>false</endofsheet>";
    constexpr std::string_view ends = "<endofsheet>true</endofsheet>";
    std::string report = OsXmlReadElement(record.text, "reportimage");
    const size_t mark = sheet == DevSheetEnd::ENDS ? report.find(goesOn) : report.npos;
    if (mark != report.npos) {
        report.replace(mark, goesOn.size(), ends);
    }

    CDatabase& database = m_parts.database;
    const bool isRear = OsXmlReadElement(report, "cameratype") == "rear";
    const auto label = [&](const char* a_name) { return database.LabelGet(a_name, "???"); };
    const std::string page = label("page") + " " + std::to_string(record.imageCount);
    const std::string side = label("sheet") + " " + std::to_string(record.pageCount) + " : " +
                             label(isRear ? "images_back" : "images_front");
    SaveImage(report);
    {
        const OsGuard guard(m_statisticsLock);
        m_statistics = {m_statistics.images + 1, page, side};
    }
    *a_output = {std::move(report), record.imageCount, record.pageCount, record.pageImageCount};
    m_remainingImages -= m_remainingImages > 0 ? 1 : 0;
    m_nextImage.reset();
    return DEV_STS_SUCCESS;
}

void CDevScan::SaveImage(const std::string& a_imageReport)
{
    if (m_savedImage == nullptr) {
        return;
    }
    char name[g_osPathSize] = ""; // remains empty if the id is too long
    COsFile::GetSafeFileName(name, sizeof name, OsXmlReadElement(a_imageReport, "imageid").c_str());
    // Failures are logged.
    std::ignore = m_savedImage->Create((m_savedImagePath + name).c_str(), a_imageReport.c_str());
    std::ignore = m_savedImage->Close();
}

// Returns the status for GetOutput, which has found m_output empty. The scan is only over if
// m_output is still empty, because the scan thread may have added a record in the meantime.
EDEVSTS CDevScan::GetStatusForEmptyQueue()
{
    if (m_stopReason == DEV_STS_DISCONNECTED || !m_parts.events.IsOnline()) {
        return DEV_STS_DISCONNECTED;
    }
    if (m_thread.GetState() != OS_THREADSTATE_RUNNING && m_output.Count() == 0) {
        const EDEVSTS last = m_lastPushedStatus;
        // The scan is over, so don't return a status after which the caller would continue.
        const bool isEnd = last != DEV_STS_SUCCESS && last != DEV_STS_ENDOFSHEET &&
                           last != DEV_STS_BUSY && last != DEV_STS_NOIMAGEAVAILABLE;
        return isEnd ? last : DEV_STS_FAIL;
    }
    if (m_isWaitingForCaller.exchange(false)) {
        WakeThread(); // the scan thread then feeds the next sheet
    }
    return DEV_STS_NOIMAGEAVAILABLE;
}

// Tells the scan thread to release the image, and returns immediately.
void CDevScan::ImageEnd(std::string_view a_image)
{
    const bool isReport = a_image.find("<imagefilename>") != a_image.npos;
    const std::string name =
        isReport ? OsXmlReadElement(a_image, "imagefilename") : std::string(a_image);
    OS_LOG_DEBUG("imgqueue: ImageEnd(%s)", name.c_str());
    DevScanRecord record;
    if (!m_unreleasedImages.Pop(&record)) {
        return;
    }
    if (strcasecmp(name.c_str(), record.text.c_str()) != 0) {
        OS_LOG_SEVERE("imgqueue: User called imageend for the wrong image...<%s> <%s>",
                      name.c_str(), record.text.c_str());
    }
    // If this fails, the image is released when the scan ends.
    std::ignore = m_releasedImages.Push(record);
    WakeThread();
}

// ---- Other records

static DevScanRecord CreateRecord(EDEVSTS a_status, const char* a_text)
{
    DevScanRecord record;
    record.status = a_status;
    record.text = OsStrOrDefault(a_text);
    record.deviceReport = record.text;
    return record;
}

EDEVSTS CDevScan::QueueOutput(EDEVSTS a_status, const char* a_text)
{
    const EDEVSTS result = m_output.Push(CreateRecord(a_status, a_text));
    if (a_status == DEV_STS_USERINPUT) {
        m_parts.events.Set(DEV_EVENT_IMAGEAVAILABLE);
    }
    return result;
}

EDEVSTS CDevScan::ReleaseDiscardedImage(EDEVSTS a_status, const char* a_fileName)
{
    DevScanRecord record = CreateRecord(a_status, a_fileName);
    record.isFromMirel = m_options.usesMirel && a_status == DEV_STS_SUCCESS;
    const EDEVSTS result = m_releasedImages.Push(record);
    WakeThread();
    m_parts.events.Set(DEV_EVENT_IMAGEAVAILABLE);
    return result;
}

EDEVSTS CDevScan::SendUserAnswerToScanner(const char* a_taskContent)
{
    const EDEVSTS result = m_scannerMessages.Push(CreateRecord(DEV_STS_SUCCESS, a_taskContent));
    WakeThread();
    return result;
}

// ---- End of the scan

EDEVSTS CDevScan::RequestStop(EDEVSTOPACTION a_action)
{
    if (!m_isScanning) {
        return DEV_STS_CANCEL;
    }
    switch (a_action) {
    case DEV_STOPACTION_DEVICE:
        // The scan thread sends the request, because the scanner may take long to reply.
        m_isStopRequested = true;
        WakeThread();
        return DEV_STS_SUCCESS;
    case DEV_STOPACTION_HALT:
    case DEV_STOPACTION_DISCONNECTED:
        m_stopReason.store(a_action == DEV_STOPACTION_HALT ? DEV_STS_CANCEL : DEV_STS_DISCONNECTED);
        m_thread.Halt();
        return DEV_STS_SUCCESS;
    default:
        OS_LOG_SEVERE("Unrecognized a_escnstopaction...%d", a_action);
        return DEV_STS_BADARG;
    }
}

void CDevScan::End()
{
    constexpr int timeout = 30'000; // milliseconds; then the thread is cancelled
    const bool hasRun = m_isScanning;
    if (hasRun) {
        m_parts.device.EndThreadOrAbandonLibrary(&m_thread, timeout);
        m_parts.mirel.EndHangingComponents(m_thread);
        NotifyOtherDeviceOfScan(false);
    }
    m_isScanning = false;
    std::ignore = m_parts.device.ScanEnd(m_options.part); // the scan is over in any case
    if (m_options.usesMirel) {
        m_parts.mirel.ScanEnd(m_options.part, hasRun);
    }
    m_remainingImages = 0;
    for (CImgQueue* const queue :
         {&m_output, &m_unreleasedImages, &m_releasedImages, &m_scannerMessages}) {
        queue->ResetAll();
    }
    if (hasRun) {
        m_parts.session.ReadSheetCounters();
        m_parts.data.UpdateDeviceXml(m_options.part, m_parts.database, m_parts.session);
    }
}

// ---- Paper

int CDevScan::QueryFeederLoaded()
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) { return database.Config().Exists(a_key); };
    const bool isPrompted = m_isScanning && !m_hasDeliveredImage && has("prompttostart");
    const DbSetting start = DbGetSetting(DB_ID_TRANSPORTAUTOSTART);
    const bool isManual = start && start.GetNumber() == DB_ID_TRANSPORTAUTOSTART_ENUM_FALSE;
    int feeder = DB_ID_FEEDERLOADED_ENUM_TRUE; // returned if the state is unknown
    if (has("paperdetectable") && !isPrompted && !isManual) {
        feeder = m_parts.device.IsFeederLoaded();
    }
    m_feederLoaded = feeder;
    return feeder;
}

int CDevScan::IsFeederLoaded(bool a_isPreview)
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) { return database.Config().Exists(a_key); };
    if (!database.Config().EnumExists("papersource", "adf") ||
        m_parts.events.ExchangeIsContinuingOnFlatbed(false)) {
        return DB_ID_FEEDERLOADED_ENUM_FALSE;
    }
    const bool isPrompted = m_isScanning && !m_hasDeliveredImage && has("prompttostart");
    if (has("paperdetectable") && !isPrompted &&
        COsCfg::GetLong(OS_CFGTAG_FORCE_FEEDER_LOADED, 1)) {
        return std::max<int>(QueryFeederLoaded(), DB_ID_FEEDERLOADED_ENUM_FALSE);
    }
    // Guess whether the feeder is loaded, without asking the scanner.
    constexpr int isReady = 5; // TWAIN's state 5: the data source is enabled
    return g_poslog->GetDsState() == isReady && !m_isScanning && !a_isPreview
               ? DB_ID_FEEDERLOADED_ENUM_FALSE
               : DB_ID_FEEDERLOADED_ENUM_TRUE;
}
