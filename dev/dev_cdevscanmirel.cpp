// The scan thread's way through the imaging component: it gets each image of the scanner, and the
// caller gets what it makes of them.

#include "db/model/db_cfgtags.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

static constexpr size_t s_most = 80; // records that wait, so that there is always room for an end

// A component takes the images off the scanner, whose room then no longer limits how many there
// are. The end of a sheet needs no room, and the caller may wait for it.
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

// False ends the scan; the caller knows it then.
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
        std::ignore = m_parts.device.Do(part, "scanrequeststop"); // it is over anyway
        Push(status);
        TellImage();
        return false;
    }
    if (!outputs.isKept) {
        std::ignore = m_parts.device.ImageEnd(part, element("imagefilename")); // or with the scan
    }
    return true;
}

// The next image that the component makes of the scanner's one, up to DEV_STS_ENDOFOUTPUT.
EDEVSTS CDevScan::PassOutput(EDEVSTS a_status, const std::string& a_report, Progress* a_progress,
                             MirelOutputs* a_outputs)
{
    constexpr int whileFull = 100;
    while (m_thread.GetCommand() == OS_THREADCMD_RUN && m_images.Count() >= s_most) {
        std::ignore = m_thread.WaitForEvent(whileFull); // of one page it may make many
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
    if (file.empty() || file == a_outputs->last) { // it would go on for ever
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
