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
#include "os/document/os_xmlelement.h"

namespace {

// Marks a preview as running until the object is destroyed. In the meantime, the front end gets no
// events about images, because it hasn't started the scan.
class Running {
public:
    Running(std::atomic<bool>* a_flag, CDevEvents& a_events) : m_flag(*a_flag), m_events(a_events)
    {
        m_flag = true;
        m_events.SkipOthers(true);
    }
    ~Running()
    {
        CDatabase::ClearDbState(DB_STATE_PREVIEWRESCAN);
        m_events.SkipOthers(false);
        m_flag = false; // set this last, because other threads wait for it
    }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

private:
    std::atomic<bool>& m_flag;
    CDevEvents& m_events;
};

} // namespace

// Returns true if the preview shows a new sheet. Otherwise, it is created again from the last
// scanned sheet.
static bool IsOfPaper()
{
    return DbAt(DB_ID_PREVIEWIMAGEACQUIRE).Number() == DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE;
}

// ---- The scan

bool CDrvUiPreview::IsScannerBusy() const
{
    return isRunning || m_gui.wishes.isScan || (m_device.Scan().IsScanning() && !isShown);
}

void CDrvUiPreview::Scan(int64_t a_replyTo, bool a_keepsMode)
{
    if (IsScannerBusy()) {
        m_gui.Reply(a_replyTo, DrvUiStatus(DRV_STS_SUCCESS));
        return;
    }
    const Running running(&isRunning, m_device.Events());
    std::optional<CDbDoing> flatbed;
    if (CDatabase::TestDbState(DB_STATE_ECDOLEARNING) &&
        m_database.GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED) {
        flatbed.emplace(DB_STATE_FLATBEDSCAN);
    }
    std::ignore = m_database.SetWindow(0); // all models have window 0
    const bool isOfPaper = IsOfPaper();    // read now, because ScanEnd resets it

    EDEVSTS status = ScanOne(a_replyTo, false);
    if ((status == DEV_STS_ENDOFJOB || status == DEV_STS_NOMEDIA) &&
        m_driver.NeedRescanFromFlatbed()) {
        status = ScanOne(a_replyTo, true);
    }
    if (status != DEV_STS_SUCCESS) {
        if (isOfPaper) {
            Clear();
        }
        if (isOfPaper || !a_keepsMode) {
            LeaveMode();
        }
        Fail(a_replyTo, status);
    }
    // If the scanner has been disconnected, the message about it stays open.
    if (status != DEV_STS_DISCONNECTED) {
        std::ignore = m_gui.Messages().Clear(DEV_DLG_SCANNING); // no effect if it isn't open
    }
}

EDEVSTS CDrvUiPreview::ScanOne(int64_t a_replyTo, bool a_isFlatbed)
{
    m_database.Config().SetNumber("useendofsheet", 0);
    const EOSSTS status = m_driver.ScanBegin(DRV_SCANTYPE_PREVIEW, a_isFlatbed);
    return status == OS_STS_SUCCESS     ? Fetch(a_replyTo)
           : status == OS_STS_CANCELLED ? DEV_STS_CANCEL
                                        : DEV_STS_FAIL;
}

// Waits for the image that the settings window needs, and sends it. Images of other cameras are
// released. The scan isn't ended here, because this would delete the image before the settings
// window has loaded it.
EDEVSTS CDrvUiPreview::Fetch(int64_t a_replyTo)
{
    constexpr int pause = 10; // milliseconds
    for (;;) {
        DevOutput image;
        const EDEVSTS status = m_driver.GetOutput(&image);
        if (m_gui.wishes.isCancel || !m_gui.IsRunning()) {
            OS_LOG_ERROR("Preview canceled...telling the GUI...");
            return DEV_STS_CANCEL;
        }
        if (status == DEV_STS_NOIMAGEAVAILABLE) {
            // Release the task lock, so that other tasks can use the driver in the meantime.
            const CDrvGuiImpl::Pause others(m_gui);
            COsTime::Sleep(pause);
        } else if (status == DEV_STS_SUCCESS && IsWanted(image.text)) {
            isShown = true;
            m_gui.Reply(a_replyTo, DrvUiStatus(DRV_STS_SUCCESS) + "\t<reportimage>\n" + image.text +
                                       "\t</reportimage>\n");
            // This fails if the scan has already ended.
            std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE);
            return status;
        } else if (status == DEV_STS_SUCCESS) {
            m_device.Scan().ImageEnd(OsXmlElement(image.text, "imagefilename"));
        } else if (status != DEV_STS_ENDOFSHEET) {
            return status;
        }
    }
}

// Returns true if the settings window needs this image. It shows the image of the current camera,
// or the rear side if the digital stamp is there.
bool CDrvUiPreview::IsWanted(const std::string& a_image) const
{
    if (!IsOfPaper() || CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
        return true;
    }
    const bool isRear = OsXmlElement(a_image, "cameratype") == "rear";
    const bool isBitonal = OsXmlElement(a_image, "imageformat") == "bw";
    if (m_database.KeepStampingPreviewImageRear()) {
        return isRear;
    }
    const EDBBIN bin = isRear ? (isBitonal ? DB_BIN_BITONAL_REAR : DB_BIN_COLOR_REAR)
                              : (isBitonal ? DB_BIN_BITONAL_FRONT : DB_BIN_COLOR_FRONT);
    return bin == DbBinOf(m_database.GetWindowBin());
}

// Replies to the command that has requested the preview. The reply only reports an error if the
// user doesn't know the reason yet. The user knows it after canceling the preview, or if the
// scanner has been disconnected.
void CDrvUiPreview::Fail(int64_t a_replyTo, EDEVSTS a_status)
{
    const bool isKnown = a_status == DEV_STS_CANCEL || a_status == DEV_STS_DISCONNECTED;
    OS_LOG_ERROR("GetImage %s...", a_status == DEV_STS_CANCEL         ? "cancelled"
                                   : a_status == DEV_STS_DISCONNECTED ? "disconnected"
                                                                      : "failed");
    m_gui.Reply(a_replyTo, DrvUiStatus(isKnown ? DRV_STS_SUCCESS : DRV_STS_FAIL));
    m_driver.ScanEnd();
}

void CDrvUiPreview::End()
{
    if (isShown.exchange(false)) {
        std::ignore = m_gui.Messages().Clear(DEV_DLG_SCANNING); // no effect if it isn't open
        m_driver.ScanEnd();
    }
}

void CDrvUiPreview::LeaveMode() { DbAt(DB_ID_PREVIEWMODE).Try(DB_ID_PREVIEWMODE_ENUM_FALSE); }

void CDrvUiPreview::Cancel() { m_gui.wishes.isCancel = true; }

void CDrvUiPreview::Clear()
{
    m_gui.Tell("\t<reportimage>\n\t\t<imagesize>0</imagesize>\n\t</reportimage>\n");
}

// ---- Updates after changed settings

void CDrvUiPreview::Renew()
{
    const Wanted now = std::exchange(wanted, {});
    if (now.isQuestion) {
        const EDBINFOBUTTON answer = m_gui.Messages().Ask(
            {.dialog = DEV_DLG_MESSAGE,
             .message = DEV_MSG_EXCLAMATION,
             .text = m_database.LabelGet("messagepreviewupdate", "messagepreviewupdate..."),
             .buttons = DEV_BUTTONS_YESNO});
        if (answer == DB_INFOBUTTON_NO) {
            LeaveMode();
            DbAt(DB_ID_PREVIEWIMAGEACQUIRE).Try(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
            Clear();
        }
        if (answer != DB_INFOBUTTON_OK) {
            return;
        }
        CDatabase::SetDbState(DB_STATE_PREVIEWRESCAN);
        DbAt(DB_ID_PREVIEWIMAGEACQUIRE).Try(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE);
    }
    if (now.isScan) {
        Scan(0);
    }
}
