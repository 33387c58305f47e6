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

    void Leave() override { m_preview.End(); }

    // ---- Previews

    void Preview(const DrvUiCall& a_call)
    {
        const OsXmlNode isOfPaper = a_call.command["previewimageacquire"];
        const bool keepsMode = isOfPaper && isOfPaper.Content() == "false";
        if (isOfPaper && !keepsMode) {
            DbAt(DB_ID_PREVIEWIMAGEACQUIRE).Try(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_TRUE);
        }
        if (const OsXmlNode color = a_call.command["ecdo"]) { // the color that the user tests
            m_database.GetEcdoCustomSettings()->name = color.Text();
        }
        m_preview.Scan(a_call.id, keepsMode);
    }
    void EndPreview(const DrvUiCall& a_call)
    {
        m_preview.End();
        Answer(a_call, true);
    }
    void CancelPreview(const DrvUiCall& a_call)
    {
        CDrvUiPreview::LeaveMode();
        EndPreview(a_call);
    }

    // ---- Scans. The front end gets events about the images, and fetches them.

    void Scan(const DrvUiCall& a_call)
    {
        Answer(a_call, true);
        if (m_preview.IsScannerBusy()) {
            return;
        }
        m_gui.wishes.isScan = true;
        m_database.Config().SetNumber("useendofsheet", 1);
        if (m_driver.ScanFromWindow() == OS_STS_SUCCESS) {
            m_device.Events().AllowImages(true);
        }
    }

    // Requests the end of a scan or preview, and returns immediately. Also removes the image of the
    // preview from the window.
    void Cancel(const DrvUiCall& a_call)
    {
        CDrvUiPreview::LeaveMode();
        if (m_gui.wishes.isCancel.exchange(true)) {
            Answer(a_call, true);
            return;
        }
        m_driver.SetGotImage();
        m_preview.Clear();
        Answer(a_call, true);
        CDrvUiMessages& messages = m_gui.Messages();
        // If no scan is running, the dialog contains another message, such as that the scanner is
        // offline. The dialog is then closed.
        if (messages.IsShown(DEV_DLG_SCANNING)) {
            std::ignore =
                messages.Show({.dialog = DEV_DLG_SCANNING,
                               .message = m_gui.isScanning ? DEV_MSG_CANCELING : DEV_MSG_CLEAR});
        }
        // This fails if the scan has already ended.
        std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE);
    }

    // ---- The buttons "OK" and "Cancel". The front end gets an event, and then closes the settings
    // window.

    void TakeSettings(const DrvUiCall& a_call)
    {
        if (m_gui.wishes.isOk.exchange(true)) {
            Answer(a_call, true);
            return;
        }
        constexpr int isRestoring = DB_PROFILECONFIG_READONLY | DB_PROFILECONFIG_RESTORE;
        if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
            DropSettings(a_call, CDbProfileList::CheckConfig(isRestoring) == isRestoring);
            return;
        }
        CDrvUiPreview::LeaveMode();
        // Send the settings to the scanner, unless a running scan has already sent them.
        if (!m_preview.IsScannerBusy() &&
            m_device.SetAttributes(true, false) == DEV_STS_DISCONNECTED) {
            m_device.ResourceEnd();
            if (m_device.ResourceBegin(true) != DEV_STS_SUCCESS) {
                Answer(a_call, true);
                m_gui.wishes.isOk = false;
                m_gui.Messages().Ask(
                    {.dialog = DEV_DLG_MESSAGE,
                     .message = DEV_MSG_ERROR,
                     .text = m_database.LabelGet("messagebusy", "scanner is busy..."),
                     .buttons = DEV_BUTTONS_OK});
                return;
            }
            m_driver.SetWindowHasScanner(true);
        }
        Answer(a_call, true);
        m_device.Events().Set(DEV_EVENT_UIBUTTON, "ok");
    }
    void LeaveSettings(const DrvUiCall& a_call) { DropSettings(a_call, true); }

private:
    void DropSettings(const DrvUiCall& a_call, bool a_isRestoring)
    {
        CDrvUiPreview::LeaveMode();
        if (a_isRestoring) {
            m_database.RestoreAll(DbMemory::WINDOW);
        }
        Answer(a_call, true);
        m_device.Events().Set(DEV_EVENT_UIBUTTON, "cancel");
        m_device.Events().AllowImages(false);
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"requestpreview", DrvUiBegin<&DrvUiScanCommands::Preview>},
    {"imageend", DrvUiDo<&DrvUiScanCommands::EndPreview>},
    {"requestpreviewcancel", DrvUiDo<&DrvUiScanCommands::CancelPreview>},
    {"requestscan", DrvUiBegin<&DrvUiScanCommands::Scan>},
    {"requestscancancel", DrvUiDo<&DrvUiScanCommands::Cancel>, true},
    {"requestok", DrvUiBegin<&DrvUiScanCommands::TakeSettings>},
    {"requestcancel", DrvUiBegin<&DrvUiScanCommands::LeaveSettings>},
};
const DrvUiGroup g_drvUiScanCommands = DrvUiMakeGroup<DrvUiScanCommands, s_commands>();
