// What the scan thread does with each thing that the scanner delivers.

#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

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
            DeliverImage(a_status, a_report, a_report, a_progress);
            return true;
        }
        break;
    default:
        break;
    }
    const EDEVSTS status = a_status == DEV_STS_SUCCESS ? DEV_STS_FAIL : a_status;
    OS_LOG_ERROR("ScanThread: error...%d", status);
    std::ignore = m_parts.device.Do(m_plan.part, "scanrequeststop"); // it is over anyway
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

// A feeder that was empty from the start may have a flatbed beside it, on which the scan goes on.
void CDevScan::EndJob()
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) { return database.Config().Exists(a_key); };
    const bool isEither = DbAt(DB_ID_PAPERSOURCE).Number() == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED;
    const bool isContinuing = !m_hasImage && !m_plan.isPreview && isEither && m_plan.isFromFeeder &&
                              (!has("paperdetectable") || has("prompttostart"));
    if (isContinuing) { // nobody hears of an end before that is under way
        m_parts.events.ContinueOnFlatbed(true);
        TellImage();
    }
    Push(DEV_STS_ENDOFJOB);
    if (!isContinuing) {
        TellImage();
    }
}

// False ends the scan.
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

// The image is the scanner's own, or one that the imaging component has made of it. The record of
// what was delivered comes first: a quick caller releases the image at once.
void CDevScan::DeliverImage(EDEVSTS a_status, const std::string& a_image,
                            const std::string& a_report, Progress* a_progress)
{
    const bool isQuestion =
        a_status == DEV_STS_USERACTION || a_report.find("<useraction>") != a_report.npos;
    if (!isQuestion) {
        DevRecord release;
        release.text = OsXmlElement(a_image, "imagefilename");
        release.isOfMirel = release.text != OsXmlElement(a_report, "imagefilename");
        std::ignore = m_delivered.Push(release); // else the image goes with the scan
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

// Both images of a sheet tell of the same multifeed.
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
    // And not "unknown", a dash or less than nothing.
    const bool isKnown = end != value.c_str() && *end == '\0' && number >= 0;
    return isKnown && number <= (isBySize ? rule.size : rule.content);
}

// A blank image was thrown away, and its sheet waits to be told where to go.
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
