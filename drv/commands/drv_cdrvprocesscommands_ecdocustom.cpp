// Commands for custom colors. The device library or the imaging component executes most of them,
// and its reply is returned to the front end.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_relay.h"

class DrvEcdoCustomCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitEcdocustombegin(const DrvRequest& a_command)
    {
        const DrvComponentReply reply = SendToBothComponents(a_command);
        if (reply.IsSuccess()) {
            m_device.EcdoCustomBegin();
        } else {
            // Some of the device libraries and imaging components may have started the operation,
            // even though the command has failed. So end the operation in all of them.
            std::ignore = SendToBothComponents(s_endRequest);
        }
        return ForwardComponentReply(reply);
    }
    // Ends the operation in the driver even if the scanner reports an error, because the scanner
    // may be offline.
    EOSSTS ExitEcdocustomend(const DrvRequest& a_command)
    {
        const DrvComponentReply reply = SendToBothComponents(a_command);
        if (CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
            m_device.EcdoCustomEnd();
        }
        return ForwardComponentReply(reply);
    }
    void AbortLearningColors() { std::ignore = ExitEcdocustomend(s_endRequest); }

    EOSSTS ForwardToComponent(const DrvRequest& a_command)
    {
        const bool isMirels = !m_database.Config().Exists("ecdocustom");
        return ForwardComponentReply(
            DrvSendToAllDevices(m_device, false, [&](EDBID_FIRMWARE a_device) {
                return DrvSendToDeviceOrMirel(m_device, isMirels, a_device, a_command.name,
                                              a_command.content);
            }));
    }

    EOSSTS ExitEcdocustomlearnvariability()
    {
        m_database.GetEcdoCustomSettings()->name = "(none)";
        const bool isLearnt = m_gui.ScanAndLearnCustomColor();
        m_gui.CloseDialog(DEV_DLG_SCANNING);
        return WriteReply(isLearnt ? "success" : "fail");
    }

private:
    // Sends a command to the device libraries and the imaging components, because both use the
    // custom colors. The replies of the imaging components are ignored. For the result, see
    // DrvSendToAllDevices.
    DrvComponentReply SendToBothComponents(const DrvRequest& a_command)
    {
        return DrvSendToAllDevices(
            m_device, a_command.name == s_endRequest.name, [&](EDBID_FIRMWARE a_device) {
                std::ignore = DrvSendToDeviceOrMirel(m_device, true, a_device, a_command.name,
                                                     a_command.content);
                return DrvSendToDeviceOrMirel(m_device, false, a_device, a_command.name,
                                              a_command.content);
            });
    }
    using CDrvProcessCommands::WriteReply;
    EOSSTS ForwardComponentReply(const DrvComponentReply& a_reply)
    {
        return a_reply.status.empty()
                   ? WriteReply("fail")
                   : WriteXmlReply(a_reply.status.c_str(), a_reply.GetElementsAfterStatus());
    }

    static inline const DrvRequest s_endRequest = {"ecdocustomend", ""};
};

// A table row for a command that is passed on unchanged to the device library or the imaging
// component.
#define DRV_FORWARDED(a_name, a_about, ...)                                                        \
    {                                                                                              \
        .name = a_name, .states = DRV_IN_ECDOCUSTOM,                                               \
        .exit = DrvCallHandler<&DrvEcdoCustomCommands::ForwardToComponent>,                        \
        .about = a_about __VA_OPT__(, ) __VA_ARGS__                                                \
    }
static constexpr DrvCommand s_commands[] = {
    {.name = "ecdocustombegin",
     .states = DRV_IN_INITIALIZED,
     .stateAfterSuccess = DRV_STATE_ECDOCUSTOM,
     .exit = DrvCallHandler<&DrvEcdoCustomCommands::ExitEcdocustombegin>,
     .endOperation = DrvCallHandler<&DrvEcdoCustomCommands::AbortLearningColors>,
     .about =
         "Begins the editing of custom colors. Settings that you haven't saved in a profile are "
         "lost."},
    {.name = "ecdocustomend",
     .states = DRV_IN_INITIALIZED | DRV_IN_ECDOCUSTOM,
     .stateInAnyCase = DRV_STATE_INITIALIZED,
     .exit = DrvCallHandler<&DrvEcdoCustomCommands::ExitEcdocustomend>,
     .about = "Ends editing the custom colors.",
     .prerequisite = "<ecdocustombegin>"},
    DRV_FORWARDED("ecdocustomdelete", "Deletes a custom color.",
                  .example = "<ecdo>pink note</ecdo>", .prerequisite = "<ecdocustomnew>"),
    DRV_FORWARDED("ecdocustomexport",
                  "Saves the custom colors in a file. Which element contains the name of the file "
                  "depends on the scanner model."),
    DRV_FORWARDED("ecdocustomimport",
                  "Loads custom colors from a file. Which element contains the name of the file "
                  "depends on the scanner model."),
    DRV_FORWARDED("ecdocustomnew", "Creates a custom color.", .example = "<ecdo>pink note</ecdo>"),
    DRV_FORWARDED("ecdocustomrename",
                  "Renames a custom color. Then select it again in the profiles that use it.",
                  .example = "<ecdo>pink note</ecdo><newecdo>rose</newecdo>",
                  .prerequisite = "<ecdocustomnew>"),
    DRV_FORWARDED("ecdocustomreset", "Undoes all changes of custom colors that you haven't saved."),
    DRV_FORWARDED("ecdocustomsave", "Saves the custom color."),
    DRV_FORWARDED("ecdocustomsettingsmultiple",
                  "Changes the settings of several custom colors. The elements of this command "
                  "depend on the scanner model."),
    DRV_FORWARDED("ecdocustomsettingssingle",
                  "Changes the settings of a single custom color. The elements of this command "
                  "depend on the scanner model."),
    DRV_FORWARDED("getecdocustom", "Returns the list of the custom colors."),
    {.name = "ecdocustomlearnvariability",
     .states = DRV_IN_ALL,
     .interruptsSettingsWindow = true,
     .exit = DrvCallHandler<&DrvEcdoCustomCommands::ExitEcdocustomlearnvariability>,
     .about = "Scans the sample sheets in the feeder, from which the scanner learns how much the "
              "custom color varies.",
     .prerequisite = "<uibegin>"},
};
#undef DRV_FORWARDED
constexpr DrvCommandGroup g_drvEcdoCustomCommands =
    DrvCreateCommandGroup<DrvEcdoCustomCommands, s_commands>();
