// Processes the output of the scanner in the scan thread: images, questions to the user, and the
// ends of sheets and of the scan.

#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

// Processes the device's reply to <getoutput>. Returns false if the scan is over.
bool CDevScan::ProcessOutput(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                             Progress* a_progress)
{
    switch (a_deviceStatus) {
    case DEV_STS_ENDOFSHEET:
        return ProcessSheetEnd(a_progress);
    case DEV_STS_ENDOFJOB:
        EndScanOrContinueOnFlatbed();
        return false;
    case DEV_STS_SUCCESS:
    case DEV_STS_USERACTION:
    case DEV_STS_ECDOCUSTOMLEARNFAIL:
        if (a_deviceReport.find("<reportimage>") != a_deviceReport.npos) {
            return ProcessImage(a_deviceStatus, a_deviceReport, a_progress);
        }
        if (a_deviceStatus == DEV_STS_USERACTION) {
            a_progress->sheet.hasQuestion = true;
            QueueImage(a_deviceStatus, a_deviceReport, a_deviceReport, a_progress);
            return true;
        }
        break;
    default:
        break;
    }
    const EDEVSTS status = a_deviceStatus == DEV_STS_SUCCESS ? DEV_STS_FAIL : a_deviceStatus;
    OS_LOG_ERROR("ScanThread: error...%d", status);
    // The scan ends even if this fails.
    std::ignore = m_parts.device.SendCommand(m_options.part, "scanrequeststop");
    Push(status);
    NotifyFrontEndOfOutput();
    return false;
}

bool CDevScan::ProcessSheetEnd(Progress* a_progress)
{
    m_imageNumbers.imageOnSheet = 1;
    if (!m_options.isPreview && !a_progress->sheet.hasBackgroundImage &&
        !a_progress->sheet.hasQuestion) {
        ++m_imageNumbers.page;
        ++m_imageNumbers.sheetInScan;
    }
    if (!a_progress->sheet.hasImage && m_hasDiscardedBlank && a_progress->sheet.isParked) {
        OS_LOG_DEBUG("Found Parked sheet (ENDOFSHEET)");
        if (const EDEVSTS status = EjectParkedSheet(); status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to eject the parked sheet: %d", status);
            Push(status);
            NotifyFrontEndOfOutput();
            return false;
        }
    }
    a_progress->sheet = {};
    if (m_hasDeliveredImage) {
        Push(DEV_STS_ENDOFSHEET);
        NotifyFrontEndOfOutput();
        m_isWaitingForCaller = m_options.isOnDemand;
    }
    return true;
}

// Ends the scan. If the feeder was empty, the scan may continue on the flatbed.
void CDevScan::EndScanOrContinueOnFlatbed()
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) { return database.Config().Exists(a_key); };
    const bool isEither =
        DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED;
    const bool isContinuing = !m_hasDeliveredImage && !m_options.isPreview && isEither &&
                              m_options.isFromFeeder && CDatabase::CanScanFromFlatbed() &&
                              (!has("paperdetectable") || has("prompttostart"));
    // NotifyFrontEndOfOutput starts the scan on the flatbed. Call it before DEV_STS_ENDOFJOB is
    // queued. Otherwise, GetOutput could return this status before the flatbed's scan has begun.
    if (isContinuing) {
        m_parts.events.ExchangeIsContinuingOnFlatbed(true);
        NotifyFrontEndOfOutput();
    }
    Push(DEV_STS_ENDOFJOB);
    if (!isContinuing) {
        NotifyFrontEndOfOutput();
    }
}

// Processes an image from the scanner. Returns false if the scan is over.
bool CDevScan::ProcessImage(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                            Progress* a_progress)
{
    a_progress->sheet.hasQuestion = a_deviceStatus == DEV_STS_USERACTION;
    UpdateCounts(a_deviceReport, a_progress);
    if (m_options.usesMirel) {
        return ProcessImageWithMirel(a_deviceStatus, a_deviceReport, a_progress);
    }
    const auto element = [&](const char* a_name) {
        return OsXmlReadElement(a_deviceReport, a_name);
    };
    const bool isBaffle = element("imagetype") == "bafflebackground";
    const bool isToggle = m_options.isToggling && element("patchdetected") == "true" &&
                          element("patchtype") == "patchtype4";
    a_progress->sheet.hasBackgroundImage = a_progress->sheet.hasBackgroundImage || isBaffle;
    const bool isQuestion = a_deviceReport.find("<useraction>") != a_deviceReport.npos;
    const bool isBlank = !isBaffle && !isToggle && !isQuestion && IsImageBlank(a_deviceReport);
    if (isBaffle || isToggle || isBlank) {
        OS_LOG_DEBUG("ScanThread: image end (%s)...", isBaffle   ? "baffle"
                                                      : isToggle ? "toggle"
                                                                 : "blank");
        m_hasDiscardedBlank = m_hasDiscardedBlank || isBlank;
        a_progress->sheet.isParked =
            a_progress->sheet.isParked || (isBlank && element("paperdestination") == "parked");
        std::ignore = m_parts.device.ImageEnd(m_options.part, element("imagefilename"));
        return true;
    }
    a_progress->images += m_options.isPreview || isQuestion ? 0 : 1;
    QueueImage(a_deviceStatus, a_deviceReport, a_deviceReport, a_progress);
    return true;
}

// Queues an image for GetOutput. a_scannerImageReport is the report of the scanner's image.
// a_deliveredImageReport is the same report, or that of an image that the imaging component has
// created from the scanner's image.
//
// The image is added to m_unreleasedImages before it is queued, because the caller of GetOutput may
// release the image immediately.
void CDevScan::QueueImage(EDEVSTS a_deviceStatus, const std::string& a_deliveredImageReport,
                          const std::string& a_scannerImageReport, Progress* a_progress)
{
    const bool isQuestion = a_deviceStatus == DEV_STS_USERACTION ||
                            a_scannerImageReport.find("<useraction>") != a_scannerImageReport.npos;
    if (!isQuestion) {
        DevScanRecord release;
        release.text = OsXmlReadElement(a_deliveredImageReport, "imagefilename");
        release.isFromMirel =
            release.text != OsXmlReadElement(a_scannerImageReport, "imagefilename");
        // If this fails, the image is released when the scan ends.
        std::ignore = m_unreleasedImages.Push(release);
    }
    m_hasDeliveredImage = true;
    Push({a_deviceStatus, a_deliveredImageReport, isQuestion ? a_scannerImageReport : "",
          m_imageNumbers.image, m_imageNumbers.page, m_imageNumbers.imageOnSheet,
          m_imageNumbers.sheetInScan});
    OS_LOG_DEBUG("ScanThread: image end (success)...");
    if (!m_options.isPreview && !isQuestion) {
        ++m_imageNumbers.image;
        ++m_imageNumbers.imageOnSheet;
        a_progress->sheet.hasImage = true;
        NotifyFrontEndOfOutput();
    }
}

// Stores the counts that the report of an image contains. All images of a sheet report the same
// multifeed, so it is only counted once.
void CDevScan::UpdateCounts(const std::string& a_imageReport, Progress* a_progress)
{
    CDatabase& database = m_parts.database;
    if (const std::string index = OsXmlReadElement(a_imageReport, "printerindex"); !index.empty()) {
        m_printerIndex = std::atoi(index.c_str());
    }
    const std::string stamps = OsXmlReadElement(a_imageReport, "stampcount");
    if (!stamps.empty() && database.IsIdSupported(DB_ID_STAMPCOUNT)) {
        // If the user then cancels the settings window, the count must not be restored.
        const DpFromScannerScope exchange;
        DbGetSetting(DB_ID_STAMPCOUNT).SetFromScanner(std::atoi(stamps.c_str()));
    }
    if (!a_progress->sheet.hasMultifeed && OsXmlReadElement(a_imageReport, "multifeed") == "true") {
        a_progress->sheet.hasMultifeed = true;
        ++a_progress->multifeeds;
    }
}

bool CDevScan::IsImageBlank(const std::string& a_imageReport) const
{
    if (m_options.isPreview) {
        return false;
    }
    const bool isRear = OsXmlReadElement(a_imageReport, "cameratype") == "rear";
    const bool isBitonal = OsXmlReadElement(a_imageReport, "imageformat") == "bw";
    const BlankRule& rule =
        m_options.blankRules[isBitonal ? (isRear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT)
                                       : (isRear ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT)];
    const bool isBySize = rule.mode == DB_ID_BLANKPAGEMODE_ENUM_SIZE;
    if (!isBySize && rule.mode != DB_ID_BLANKPAGEMODE_ENUM_CONTENT) {
        return false;
    }
    const std::string value =
        OsXmlReadElement(a_imageReport, isBySize ? "imagesize" : "blankimagecontent");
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
    const DbSetting datum = DbGetSetting(DB_ID_PAPERDESTINATION);
    if (!datum) {
        return DEV_STS_SUCCESS;
    }
    const DbValueNames* const tray = datum.FindValueNames(datum.GetNumber());
    if (tray == nullptr) {
        OS_LOG_SEVERE("pdblookupenumPaperDestination is NULL");
        return DEV_STS_FAIL;
    }
    return m_parts.device.SendPassThroughCommand(
        DB_ID_FIRMWARE_ENUM_ADF, "appinput",
        [&](COsXmlTask& a_task) { a_task.AddArgument("sortapppaperdestination", tray->lexicon); });
}
