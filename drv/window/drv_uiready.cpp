// Commands that report the state of the settings window and the user's answers to questions, and
// <resetscanner>.

#include "dev/dev_cdev.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_messages.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "os/base/os_coslog.h"

// Handles what the settings window reports about itself, and the reset of the scanner. The
// handlers for reports reply first and then update the state or pass the answer to Messages(),
// because their reply doesn't depend on the outcome. ResetScanner works the other way round: its
// reply carries the result, so the reset must be finished first.
class DrvUiReadyCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void OnReady(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, true);
        m_gui.Messages().OnProgramReady();
    }

    void OnVisible(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, true);
        // isVisible stays false if the window has been closed before this command arrived.
        m_gui.isVisible = m_gui.isSettingsWindowRequested.load();
        // The reply has already been sent as successful, so the result of Show can't change it and
        // is ignored.
        if (!m_device.Events().IsOnline()) {
            std::ignore = m_gui.Messages().Show(
                {.dialog = DEV_DLG_SCANNING, .message = DEV_MSG_DEVICEOFFLINE});
        }
    }

    void OnDialogCleared(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, true);
        const std::string word = a_request.command["dialogtype"].Text();
        const EDEVDLG dialog = CDrvUiMessages::FindDialog(word);
        // An unknown word isn't rejected. DEV_DLG_UNDEFINED is passed on, so the user's answer
        // still reaches StoreUserAnswer.
        if (dialog == DEV_DLG_UNDEFINED) {
            OS_LOG_ERROR("Unexpected dialog...<%s>", word.c_str()); // handled like <messagecleared>
        }
        m_gui.Messages().StoreUserAnswer(dialog, GetPressedButton(a_request));
    }
    // <messagecleared> doesn't say in which dialog the user has pressed a button, so the button
    // counts as the answer to the question that is currently open.
    void OnMessageCleared(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, true);
        m_gui.Messages().StoreUserAnswer(DEV_DLG_UNDEFINED, GetPressedButton(a_request));
    }

    void ResetScanner(const DrvUiRequest& a_request)
    {
        const bool isDone = m_device.ResetScanner() == DEV_STS_SUCCESS;
        SendStatusReply(a_request, isDone);
        // The reply goes out before AskAndWait, so the window doesn't have to wait for its reply
        // until the user has confirmed the error.
        if (!isDone) {
            m_gui.Messages().AskAndWait({.dialog = DEV_DLG_MESSAGE,
                                         .message = DEV_MSG_ERROR,
                                         .text = m_device.Messages().GetLastError(),
                                         .buttons = DEV_BUTTONS_OK});
        }
    }

private:
    // The comparison is case-sensitive. A missing or unknown word, for example "OK", is logged and
    // counts as cancel, so an unreadable answer never confirms a question.
    static EDBINFOBUTTON GetPressedButton(const DrvUiRequest& a_request)
    {
        const std::string word = a_request.command["button"].Text();
        if (word == "ok" || word == "yes") {
            return DB_INFOBUTTON_OK;
        }
        if (word == "no") {
            return DB_INFOBUTTON_NO;
        }
        if (word != "cancel") {
            OS_LOG_ERROR("Unrecognized button...<%s>", word.c_str());
        }
        return DB_INFOBUTTON_CANCEL;
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"uiready", DrvUiCallHandler<&DrvUiReadyCommands::OnReady>, true},
    {"uivisible", DrvUiCallHandler<&DrvUiReadyCommands::OnVisible>, true},
    {"dialogcleared", DrvUiCallHandler<&DrvUiReadyCommands::OnDialogCleared>, true},
    {"messagecleared", DrvUiCallHandler<&DrvUiReadyCommands::OnMessageCleared>, true},
    {"resetscanner", DrvUiCallHandler<&DrvUiReadyCommands::ResetScanner>},
};
const DrvUiCommandGroup g_drvUiReadyCommands =
    DrvUiCreateCommandGroup<DrvUiReadyCommands, s_commands>();
