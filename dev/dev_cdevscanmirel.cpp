// Scans with an imaging component. The scan thread passes each image of the scanner to the
// component, and queues the images that the component creates.

#include "db/model/db_cfgtags.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

// Maximum number of records in m_images while the scan is running. The remaining space is for the
// records at the end of the scan.
static constexpr size_t s_most = 80;

// Returns true if the scan thread has to wait because m_images contains too many images.
//
// Without an imaging component, the scanner limits the number of unreleased images. A component
// releases the scanner's images early, so the number of waiting images is limited here. Records for
// the end of a sheet don't count as images. The limit doesn't apply while it is unclear whether an
// image is the last of its sheet, because GetOutput is then waiting for the next record.
bool CDevScan::IsCallerSlow()
{
    const auto isImage = [](const DevRecord& a_record) {
        return a_record.status != DEV_STS_ENDOFSHEET;
    };
    const bool isFull = m_plan.isWithMirel &&
                        m_images.Count(isImage) >= static_cast<size_t>(m_plan.cache) &&
                        CheckMark() != DevSheet::UNDECIDED;
    return isFull || m_images.Count() >= s_most;
}

// Passes an image of the scanner to the component, and queues the images that the component creates
// from it. Returns false if the scan is over. In this case, the last record in m_images contains
// the status with which the scan has ended.
bool CDevScan::PassImage(EDEVSTS a_status, const std::string& a_report, Progress* a_progress)
{
    CDevMirel& mirel = m_parts.mirel;
    const EDBID_FIRMWARE part = m_plan.part;
    const auto element = [&](const char* a_name) { return OsXmlElement(a_report, a_name); };
    EDEVSTS status = DEV_STS_SUCCESS;
    MirelOutputs outputs;
    if (element("imagetype") == "bafflebackground") {
        a_progress->sheet.hasBaffle = true;
        status = mirel.SetBaffle(part, a_report);
    } else if (m_plan.isToggling && element("patchdetected") == "true") {
        if (element("patchtype") == "patchtype4") {
            status = mirel.SetToggle(part, a_report);
        }
    } else {
        const bool isQuestion = a_report.find("<useraction>") != a_report.npos;
        a_progress->images += m_plan.isPreview || isQuestion ? 0 : 1;
        status = mirel.SetInput(part, a_report);
        while (status == DEV_STS_SUCCESS) {
            status = PassOutput(a_status, a_report, a_progress, &outputs);
        }
        status = status == DEV_STS_ENDOFOUTPUT ? DEV_STS_SUCCESS : status;
    }
    if (status != DEV_STS_SUCCESS) {
        if (status != DEV_STS_CANCEL) {
            OS_LOG_ERROR("ScanThread: ProcessImage failed...%d", status);
        }
        // The scan ends even if this fails.
        std::ignore = m_parts.device.Do(part, "scanrequeststop");
        Push(status);
        TellImage();
        return false;
    }
    if (!outputs.isKept) {
        // If this fails, the image is released when the scan ends.
        std::ignore = m_parts.device.ImageEnd(part, element("imagefilename"));
    }
    return true;
}

// Gets the next image that the component has created from the scanner's image, and queues it.
// Returns DEV_STS_ENDOFOUTPUT after the last image.
EDEVSTS CDevScan::PassOutput(EDEVSTS a_status, const std::string& a_report, Progress* a_progress,
                             MirelOutputs* a_outputs)
{
    constexpr int whileFull = 100;
    while (m_thread.GetCommand() == OS_THREADCMD_RUN && m_images.Count() >= s_most) {
        // The component may create many images from one sheet, so wait until the queue has space.
        std::ignore = m_thread.WaitForEvent(whileFull);
    }
    if (m_thread.GetCommand() != OS_THREADCMD_RUN) {
        OS_LOG(OS_LOGFLAG_DATA, "ScanThread: Aborting mirel getoutput loop...");
        return m_stopReason;
    }
    std::string image;
    const EDEVSTS status = m_parts.mirel.GetOutput(m_plan.part, &image);
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    const std::string file = OsXmlElement(image, "imagefilename");
    // If the component returned the same image again and again, the loop in PassImage would never
    // end.
    if (file.empty() || file == a_outputs->last) {
        OS_LOG_ERROR("ScanThread: MirelGetOutput failed...<%s>", image.c_str());
        return DEV_STS_FAIL;
    }
    a_outputs->last = file;
    const auto element = [&](const char* a_name) { return OsXmlElement(a_report, a_name); };
    if (a_report.find("<useraction>") != a_report.npos || !IsBlank(image)) {
        a_outputs->isKept = a_outputs->isKept || file == element("imagefilename");
        DeliverImage(a_status, image, a_report, a_progress);
        return status;
    }
    m_hasDiscardedBlank = true;
    if (element("paperdestination") == "parked") {
        a_progress->sheet.isParked = true;
    } else if (COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY,
                               DB_CFGTAG_FORCE_IMAGE_END_BLANK_MIREL_IMAGES, 0) != 0) {
        m_parts.mirel.ImageEnd(m_plan.part, file);
    }
    return status;
}
