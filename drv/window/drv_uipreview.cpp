// The preview's scan, its image's way to the window, and the question whether to scan again.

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

// For as long as the scan takes, however it ends. The front end has no part in it.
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
        m_flag = false; // others may wait for that
    }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

private:
    std::atomic<bool>& m_flag;
    CDevEvents& m_events;
};

} // namespace

static bool IsOfPaper() // and not of what was scanned before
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
    std::ignore = m_database.SetWindow(0); // each model has it
    const bool isOfPaper = IsOfPaper();    // until its scan ends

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
    if (status != DEV_STS_DISCONNECTED) {                       // else people still read that
        std::ignore = m_gui.Messages().Clear(DEV_DLG_SCANNING); // if it is there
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

// The scan stays open for the image that is shown; whatever else it would bring goes with it.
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
            const CDrvGuiImpl::Pause others(m_gui); // can work with the driver meanwhile
            COsTime::Sleep(pause);
        } else if (status == DEV_STS_SUCCESS && IsWanted(image.text)) {
            isShown = true;
            m_gui.Reply(a_replyTo, DrvUiStatus(DRV_STS_SUCCESS) + "\t<reportimage>\n" + image.text +
                                       "\t</reportimage>\n");
            std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE); // it may have ended
            return status;
        } else if (status == DEV_STS_SUCCESS) {
            m_device.Scan().ImageEnd(OsXmlElement(image.text, "imagefilename"));
        } else if (status != DEV_STS_ENDOFSHEET) {
            return status;
        }
    }
}

// The window shows one camera; a stamp is looked for on the side that has it.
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

// Whoever has canceled it, or pulled the cable, knows why there is no image.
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
        std::ignore = m_gui.Messages().Clear(DEV_DLG_SCANNING); // if it is there
        m_driver.ScanEnd();
    }
}

void CDrvUiPreview::LeaveMode() { DbAt(DB_ID_PREVIEWMODE).Try(DB_ID_PREVIEWMODE_ENUM_FALSE); }

void CDrvUiPreview::Cancel() { m_gui.wishes.isCancel = true; }

void CDrvUiPreview::Clear()
{
    m_gui.Tell("\t<reportimage>\n\t\t<imagesize>0</imagesize>\n\t</reportimage>\n");
}

// ---- After a change of settings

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
