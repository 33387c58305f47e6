// Commands that report the state of the settings window and the user's answers to questions, and
// <resetscanner>.

#include "dev/dev_cdev.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_messages.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "os/base/os_coslog.h"

class DrvUiReadyCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Ready(const DrvUiCall& a_call)
    {
        Answer(a_call, true);
        m_gui.Messages().Begin();
    }

    void Visible(const DrvUiCall& a_call)
    {
        Answer(a_call, true);
        m_gui.isVisible = m_gui.isShowWanted.load(); // false if the window has been closed
        if (!m_device.Events().IsOnline()) {
            std::ignore = m_gui.Messages().Show(
                {.dialog = DEV_DLG_SCANNING, .message = DEV_MSG_DEVICEOFFLINE});
        }
    }

    void DialogCleared(const DrvUiCall& a_call)
    {
        Answer(a_call, true);
        const std::string word = a_call.command["dialogtype"].Text();
        const EDEVDLG dialog = CDrvUiMessages::DialogOf(word);
        if (dialog == DEV_DLG_UNDEFINED) {
            OS_LOG_ERROR("Unexpected dialog...<%s>", word.c_str());
            return;
        }
        m_gui.Messages().Answer(dialog, GetButton(a_call));
    }
    // The command <messagecleared> doesn't name a dialog, because the program only has one for
    // plain messages.
    void MessageCleared(const DrvUiCall& a_call)
    {
        Answer(a_call, true);
        m_gui.Messages().Answer(DEV_DLG_UNDEFINED, GetButton(a_call));
    }

    void ResetScanner(const DrvUiCall& a_call)
    {
        const bool isDone = m_device.ResetScanner() == DEV_STS_SUCCESS;
        Answer(a_call, isDone);
        if (!isDone) {
            m_gui.Messages().Ask({.dialog = DEV_DLG_MESSAGE,
                                  .message = DEV_MSG_ERROR,
                                  .text = m_device.Messages().GetLastError(),
                                  .buttons = DEV_BUTTONS_OK});
        }
    }

private:
    static EDBINFOBUTTON GetButton(const DrvUiCall& a_call)
    {
        const std::string word = a_call.command["button"].Text();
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
    {"uiready", DrvUiDo<&DrvUiReadyCommands::Ready>, true},
    {"uivisible", DrvUiDo<&DrvUiReadyCommands::Visible>, true},
    {"dialogcleared", DrvUiDo<&DrvUiReadyCommands::DialogCleared>, true},
    {"messagecleared", DrvUiDo<&DrvUiReadyCommands::MessageCleared>, true},
    {"resetscanner", DrvUiDo<&DrvUiReadyCommands::ResetScanner>},
};
const DrvUiGroup g_drvUiReadyCommands = DrvUiMakeGroup<DrvUiReadyCommands, s_commands>();
