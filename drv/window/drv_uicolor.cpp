// Commands of the settings window for learning custom colors, and for learning how much color a
// color page contains.

#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_messages.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_relay.h"
#include "drv/window/drv_cdrvguiimpl.h"

class DrvUiColorCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void EndOperationsStartedByWindow() override
    {
        if (m_isLearning) {
            // This fails if the scanner is offline.
            std::ignore = SendEndToAllDevices("ecdocustomend", "");
        }
    }

    // ---- Custom colors

    void BeginLearningColors(const DrvUiRequest& a_request)
    {
        m_preview.Clear();
        const DrvComponentReply reply =
            SendToAllDevices(false, a_request.command.Name(), a_request.command.Content());
        if (!reply.IsSuccess()) {
            if (!m_isLearning) {
                // The feeder may have started the operation, even if the flatbed has failed.
                std::ignore = SendEndToAllDevices("ecdocustomend", "");
            }
            return ForwardComponentReply(a_request, reply);
        }
        m_isLearning = true;
        m_device.EcdoCustomBegin();
        SendAllSettings(a_request);
    }
    void EndLearningColors(const DrvUiRequest& a_request)
    {
        const DrvComponentReply reply =
            SendEndToAllDevices(a_request.command.Name(), a_request.command.Content());
        if (reply.IsSuccess()) {
            SendAllSettings(a_request);
        } else {
            ForwardComponentReply(a_request, reply);
        }
    }
    void ForwardToComponent(const DrvUiRequest& a_request)
    {
        m_preview.EndPreviewScanAfterImageIsLoaded();
        ForwardComponentReply(a_request,
                              SendToComponent(m_database.GetFirmware(), a_request.command.Name(),
                                              a_request.command.Content()));
    }

    void LearnVariability(const DrvUiRequest& a_request)
    {
        m_database.GetEcdoCustomSettings()->name = "(none)";
        m_gui.userRequests.isEcdoCustomLearn = true;
        const bool isLearnt = m_driver.EcdoCustomLearn() == DEV_STS_SUCCESS;
        m_gui.userRequests.isEcdoCustomLearn = false;
        if (isLearnt) {
            const char* const label = "ecdo_learnvariabilitysuccess";
            m_gui.Messages().AskAndWait({.dialog = DEV_DLG_SCANNING,
                                         .message = DEV_MSG_SUCCESS,
                                         .text = m_database.LabelGet(label, label),
                                         .buttons = DEV_BUTTONS_OK});
        }
        m_gui.Messages().CloseDialog(DEV_DLG_SCANNING);
        SendStatusReply(a_request, isLearnt);
    }

    // ---- Color pages

    void LearnColorContent(const DrvUiRequest& a_request)
    {
        m_gui.userRequests.isColorLearn = true;
        const bool isLearnt = m_driver.AutoColorLearn() == DEV_STS_SUCCESS;
        m_gui.userRequests.isColorLearn = false;
        // AutoColorLearn stores its result as the last error, even if it has succeeded. The text
        // then contains the learned values.
        const std::string text = m_device.Messages().GetLastError();
        m_gui.Messages().CloseDialog(DEV_DLG_SCANNING);
        SendStatusReply(a_request, isLearnt,
                        isLearnt ? m_reports.ReportValueChanges() + m_reports.ProfileItem()
                                 : std::string());
        m_gui.Messages().AskAndWait({.dialog = DEV_DLG_MESSAGE,
                                     .message = isLearnt ? DEV_MSG_INFO : DEV_MSG_ERROR,
                                     .text = text,
                                     .buttons = DEV_BUTTONS_OK});
    }

private:
    DrvComponentReply SendToComponent(EDBID_FIRMWARE a_device, std::string_view a_command,
                                      std::string_view a_content)
    {
        return DrvSendToDeviceOrMirel(m_device, !m_database.Config().Exists("ecdocustom"), a_device,
                                      a_command, a_content);
    }
    // Sends a command for the feeder and for the flatbed, because both use the custom colors.
    DrvComponentReply SendToAllDevices(bool a_isEndCommand, std::string_view a_command,
                                       std::string_view a_content)
    {
        return DrvSendToAllDevices(m_device, a_isEndCommand, [&](EDBID_FIRMWARE a_device) {
            return SendToComponent(a_device, a_command, a_content);
        });
    }
    // Ends the learning of colors. The driver treats it as ended even if a device replies with an
    // error.
    DrvComponentReply SendEndToAllDevices(std::string_view a_command, std::string_view a_content)
    {
        DrvComponentReply reply = SendToAllDevices(true, a_command, a_content);
        if (std::exchange(m_isLearning, false)) {
            m_device.EcdoCustomEnd();
        }
        return reply;
    }
    void ForwardComponentReply(const DrvUiRequest& a_request, const DrvComponentReply& a_reply)
    {
        if (a_reply.status.empty()) {
            SendStatusReply(a_request, DRV_STS_FAIL);
        } else {
            m_gui.SendReplyToProgram(a_request.id, a_reply.elements);
        }
    }

    bool m_isLearning = false;
};

static constexpr DrvUiHandler s_forward = DrvUiCallHandler<&DrvUiColorCommands::ForwardToComponent>;
static constexpr DrvUiCommand s_commands[] = {
    {"autocolorlearn", DrvUiCallIfScannerFree<&DrvUiColorCommands::LearnColorContent>},
    {"ecdocustombegin", DrvUiCallIfScannerFree<&DrvUiColorCommands::BeginLearningColors>},
    {"ecdocustomdelete", s_forward},
    {"ecdocustomend", DrvUiCallHandler<&DrvUiColorCommands::EndLearningColors>},
    {"ecdocustomexport", s_forward},
    {"ecdocustomimport", s_forward},
    {"ecdocustomlearnvariability", DrvUiCallIfScannerFree<&DrvUiColorCommands::LearnVariability>},
    {"ecdocustomnew", s_forward},
    {"ecdocustomrename", s_forward},
    {"ecdocustomreset", s_forward},
    {"ecdocustomsave", s_forward},
    {"ecdocustomsettingsmultiple", s_forward},
    {"ecdocustomsettingssingle", s_forward},
    {"getecdo", s_forward},
    {"getecdocustom", s_forward},
};
constexpr DrvUiCommandGroup g_drvUiColorCommands =
    DrvUiCreateCommandGroup<DrvUiColorCommands, s_commands>();
