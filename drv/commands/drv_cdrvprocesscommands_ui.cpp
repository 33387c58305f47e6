// <uibegin> and <uiend>: open and close the settings window. Events notify the front end when the
// user presses "OK" or "Cancel" in the window.

#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "drv/drv_cdriver.h"
#include "drv/window/drv_uimessages.h"
#include "os/config/os_coscfg.h"

class DrvUiWindowCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitUibegin(const DrvRequest& a_command)
    {
        const std::string word = a_command.GetElementText("uimode");
        const EDEVMSG mode = CDrvUiMessages::FindWindowMode(word);
        if (mode == DEV_MSG_UNDEFINED) {
            OS_LOG_ERROR("Unrecognized uimode %s...", word.c_str());
            return WriteReply("fail");
        }
        const std::optional<bool> isThere = m_gui.StartProgramAndWaitUntilReady();
        if (!isThere.value_or(false)) {
            OS_LOG(isThere.has_value() ? OS_LOGFLAG_ERROR : OS_LOGFLAG_DEBUG, "We have no GUI...");
            return WriteReply(DEV_STS_BADARG);
        }
        DbGetSetting(DB_ID_PREVIEWMODE).SetIfSupported(DB_ID_PREVIEWMODE_ENUM_FALSE);
        if (IsScannerLockedWhileOpen()) {
            const EDEVSTS status = m_device.ResourceBegin(true);
            if (status != DEV_STS_SUCCESS) {
                return WriteReply(status);
            }
            m_driver.ExchangeIsLockedByWindow(true);
        }
        m_database.RememberAll(DbSnapshotKind::WINDOW); // to be restored if the user cancels
        m_gui.OpenSettingsWindow(mode, a_command.IsElementTrue("modal"));
        return WriteReply("success");
    }

    void Close()
    {
        m_gui.CloseSettingsWindow();
        if (m_driver.ExchangeIsLockedByWindow(false)) {
            const DrvScannerLock scanner = m_driver.GetScannerLockToRelease();
            m_device.ResourceEnd();
        }
    }

    // The reply contains the debug settings, such as the log level, because the user may have
    // changed them in the settings window.
    EOSSTS ExitUiend()
    {
        Close();
        return WriteReply("reportuiend", [this](COsXmlTask& a_reply) {
            const DbDebugSettings& debug = *m_database.GetDebugSettings();
            a_reply.StartCommand("debug", 2);
            a_reply.AddArgumentCheck("logging", debug.logging.c_str());
            a_reply.AddArgument("logginglevel", debug.level);
            a_reply.AddArgumentCheck("imagesfromscanner", debug.imagesFromScanner.c_str());
            a_reply.AddArgumentCheck("imagestoapp", debug.imagesToApplication.c_str());
            a_reply.FinalizeCommand("debug");

            const DbSimulatorOptions& simulation = *m_database.GetSimulatorOptions();
            const bool isOver = simulation.simulation == "once";
            a_reply.StartCommand("simulate", 2);
            a_reply.AddArgumentCheck("simulation",
                                     isOver ? "false" : simulation.simulation.c_str());
            a_reply.AddArgumentCheck("simmodel", simulation.model.c_str());
            a_reply.AddArgumentCheck("simflatbed", simulation.flatbed.c_str());
            for (const DbSimulatorOptions::Inquiry& flag : simulation.inquiries) {
                a_reply.StartCommand("simflag", 3);
                a_reply.AddArgumentCheck("id", flag.id.c_str());
                a_reply.AddArgumentCheck("value", flag.value.c_str());
                a_reply.AddArgumentCheck("text", flag.text.c_str());
                a_reply.FinalizeCommand("simflag");
            }
            a_reply.FinalizeCommand("simulate");
        });
    }

private:
    // Returns true if the scanner is locked as long as the settings window is open. Otherwise, each
    // scan locks the scanner.
    bool IsScannerLockedWhileOpen()
    {
        constexpr long asModelSays = 2;
        const long force =
            COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_UI_RESOURCE_BEGIN_END, 1);
        return force != 0 &&
               !(force == asModelSays && m_database.Config().Exists("uiskipresourcebeginend"));
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "uibegin",
     .states = DRV_IN_INITIALIZED,
     .stateAfterSuccess = DRV_STATE_UI,
     .logState = 5,
     .exit = DrvCallHandler<&DrvUiWindowCommands::ExitUibegin>,
     .endOperation = DrvCallHandler<&DrvUiWindowCommands::Close>,
     .about =
         "Opens the [settings window](front-end.md#showing-a-settings-window), whose program "
         "you have named in `<sessionbegin>`. With the mode `setup`, the user can't start scans "
         "from the window.",
     .example = "<uimode>scan</uimode>"},
    {.name = "uiend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN | DRV_IN_UI,
     .stateInAnyCase = DRV_STATE_INITIALIZED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .interruptsSettingsWindow = true,
     .logState = 4,
     .exit = DrvCallHandler<&DrvUiWindowCommands::ExitUiend>,
     .about = "Closes the settings window."},
};
constexpr DrvCommandGroup g_drvUiCommands =
    DrvCreateCommandGroup<DrvUiWindowCommands, s_commands>();
