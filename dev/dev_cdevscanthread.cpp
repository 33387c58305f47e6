// The scan thread: from the first sheet in the feeder to the last image.

#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

void CDevScan::Run()
{
    const DevCounts before = m_counts;
    OsTimeRecord start;
    std::ignore = COsTime::GetSystemTime(&start);
    CDbDatum* const index = m_parts.database.Find(DB_ID_PRINTERINDEX);
    m_printerIndex = index == nullptr ? 0 : m_parts.database.GetCurrentLong(index);

    Progress progress;
    EDEVSTS status = DEV_STS_SUCCESS;
    if (AwaitPaper(&status) && BeginDevice(&status)) {
        status = FetchImages(&progress);
    }
    Finish(status, progress, before, start);
}

bool CDevScan::IsToEnd() const
{
    return m_thread.GetCommand() != OS_THREADCMD_RUN || m_isStopRequested;
}

EDEVSTS CDevScan::Push(const DevRecord& a_record)
{
    if (a_record.status == DEV_STS_DISCONNECTED) {
        m_stopReason.store(DEV_STS_DISCONNECTED); // which the caller gets when the queue is empty
    }
    m_lastPushed.store(a_record.status);
    const auto& offer = m_parts.driver.offerRecord;
    if (offer && offer(a_record.status, a_record.text.c_str(), a_record.deviceText.c_str())) {
        OS_LOG_DEBUG("imgqueue: was processed driver assistant");
        return DEV_STS_SUCCESS;
    }
    return m_images.Push(a_record);
}

EDEVSTS CDevScan::Push(EDEVSTS a_status)
{
    DevRecord record;
    record.status = a_status;
    return Push(record);
}

void CDevScan::TellImage() const
{
    if (m_tellImage) {
        m_tellImage();
    }
}

// ---- Before the first sheet

// False when the scan has ended here. Nobody has scanned then, so the status is a success, unless
// the device has gone.
bool CDevScan::AwaitPaper(EDEVSTS* a_status)
{
    constexpr int step = 250;
    constexpr int longest = 10'000;
    if (!m_plan.isPreviewOfLast) {
        RefreshFeeder();
    }
    const auto end = [&](EDEVSTS a_reason) {
        OS_LOG_DEBUG("ScanThread: ends before the first sheet...%d", a_reason);
        *a_status = a_reason == DEV_STS_DISCONNECTED ? a_reason : DEV_STS_SUCCESS;
        std::ignore = Push(a_reason); // the queue is empty
        return false;
    };
    const bool isAwaited = !m_plan.isFromFlatbed && m_feeder == DB_ID_FEEDERLOADED_ENUM_FALSE;
    if (isAwaited) {
        m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_WAITPAPER, nullptr, longest / 1000);
    }
    for (int waited = 0; isAwaited && m_feeder == DB_ID_FEEDERLOADED_ENUM_FALSE; waited += step) {
        if (IsToEnd()) {
            break;
        }
        if (waited >= longest) {
            m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_CLEARINDICATOR);
            return end(DEV_STS_NOMEDIA);
        }
        if (!m_parts.events.IsOnline()) {
            return end(DEV_STS_DISCONNECTED);
        }
        std::ignore = m_thread.WaitForEvent(step); // whatever woke it, the loop looks
        RefreshFeeder();
    }
    if (isAwaited) {
        m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_CLEARINDICATOR);
    }
    return IsToEnd() ? end(m_stopReason) : true;
}

// Some models want to know when the device beside them scans.
void CDevScan::TellOther(bool a_isBeginning)
{
    CDatabase& database = m_parts.database;
    const bool isFeeder = m_plan.part == DB_ID_FIRMWARE_ENUM_ADF;
    const EDBCONFIGTARGET target = isFeeder ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    if (!m_parts.device.HasFlatbed() || !database.ConfigExists("model", DB_CONFIGTARGET_ADF) ||
        !database.ConfigEnumExists("usenotificationonly", "scanbegin", target)) {
        return;
    }
    const EDBID_FIRMWARE other = isFeeder ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
    std::ignore = a_isBeginning ? m_parts.device.ScanBeginOfOther(other)
                                : m_parts.device.ScanEnd(other, true); // it scans nothing
}

bool CDevScan::BeginDevice(EDEVSTS* a_status)
{
    TellOther(true);
    *a_status = m_parts.device.ScanBegin(m_plan.part, m_plan.cache);
    if (*a_status == DEV_STS_LAMPSWARMINGUP) {
        *a_status = AwaitLamps();
    }
    if (*a_status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("ScanThread: ScanBegin failed %d...", *a_status);
        std::ignore = Push(*a_status); // the queue is empty
        if (*a_status == DEV_STS_CANCEL) {
            *a_status = DEV_STS_SUCCESS;
        }
        return false;
    }
    m_parts.messages.Show(DEV_DLG_SCANNING, DEV_MSG_SCANSOURCE);
    if (m_plan.isOnDemand) {
        m_parts.events.Set(DEV_EVENT_IMAGEAVAILABLE);
    }
    return true;
}

// The device says for how long, and is asked again then.
EDEVSTS CDevScan::AwaitLamps()
{
    constexpr int shortest = 2; // seconds of which people are told
    const auto seconds = [&] {
        const auto time = static_cast<int32_t>(
            m_parts.database.ConfigGetNumber("lampwarmuptime", DB_CONFIGTARGET_COMMON));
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
        if (IsToEnd() || !m_parts.events.IsOnline()) {
            status = IsToEnd() ? m_stopReason.load() : DEV_STS_DISCONNECTED;
            std::ignore = m_parts.device.Do(m_plan.part, "scanrequeststop"); // it is over anyway
        } else if (!isWoken) {
            status = m_parts.device.ScanBegin(m_plan.part, m_plan.cache);
        }
    }
    if (isShown) {
        m_parts.messages.Show(DEV_DLG_POWERUP, DEV_MSG_CLEARINDICATOR);
    }
    return status;
}

// ---- Images

// Gives the status with which the scan ended.
EDEVSTS CDevScan::FetchImages(Progress* a_progress)
{
    constexpr size_t most = 80; // records that wait, so that there is always room for an end
    constexpr int whileFull = 100;
    constexpr int forever = -1;
    const auto stop = [&](EDEVSTS a_status) {
        std::ignore = m_parts.device.Do(m_plan.part, "scanrequeststop"); // it is over anyway
        std::ignore = Push(a_status);                                    // there is room
        TellImage();
        return a_status;
    };
    std::string report;
    while (true) {
        if (!m_parts.events.IsOnline()) {
            return stop(DEV_STS_DISCONNECTED);
        }
        if (m_thread.GetCommand() != OS_THREADCMD_RUN) {
            return stop(m_stopReason);
        }
        if (m_isStopRequested && !a_progress->isStopPassedOn) {
            a_progress->isStopPassedOn = true;
            const EDEVSTS status = m_parts.device.Do(m_plan.part, "scanrequeststop");
            if (status != DEV_STS_SUCCESS) {
                return stop(status);
            }
        }
        if (!DoRequests()) {
            return stop(DEV_STS_FAIL);
        }
        if (m_isAwaitingCaller && !m_isStopRequested) {
            std::ignore = m_thread.WaitForEvent(forever); // the loop looks what it was
            continue;
        }
        if (m_images.Count() >= most) {
            std::ignore = m_thread.WaitForEvent(whileFull); // the caller is slow
            continue;
        }
        const EDEVSTS status = m_parts.device.GetOutput(m_plan.part, &report);
        if (status == DEV_STS_NOIMAGEAVAILABLE) {
            std::ignore = m_thread.WaitForEvent(forever); // the device library calls
            continue;
        }
        if (!TakeOutput(status, report, a_progress)) {
            return m_lastPushed;
        }
    }
}

// What the caller has released, and what he has to say to the scanner.
bool CDevScan::DoRequests()
{
    CDevDevice& device = m_parts.device;
    for (DevRecord record; m_released.Pop(&record);) {
        std::ignore = device.ImageEnd(m_plan.part, record.text); // else it goes with the scan
    }
    for (DevRecord record; m_inputs.Pop(&record);) {
        if (device.DoXml(DB_ID_FIRMWARE_ENUM_ADF, record.text) != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("ScanThread: the scanner refused a message...");
            return false;
        }
    }
    return true;
}

// False ends the scan; the caller knows it then.
bool CDevScan::TakeOutput(EDEVSTS a_status, const std::string& a_report, Progress* a_progress)
{
    switch (a_status) {
    case DEV_STS_ENDOFSHEET:
        return EndSheet(a_progress);
    case DEV_STS_ENDOFJOB:
        EndJob();
        return false;
    case DEV_STS_SUCCESS:
    case DEV_STS_USERACTION:
    case DEV_STS_ECDOCUSTOMLEARNFAIL:
        if (a_report.find("<reportimage>") != a_report.npos) {
            return TakeImage(a_status, a_report, a_progress);
        }
        if (a_status == DEV_STS_USERACTION) {
            a_progress->sheet.hasQuestion = true;
            DeliverImage(a_status, a_report);
            return true;
        }
        break;
    default:
        break;
    }
    const EDEVSTS status = a_status == DEV_STS_SUCCESS ? DEV_STS_FAIL : a_status;
    OS_LOG_ERROR("ScanThread: error...%d", status);
    std::ignore = m_parts.device.Do(m_plan.part, "scanrequeststop"); // it is over anyway
    std::ignore = Push(status);                                      // there is room
    TellImage();
    return false;
}

bool CDevScan::EndSheet(Progress* a_progress)
{
    m_counts.pageImage = 1;
    if (!m_plan.isPreview && !a_progress->sheet.hasBaffle && !a_progress->sheet.hasQuestion) {
        ++m_counts.page;
        ++m_counts.pageSide;
    }
    if (!a_progress->sheet.hasImage && m_hasDiscardedBlank && a_progress->sheet.isParked) {
        OS_LOG_DEBUG("Found Parked sheet (ENDOFSHEET)");
        if (const EDEVSTS status = EjectParkedSheet(); status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to eject the parked sheet: %d", status);
            std::ignore = Push(status); // there is room
            TellImage();
            return false;
        }
    }
    a_progress->sheet = {};
    if (m_hasImage) {
        std::ignore = Push(DEV_STS_ENDOFSHEET); // there is room
        TellImage();
        m_isAwaitingCaller = m_plan.isOnDemand;
    }
    return true;
}

// A feeder that was empty from the start may have a flatbed beside it, on which the scan goes on.
void CDevScan::EndJob()
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) {
        return database.ConfigExists(a_key, DB_CONFIGTARGET_COMMON);
    };
    const bool isEither =
        database.IsIdSupported(DB_ID_PAPERSOURCE) &&
        database.GetCurrentLongFromId(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED;
    if (!m_hasImage && !m_plan.isPreview && isEither && !m_plan.isFromFlatbed &&
        (!has("paperdetectable") || has("prompttostart"))) {
        m_parts.events.ContinueOnFlatbed(true);
    }
    std::ignore = Push(DEV_STS_ENDOFJOB); // there is room
    TellImage();
}

// False ends the scan.
bool CDevScan::TakeImage(EDEVSTS a_status, const std::string& a_report, Progress* a_progress)
{
    a_progress->sheet.hasQuestion = a_status == DEV_STS_USERACTION;
    Count(a_report, a_progress);
    const auto element = [&](const char* a_name) { return OsXmlElement(a_report, a_name); };
    const bool isBaffle = element("imagetype") == "bafflebackground";
    const bool isToggle = m_plan.isToggling && element("patchdetected") == "true" &&
                          element("patchtype") == "patchtype4";
    a_progress->sheet.hasBaffle = a_progress->sheet.hasBaffle || isBaffle;
    const bool isQuestion = a_report.find("<useraction>") != a_report.npos;
    const bool isBlank = !isBaffle && !isToggle && !isQuestion && IsBlank(a_report);
    if (isBaffle || isToggle || isBlank) {
        OS_LOG_DEBUG("ScanThread: image end (%s)...", isBaffle   ? "baffle"
                                                      : isToggle ? "toggle"
                                                                 : "blank");
        m_hasDiscardedBlank = m_hasDiscardedBlank || isBlank;
        a_progress->sheet.isParked =
            a_progress->sheet.isParked || (isBlank && element("paperdestination") == "parked");
        std::ignore = m_parts.device.ImageEnd(m_plan.part, element("imagefilename"));
        return true;
    }
    DeliverImage(a_status, a_report);
    if (!m_plan.isPreview && !isQuestion) {
        ++m_counts.image;
        ++m_counts.pageImage;
        a_progress->sheet.hasImage = true;
        TellImage();
    }
    return true;
}

// The record of what was delivered comes first: a quick caller releases the image at once.
void CDevScan::DeliverImage(EDEVSTS a_status, const std::string& a_report)
{
    DevRecord record;
    if (a_report.find("<useraction>") == a_report.npos) {
        record.text = OsXmlElement(a_report, "imagefilename");
        std::ignore = m_delivered.Push(record); // else the image goes with the scan
    }
    record = {a_status,           a_report,         {}, m_counts.image, m_counts.page,
              m_counts.pageImage, m_counts.pageSide};
    m_hasImage = true;
    std::ignore = Push(record); // there is room
    OS_LOG_DEBUG("ScanThread: image end (success)...");
}

// Both images of a sheet tell of the same multifeed.
void CDevScan::Count(const std::string& a_report, Progress* a_progress)
{
    CDatabase& database = m_parts.database;
    if (const std::string index = OsXmlElement(a_report, "printerindex"); !index.empty()) {
        m_printerIndex = std::atoi(index.c_str());
    }
    const std::string stamps = OsXmlElement(a_report, "stampcount");
    if (!stamps.empty() && database.IsIdSupported(DB_ID_STAMPCOUNT)) {
        std::ignore = database.ForceCurrentLongFromId(DB_ID_STAMPCOUNT, std::atoi(stamps.c_str()));
    }
    if (!a_progress->sheet.hasMultifeed && OsXmlElement(a_report, "multifeed") == "true") {
        a_progress->sheet.hasMultifeed = true;
        ++a_progress->multifeeds;
    }
}

bool CDevScan::IsBlank(const std::string& a_report) const
{
    if (m_plan.isPreview) {
        return false;
    }
    const bool isRear = OsXmlElement(a_report, "cameratype") == "rear";
    const bool isBitonal = OsXmlElement(a_report, "imageformat") == "bw";
    const BlankRule& rule =
        m_plan.blank[isBitonal ? (isRear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT)
                               : (isRear ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT)];
    const bool isBySize = rule.mode == DB_ID_BLANKPAGEMODE_ENUM_SIZE;
    if (!isBySize && rule.mode != DB_ID_BLANKPAGEMODE_ENUM_CONTENT) {
        return false;
    }
    const std::string value = OsXmlElement(a_report, isBySize ? "imagesize" : "blankimagecontent");
    const long long limit = isBySize ? rule.size : rule.content;
    return !value.empty() && std::atoll(value.c_str()) <= limit;
}

// A blank image was thrown away, and its sheet waits to be told where to go.
EDEVSTS CDevScan::EjectParkedSheet()
{
    CDatabase& database = m_parts.database;
    CDbDatum* const datum = database.Find(DB_ID_PAPERDESTINATION);
    if (datum == nullptr) {
        return DEV_STS_SUCCESS;
    }
    const DbLookupEnum* const tray =
        database.LookupDbEnum(database.LookupGet(datum), database.GetCurrentLong(datum));
    if (tray == nullptr) {
        OS_LOG_SEVERE("pdblookupenumPaperDestination is NULL");
        return DEV_STS_FAIL;
    }
    return m_parts.device.PassThrough(DB_ID_FIRMWARE_ENUM_ADF, "appinput", [&](COsXmlTask& a_task) {
        a_task.AddArgument("sortapppaperdestination", tray->lexicon);
    });
}

// ---- The end

// The next sheet goes on where this one ended; where its digits don't suffice, from 0.
void CDevScan::StorePrinterIndex()
{
    CDatabase& database = m_parts.database;
    CDbDatum* const index = database.Find(DB_ID_PRINTERINDEX);
    if (index == nullptr) {
        return;
    }
    CDbDatum* const digits = database.Find(DB_ID_PRINTERINDEXDIGITS);
    const auto length = static_cast<int>(std::to_string(m_printerIndex).size());
    const bool fits = (digits == nullptr || length <= database.GetCurrentLong(digits)) &&
                      m_printerIndex <= database.RangeGetCurrentMax(index);
    std::ignore = database.ForceCurrentLong(index, fits ? m_printerIndex : 0); // no matter if not
}

static bool IsOtherError(EDEVSTS a_status)
{
    constexpr EDEVSTS none[] = {DEV_STS_SUCCESS,  DEV_STS_ENDOFJOB,       DEV_STS_NOIMAGEAVAILABLE,
                                DEV_STS_PAPERJAM, DEV_STS_DOUBLEDOCUMENT, DEV_STS_CANCEL,
                                DEV_STS_NOMEDIA};
    return std::ranges::find(none, a_status) == std::end(none);
}

void CDevScan::Finish(EDEVSTS a_status, const Progress& a_progress, const DevCounts& a_before,
                      const OsTimeRecord& a_start)
{
    const bool isOnline = m_parts.events.IsOnline();
    const EDEVSTS status = isOnline ? a_status : DEV_STS_DISCONNECTED;
    OS_LOG(OS_LOGFLAG_DATA, "Exiting thread... edevsts=%d", status);
    switch (status) {
    case DEV_STS_FAIL:
        m_parts.messages.SetLastError("Unknown Error");
        break;
    case DEV_STS_PAPERJAM:
        m_parts.messages.SetLastError("Paper Jam");
        m_parts.events.Set(DEV_EVENT_PAPERJAM);
        break;
    case DEV_STS_DOUBLEDOCUMENT:
        m_parts.messages.SetLastError("Multi-Page Paper Feed Detected");
        m_parts.events.Set(DEV_EVENT_MULTIFEED);
        break;
    default:
        break;
    }
    const bool isTold = status == DEV_STS_PAPERJAM || status == DEV_STS_DOUBLEDOCUMENT ||
                        (status == DEV_STS_ENDOFJOB && m_hasImage);
    if (!isTold) {
        m_parts.events.Set(DEV_EVENT_IMAGEAVAILABLE); // the caller fetches the status
    }
    if (isOnline && status == DEV_STS_DISCONNECTED) {
        m_parts.events.Set(DEV_EVENT_DEVICEOFFLINE); // which no callback has told
    }
    m_printerIndex += m_counts.image > a_before.image ? 1 : 0;
    StorePrinterIndex();

    CDatabase& database = m_parts.database;
    const bool isMultifeed = status == DEV_STS_DOUBLEDOCUMENT &&
                             database.GetCurrentLongFromId(DB_ID_MULTIFEEDRESPONSE) !=
                                 DB_ID_MULTIFEEDRESPONSE_ENUM_ENDOFJOBGENERATEIMAGE;
    const unsigned multifeeds = a_progress.multifeeds + (isMultifeed ? 1 : 0);
    m_parts.data.IncrementAccumulators(m_plan.part, multifeeds, status == DEV_STS_PAPERJAM,
                                       IsOtherError(status), &database);
    m_parts.data.CreateScanHistory(m_plan.part, &database, status, a_start, multifeeds,
                                   m_counts.image - a_before.image, m_counts.page - a_before.page);
}
