// CDrvUiPreview: scans the preview and sends the image to the settings window. If changed settings
// require a new preview, the user may be asked first.

#include "drv/window/drv_uipreview.h"

#include <optional>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/os_deadline.h"
#include "os/document/os_xmlelement.h"

namespace {

// Marks a preview as running until the object is destroyed. In the meantime, the front end gets no
// events about images, because it hasn't started the scan.
class PreviewRunningScope {
public:
    PreviewRunningScope(std::atomic<bool>* a_flag, CDevEvents& a_events)
        : m_flag(*a_flag), m_events(a_events)
    {
        m_flag = true;
        m_events.LimitToButtonEvents(true);
    }
    ~PreviewRunningScope()
    {
        CDatabase::ClearDbState(DB_STATE_PREVIEWRESCAN);
        m_events.LimitToButtonEvents(false);
        m_flag = false;
    }
    PreviewRunningScope(const PreviewRunningScope&) = delete;
    PreviewRunningScope& operator=(const PreviewRunningScope&) = delete;

private:
    std::atomic<bool>& m_flag;
    CDevEvents& m_events;
};

} // namespace

// Returns true if the preview shows a new sheet. Otherwise, it is created again from the last
// scanned sheet.
static bool DoesPreviewScanNewSheet()
{
    return DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).GetNumber() ==
           DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE;
}

// ---- The scan

bool CDrvUiPreview::IsScannerBusy() const
{
    return isRunning || m_gui.userRequests.isScan ||
           (m_device.Scan().IsScanning() && !isImageShown);
}

void CDrvUiPreview::ScanPreview(int64_t a_replyToTaskId, bool a_keepsModeAfterFailure)
{
    if (IsScannerBusy()) {
        m_gui.SendReplyToProgram(a_replyToTaskId, DrvUiCreateStatusReport(DRV_STS_SUCCESS));
        return;
    }
    const PreviewRunningScope running(&isRunning, m_device.Events());
    std::optional<CDbStateScope> flatbed;
    if (CDatabase::TestDbState(DB_STATE_ECDOLEARNING) &&
        m_database.GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED) {
        flatbed.emplace(DB_STATE_FLATBEDSCAN);
    }
    std::ignore = m_database.SetWindow(0);            // all models have window 0
    const bool isOfPaper = DoesPreviewScanNewSheet(); // read now, because ScanEnd resets it

    EDEVSTS status = ScanPreviewFromDevice(a_replyToTaskId, false);
    if ((status == DEV_STS_ENDOFJOB || status == DEV_STS_NOMEDIA) &&
        m_driver.NeedRescanFromFlatbed()) {
        status = ScanPreviewFromDevice(a_replyToTaskId, true);
    }
    if (status != DEV_STS_SUCCESS) {
        if (isOfPaper) {
            Clear();
        }
        if (isOfPaper || !a_keepsModeAfterFailure) {
            TurnOffPreviewMode();
        }
        ReplyWithFailure(a_replyToTaskId, status);
    }
    // If the scanner has been disconnected, the message about it stays open.
    if (status != DEV_STS_DISCONNECTED) {
        std::ignore = m_gui.Messages().CloseDialog(DEV_DLG_SCANNING); // no effect if it isn't open
    }
}

EDEVSTS CDrvUiPreview::ScanPreviewFromDevice(int64_t a_replyToTaskId, bool a_isFlatbed)
{
    m_database.Config().SetNumber("useendofsheet", 0);
    const EOSSTS status = m_driver.ScanBegin(DRV_SCANTYPE_PREVIEW, a_isFlatbed);
    return status == OS_STS_SUCCESS     ? SendPreviewImage(a_replyToTaskId)
           : status == OS_STS_CANCELLED ? DEV_STS_CANCEL
                                        : DEV_STS_FAIL;
}

// Waits for the image that the settings window needs, and sends it. Releases other images. Doesn't
// end the scan, because this would delete the image before the window has loaded it.
EDEVSTS CDrvUiPreview::SendPreviewImage(int64_t a_replyToTaskId)
{
    constexpr int pause = 10; // milliseconds
    for (;;) {
        DevScanOutput image;
        const EDEVSTS status = m_driver.GetOutput(&image);
        if (m_gui.userRequests.isCancel || !m_gui.IsProgramRunning()) {
            OS_LOG_ERROR("Preview canceled...telling the GUI...");
            return DEV_STS_CANCEL;
        }
        if (status == DEV_STS_NOIMAGEAVAILABLE) {
            // Release the task lock, so that other tasks can use the driver in the meantime.
            const CDrvGuiImpl::TaskLockPause others(m_gui);
            COsTime::Sleep(pause);
        } else if (status == DEV_STS_SUCCESS && IsImageForPreview(image.text)) {
            isImageLoaded = false;
            isImageShown = true;
            m_gui.SendReplyToProgram(a_replyToTaskId, DrvUiCreateStatusReport(DRV_STS_SUCCESS) +
                                                          "\t<reportimage>\n" + image.text +
                                                          "\t</reportimage>\n");
            // This fails if the scan has already ended.
            std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE);
            return status;
        } else if (status == DEV_STS_SUCCESS) {
            m_device.Scan().ImageEnd(OsXmlReadElement(image.text, "imagefilename"));
        } else if (status != DEV_STS_ENDOFSHEET) {
            return status;
        }
    }
}

// Returns true if the settings window shows this image as the preview.
bool CDrvUiPreview::IsImageForPreview(const std::string& a_imageXml) const
{
    if (!DoesPreviewScanNewSheet() || CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
        return true;
    }
    const bool isRear = OsXmlReadElement(a_imageXml, "cameratype") == "rear";
    const bool isBitonal = OsXmlReadElement(a_imageXml, "imageformat") == "bw";
    if (m_database.KeepStampingPreviewImageRear()) {
        return isRear;
    }
    const EDBBIN bin = isRear ? (isBitonal ? DB_BIN_BITONAL_REAR : DB_BIN_COLOR_REAR)
                              : (isBitonal ? DB_BIN_BITONAL_FRONT : DB_BIN_COLOR_FRONT);
    return bin == DbGetBin(m_database.GetWindowBin());
}

// Ends the failed scan, and replies to the command. The reply reports no error if the user already
// knows the reason: the preview was canceled, or the scanner was disconnected.
void CDrvUiPreview::ReplyWithFailure(int64_t a_replyToTaskId, EDEVSTS a_status)
{
    const bool isKnown = a_status == DEV_STS_CANCEL || a_status == DEV_STS_DISCONNECTED;
    OS_LOG_ERROR("GetImage %s...", a_status == DEV_STS_CANCEL         ? "cancelled"
                                   : a_status == DEV_STS_DISCONNECTED ? "disconnected"
                                                                      : "failed");
    m_gui.SendReplyToProgram(a_replyToTaskId,
                             DrvUiCreateStatusReport(isKnown ? DRV_STS_SUCCESS : DRV_STS_FAIL));
    m_driver.ScanEnd();
}

void CDrvUiPreview::EndPreviewScan()
{
    if (isImageShown.exchange(false)) {
        std::ignore = m_gui.Messages().CloseDialog(DEV_DLG_SCANNING); // no effect if it isn't open
        m_driver.ScanEnd();
    }
}

void CDrvUiPreview::EndPreviewScanAfterImageIsLoaded()
{
    constexpr int pause = 10; // milliseconds
    const OsDeadline deadline(10'000);
    while (isImageShown && !isImageLoaded && !m_gui.userRequests.isCancel &&
           m_gui.IsProgramRunning() && deadline.GetWaitMs() > 0) {
        // Release the task lock, so that other tasks can use the driver in the meantime.
        const CDrvGuiImpl::TaskLockPause others(m_gui);
        COsTime::Sleep(pause);
    }
    EndPreviewScan();
}

void CDrvUiPreview::TurnOffPreviewMode()
{
    DbGetSetting(DB_ID_PREVIEWMODE).SetIfSupported(DB_ID_PREVIEWMODE_ENUM_FALSE);
}

void CDrvUiPreview::Cancel() { m_gui.userRequests.isCancel = true; }

void CDrvUiPreview::Clear()
{
    m_gui.SendToProgram("\t<reportimage>\n\t\t<imagesize>0</imagesize>\n\t</reportimage>\n");
}

// ---- Updates after changed settings

void CDrvUiPreview::UpdatePreviewIfNeeded()
{
    const PendingUpdate now = std::exchange(pendingUpdate, {});
    if (now.asksUser) {
        const EDBINFOBUTTON answer = m_gui.Messages().AskAndWait(
            {.dialog = DEV_DLG_MESSAGE,
             .message = DEV_MSG_EXCLAMATION,
             .text = m_database.LabelGet("messagepreviewupdate", "messagepreviewupdate..."),
             .buttons = DEV_BUTTONS_YESNO});
        if (answer == DB_INFOBUTTON_NO) {
            TurnOffPreviewMode();
            DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE)
                .SetIfSupported(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
            Clear();
        }
        if (answer != DB_INFOBUTTON_OK) {
            return;
        }
        CDatabase::SetDbState(DB_STATE_PREVIEWRESCAN);
        DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).SetIfSupported(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE);
    }
    if (now.needsScan) {
        ScanPreview(0);
    }
}
