// Processes the output of the scanner in the scan thread: images, questions to the user, and the
// ends of sheets and of the scan.

#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

// Processes the device's reply to <getoutput>. Returns false if the scan is over. In this case, the
// last record in m_images contains the status with which the scan has ended.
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
            DeliverImage(a_status, a_report, a_report, a_progress);
            return true;
        }
        break;
    default:
        break;
    }
    const EDEVSTS status = a_status == DEV_STS_SUCCESS ? DEV_STS_FAIL : a_status;
    OS_LOG_ERROR("ScanThread: error...%d", status);
    // The scan ends even if this fails.
    std::ignore = m_parts.device.Do(m_plan.part, "scanrequeststop");
    Push(status);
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
            Push(status);
            TellImage();
            return false;
        }
    }
    a_progress->sheet = {};
    if (m_hasImage) {
        Push(DEV_STS_ENDOFSHEET);
        TellImage();
        m_isAwaitingCaller = m_plan.isOnDemand;
    }
    return true;
}

// Ends the scan. If the feeder was empty from the start, and the scan may also use the flatbed, the
// scan continues there.
void CDevScan::EndJob()
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) { return database.Config().Exists(a_key); };
    const bool isEither = DbAt(DB_ID_PAPERSOURCE).Number() == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED;
    const bool isContinuing = !m_hasImage && !m_plan.isPreview && isEither && m_plan.isFromFeeder &&
                              (!has("paperdetectable") || has("prompttostart"));
    // The scan of the flatbed must begin before GetOutput can return DEV_STS_ENDOFJOB.
    if (isContinuing) {
        m_parts.events.ContinueOnFlatbed(true);
        TellImage();
    }
    Push(DEV_STS_ENDOFJOB);
    if (!isContinuing) {
        TellImage();
    }
}

// Processes an image of the scanner. Returns false if the scan is over.
bool CDevScan::TakeImage(EDEVSTS a_status, const std::string& a_report, Progress* a_progress)
{
    a_progress->sheet.hasQuestion = a_status == DEV_STS_USERACTION;
    Count(a_report, a_progress);
    if (m_plan.isWithMirel) {
        return PassImage(a_status, a_report, a_progress);
    }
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
    a_progress->images += m_plan.isPreview || isQuestion ? 0 : 1;
    DeliverImage(a_status, a_report, a_report, a_progress);
    return true;
}

// Queues an image for GetOutput. a_report is the report of the scanner's image. a_image is either
// the same report, or that of an image that the imaging component has created from the scanner's
// image.
//
// The image is added to m_delivered before it is queued, because the caller may release it as soon
// as it is in the queue.
void CDevScan::DeliverImage(EDEVSTS a_status, const std::string& a_image,
                            const std::string& a_report, Progress* a_progress)
{
    const bool isQuestion =
        a_status == DEV_STS_USERACTION || a_report.find("<useraction>") != a_report.npos;
    if (!isQuestion) {
        DevRecord release;
        release.text = OsXmlElement(a_image, "imagefilename");
        release.isOfMirel = release.text != OsXmlElement(a_report, "imagefilename");
        // If this fails, the image is released when the scan ends.
        std::ignore = m_delivered.Push(release);
    }
    m_hasImage = true;
    Push({a_status, a_image, isQuestion ? a_report : "", m_counts.image, m_counts.page,
          m_counts.pageImage, m_counts.pageSide});
    OS_LOG_DEBUG("ScanThread: image end (success)...");
    if (!m_plan.isPreview && !isQuestion) {
        ++m_counts.image;
        ++m_counts.pageImage;
        a_progress->sheet.hasImage = true;
        TellImage();
    }
}

// Stores the counts that the report of an image contains. All images of a sheet report the same
// multifeed, so it is only counted once.
void CDevScan::Count(const std::string& a_report, Progress* a_progress)
{
    CDatabase& database = m_parts.database;
    if (const std::string index = OsXmlElement(a_report, "printerindex"); !index.empty()) {
        m_printerIndex = std::atoi(index.c_str());
    }
    const std::string stamps = OsXmlElement(a_report, "stampcount");
    if (!stamps.empty() && database.IsIdSupported(DB_ID_STAMPCOUNT)) {
        DbAt(DB_ID_STAMPCOUNT).Force(std::atoi(stamps.c_str()));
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
    char* end = nullptr;
    const long long number = std::strtoll(value.c_str(), &end, 10);
    // The value can also be "unknown", a dash or a negative number.
    const bool isKnown = end != value.c_str() && *end == '\0' && number >= 0;
    return isKnown && number <= (isBySize ? rule.size : rule.content);
}

// Ejects a sheet whose image was discarded because it was blank. The sheet waits in the scanner
// until its output tray is chosen.
EDEVSTS CDevScan::EjectParkedSheet()
{
    const DbSetting datum = DbAt(DB_ID_PAPERDESTINATION);
    if (!datum) {
        return DEV_STS_SUCCESS;
    }
    const DbLookupEnum* const tray = datum.Word(datum.Number());
    if (tray == nullptr) {
        OS_LOG_SEVERE("pdblookupenumPaperDestination is NULL");
        return DEV_STS_FAIL;
    }
    return m_parts.device.PassThrough(DB_ID_FIRMWARE_ENUM_ADF, "appinput", [&](COsXmlTask& a_task) {
        a_task.AddArgument("sortapppaperdestination", tray->lexicon);
    });
}
