// Commands of the settings window for previews, for scans, and for its buttons "OK" and "Cancel".

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofileitem.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"
#include "drv/window/drv_cdrvguiimpl.h"

class DrvUiScanCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void EndOperationsStartedByWindow() override { m_preview.EndPreviewScan(); }

    // ---- Previews

    void ScanPreview(const DrvUiRequest& a_request)
    {
        const OsXmlNode isOfPaper = a_request.command["previewimageacquire"];
        const bool keepsMode = isOfPaper && isOfPaper.Content() == "false";
        if (isOfPaper && !keepsMode) {
            DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE)
                .SetIfSupported(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE);
        }
        if (const OsXmlNode color = a_request.command["ecdo"]) { // the color that the user tests
            m_database.GetEcdoCustomSettings()->name = color.Text();
        }
        m_preview.ScanPreview(a_request.id, keepsMode);
    }
    // Called as soon as a command arrives that ends the preview, because an earlier command may be
    // waiting for the window to load the image.
    void MarkImageAsLoaded(const DrvUiRequest&) { m_preview.isImageLoaded = true; }
    void EndPreview(const DrvUiRequest& a_request)
    {
        m_preview.EndPreviewScan();
        SendStatusReply(a_request, true);
    }
    void CancelPreview(const DrvUiRequest& a_request)
    {
        CDrvUiPreview::TurnOffPreviewMode();
        EndPreview(a_request);
    }

    // ---- Scans. The front end gets events about the images, and fetches them.

    void StartScan(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, true);
        if (m_preview.IsScannerBusy()) {
            return;
        }
        m_gui.userRequests.isScan = true;
        m_database.Config().SetNumber("useendofsheet", 1);
        // The scan thread may report an event before StartScanFromSettingsWindow returns.
        m_device.Events().SetImageEventsAllowed(true);
        if (m_driver.StartScanFromSettingsWindow() != OS_STS_SUCCESS) {
            m_device.Events().SetImageEventsAllowed(false);
        }
    }

    // Requests the end of a scan or preview, and returns immediately. Also removes the image of the
    // preview from the settings window.
    void Cancel(const DrvUiRequest& a_request)
    {
        CDrvUiPreview::TurnOffPreviewMode();
        if (m_gui.userRequests.isCancel.exchange(true)) {
            SendStatusReply(a_request, true);
            return;
        }
        m_driver.SetGotImage();
        m_preview.Clear();
        SendStatusReply(a_request, true);
        CDrvUiMessages& messages = m_gui.Messages();
        if (messages.IsDialogOpen(DEV_DLG_SCANNING)) {
            std::ignore = messages.Show(
                {.dialog = DEV_DLG_SCANNING,
                 .message = m_gui.isScanProgressShown ? DEV_MSG_CANCELING : DEV_MSG_CLEAR});
        }
        // This fails if the scan has already ended.
        std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE);
    }

    // ---- The buttons "OK" and "Cancel". The front end gets an event, and then closes the settings
    // window.

    void AcceptSettings(const DrvUiRequest& a_request)
    {
        if (m_gui.userRequests.isOk.exchange(true)) {
            SendStatusReply(a_request, true);
            return;
        }
        constexpr int isRestoring = DB_PROFILECONFIG_READONLY | DB_PROFILECONFIG_RESTORE;
        if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
            DiscardSettings(a_request, CDbProfileList::CheckConfig(isRestoring) == isRestoring);
            return;
        }
        CDrvUiPreview::TurnOffPreviewMode();
        // Send the settings to the scanner, unless a running scan has already sent them.
        if (!m_preview.IsScannerBusy() &&
            m_device.SetAttributes(true, false) == DEV_STS_DISCONNECTED) {
            m_device.ResourceEnd();
            if (m_device.ResourceBegin(true) != DEV_STS_SUCCESS) {
                SendStatusReply(a_request, true);
                m_gui.userRequests.isOk = false;
                m_gui.Messages().AskAndWait(
                    {.dialog = DEV_DLG_MESSAGE,
                     .message = DEV_MSG_ERROR,
                     .text = m_database.LabelGet("messagebusy", "scanner is busy..."),
                     .buttons = DEV_BUTTONS_OK});
                return;
            }
            m_driver.ExchangeIsLockedByWindow(true);
        }
        SendStatusReply(a_request, true);
        m_device.Events().Set(DEV_EVENT_UIBUTTON, "ok");
    }
    void CancelSettings(const DrvUiRequest& a_request) { DiscardSettings(a_request, true); }

private:
    void DiscardSettings(const DrvUiRequest& a_request, bool a_isRestoring)
    {
        CDrvUiPreview::TurnOffPreviewMode();
        if (a_isRestoring) {
            m_database.RestoreAll(DbSnapshotKind::WINDOW);
        }
        SendStatusReply(a_request, true);
        m_device.Events().Set(DEV_EVENT_UIBUTTON, "cancel");
        m_device.Events().SetImageEventsAllowed(false);
    }
};

static constexpr DrvUiHandler s_markImageAsLoaded =
    DrvUiCallHandler<&DrvUiScanCommands::MarkImageAsLoaded>;
static constexpr DrvUiCommand s_commands[] = {
    {"requestpreview", DrvUiCallIfWindowOpen<&DrvUiScanCommands::ScanPreview>},
    {"imageend", DrvUiCallHandler<&DrvUiScanCommands::EndPreview>, false, s_markImageAsLoaded},
    {"requestpreviewcancel", DrvUiCallHandler<&DrvUiScanCommands::CancelPreview>, false,
     s_markImageAsLoaded},
    {"requestscan", DrvUiCallIfWindowOpen<&DrvUiScanCommands::StartScan>},
    {"requestscancancel", DrvUiCallHandler<&DrvUiScanCommands::Cancel>, true},
    {"requestok", DrvUiCallIfWindowOpen<&DrvUiScanCommands::AcceptSettings>},
    {"requestcancel", DrvUiCallIfWindowOpen<&DrvUiScanCommands::CancelSettings>},
};
const DrvUiCommandGroup g_drvUiScanCommands =
    DrvUiCreateCommandGroup<DrvUiScanCommands, s_commands>();
