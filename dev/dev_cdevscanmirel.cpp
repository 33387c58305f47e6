// Scans with an imaging component. The scan thread passes each image from the scanner to the
// component, and queues the images that the component creates.

#include "db/model/db_cfgtags.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

// If m_output contains this many records, the scan thread waits before it fetches another image.
// The remaining space is for other records, such as the end of the scan.
static constexpr size_t s_maxQueuedRecords = 80;

// Returns true if the scan thread has to wait because m_output contains too many records.
bool CDevScan::IsOutputQueueFull()
{
    const auto isImage = [](const DevScanRecord& a_record) {
        return a_record.status != DEV_STS_ENDOFSHEET;
    };
    // The driver may need more records to find the end of the sheet.
    const bool isFull = m_options.usesMirel &&
                        m_output.Count(isImage) >= static_cast<size_t>(m_options.cache) &&
                        CheckIfQueuedImageEndsSheet() != DevSheetEnd::UNDECIDED;
    return isFull || m_output.Count() >= s_maxQueuedRecords;
}

// Passes an image from the scanner to the imaging component, and queues the images that the
// component creates from it. Returns false if the scan is over.
bool CDevScan::ProcessImageWithMirel(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                                     Progress* a_progress)
{
    CDevMirel& mirel = m_parts.mirel;
    const EDBID_FIRMWARE part = m_options.part;
    const auto element = [&](const char* a_name) {
        return OsXmlReadElement(a_deviceReport, a_name);
    };
    EDEVSTS status = DEV_STS_SUCCESS;
    MirelOutputs outputs;
    if (element("imagetype") == "bafflebackground") {
        a_progress->sheet.hasBackgroundImage = true;
        status = mirel.SetBaffle(part, a_deviceReport);
    } else if (m_options.isToggling && element("patchdetected") == "true") {
        if (element("patchtype") == "patchtype4") {
            status = mirel.SetToggle(part, a_deviceReport);
        }
    } else {
        const bool isQuestion = a_deviceReport.find("<useraction>") != a_deviceReport.npos;
        a_progress->images += m_options.isPreview || isQuestion ? 0 : 1;
        status = mirel.SetInput(part, a_deviceReport);
        while (status == DEV_STS_SUCCESS) {
            status = QueueNextMirelImage(a_deviceStatus, a_deviceReport, a_progress, &outputs);
        }
        status = status == DEV_STS_ENDOFOUTPUT ? DEV_STS_SUCCESS : status;
    }
    if (status != DEV_STS_SUCCESS) {
        if (status != DEV_STS_CANCEL) {
            OS_LOG_ERROR("ScanThread: ProcessImage failed...%d", status);
        }
        // The scan ends even if this fails.
        std::ignore = m_parts.device.SendCommand(part, "scanrequeststop");
        Push(status);
        NotifyFrontEndOfOutput();
        return false;
    }
    if (!outputs.hasDeviceLibraryFile) {
        // If this fails, the image is released when the scan ends.
        std::ignore = m_parts.device.ImageEnd(part, element("imagefilename"));
    }
    return true;
}

// Gets the next image that the imaging component has created from the scanner's image, and queues
// it. Returns DEV_STS_ENDOFOUTPUT after the last image.
EDEVSTS CDevScan::QueueNextMirelImage(EDEVSTS a_deviceStatus, const std::string& a_deviceReport,
                                      Progress* a_progress, MirelOutputs* a_outputs)
{
    constexpr int whileFull = 100;
    while (m_thread.GetCommand() == OS_THREADCMD_RUN && m_output.Count() >= s_maxQueuedRecords) {
        // The imaging component may create many images from one sheet, so wait until the queue has
        // space.
        std::ignore = m_thread.WaitForEvent(whileFull);
    }
    if (m_thread.GetCommand() != OS_THREADCMD_RUN) {
        OS_LOG(OS_LOGFLAG_DATA, "ScanThread: Aborting mirel getoutput loop...");
        return m_stopReason;
    }
    std::string image;
    const EDEVSTS status = m_parts.mirel.GetOutput(m_options.part, &image);
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    const std::string file = OsXmlReadElement(image, "imagefilename");
    // If the imaging component returned the same image again and again, the loop in
    // ProcessImageWithMirel would never end.
    if (file.empty() || file == a_outputs->last) {
        OS_LOG_ERROR("ScanThread: MirelGetOutput failed...<%s>", image.c_str());
        return DEV_STS_FAIL;
    }
    a_outputs->last = file;
    const auto element = [&](const char* a_name) {
        return OsXmlReadElement(a_deviceReport, a_name);
    };
    if (a_deviceReport.find("<useraction>") != a_deviceReport.npos || !IsImageBlank(image)) {
        a_outputs->hasDeviceLibraryFile =
            a_outputs->hasDeviceLibraryFile || file == element("imagefilename");
        QueueImage(a_deviceStatus, image, a_deviceReport, a_progress);
        return status;
    }
    m_hasDiscardedBlank = true;
    if (element("paperdestination") == "parked") {
        a_progress->sheet.isParked = true;
    } else if (COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY,
                               DB_CFGTAG_FORCE_IMAGE_END_BLANK_MIREL_IMAGES, 0) != 0) {
        m_parts.mirel.ImageEnd(m_options.part, file);
    }
    return status;
}
