// Commands of the settings window with which the scanner learns dropout colors, and how much color
// a color page contains. The device library or the imaging component executes the commands for
// dropout colors.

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

    void Leave() override
    {
        if (m_isLearning) {
            std::ignore = RelayEnd("ecdocustomend", ""); // fails if the scanner is offline
        }
    }

    // ---- Dropout colors

    void Begin(const DrvUiCall& a_call)
    {
        m_preview.Clear();
        const DrvRelayed reply = RelayToAll(false, a_call.command.Name(), a_call.command.Content());
        if (!reply.IsSuccess()) {
            if (!m_isLearning) {
                // The feeder may have started the operation, even if the flatbed has failed.
                std::ignore = RelayEnd("ecdocustomend", "");
            }
            return AnswerAs(a_call, reply);
        }
        m_isLearning = true;
        m_device.EcdoCustomBegin();
        AnswerAll(a_call);
    }
    void End(const DrvUiCall& a_call)
    {
        const DrvRelayed reply = RelayEnd(a_call.command.Name(), a_call.command.Content());
        if (reply.IsSuccess()) {
            AnswerAll(a_call);
        } else {
            AnswerAs(a_call, reply);
        }
    }
    void Forward(const DrvUiCall& a_call)
    {
        if (m_preview.isShown) {
            m_preview.End(); // the window may not have ended the preview yet
        }
        AnswerAs(a_call,
                 Relay(m_database.GetFirmware(), a_call.command.Name(), a_call.command.Content()));
    }

    void LearnVariability(const DrvUiCall& a_call)
    {
        m_database.GetEcdoCustomSettings()->name = "(none)";
        m_gui.wishes.isEcdoCustomLearn = true;
        const bool isLearnt = m_driver.EcdoCustomLearn() == DEV_STS_SUCCESS;
        m_gui.wishes.isEcdoCustomLearn = false;
        if (isLearnt) {
            const char* const label = "ecdo_learnvariabilitysuccess";
            m_gui.Messages().Ask({.dialog = DEV_DLG_SCANNING,
                                  .message = DEV_MSG_SUCCESS,
                                  .text = m_database.LabelGet(label, label),
                                  .buttons = DEV_BUTTONS_OK});
        }
        m_gui.Messages().Clear(DEV_DLG_SCANNING);
        Answer(a_call, isLearnt);
    }

    // ---- Color pages

    void LearnContent(const DrvUiCall& a_call)
    {
        m_gui.wishes.isColorLearn = true;
        const bool isLearnt = m_driver.AutoColorLearn() == DEV_STS_SUCCESS;
        m_gui.wishes.isColorLearn = false;
        const std::string text = m_device.Messages().GetLastError(); // also returns the result
        m_gui.Messages().Clear(DEV_DLG_SCANNING);
        Answer(a_call, isLearnt,
               isLearnt ? m_reports.ValueChanges() + m_reports.ProfileItem() : std::string());
        m_gui.Messages().Ask({.dialog = DEV_DLG_MESSAGE,
                              .message = isLearnt ? DEV_MSG_INFO : DEV_MSG_ERROR,
                              .text = text,
                              .buttons = DEV_BUTTONS_OK});
    }

private:
    DrvRelayed Relay(EDBID_FIRMWARE a_part, std::string_view a_command, std::string_view a_content)
    {
        return DrvRelay(m_device, !m_database.Config().Exists("ecdocustom"), a_part, a_command,
                        a_content);
    }
    // Sends a command to the device library or imaging component of the feeder, and to that of the
    // flatbed, because both use the colors.
    DrvRelayed RelayToAll(bool a_isEnd, std::string_view a_command, std::string_view a_content)
    {
        return DrvRelayToAll(m_device, a_isEnd, [&](EDBID_FIRMWARE a_part) {
            return Relay(a_part, a_command, a_content);
        });
    }
    // Ends the learning of colors. Even if the scanner reports an error, the driver's settings are
    // restored.
    DrvRelayed RelayEnd(std::string_view a_command, std::string_view a_content)
    {
        DrvRelayed reply = RelayToAll(true, a_command, a_content);
        if (std::exchange(m_isLearning, false)) {
            m_device.EcdoCustomEnd();
        }
        return reply;
    }
    void AnswerAs(const DrvUiCall& a_call, const DrvRelayed& a_reply)
    {
        if (a_reply.status.empty()) {
            Answer(a_call, DRV_STS_FAIL);
        } else {
            m_gui.Reply(a_call.id, a_reply.elements);
        }
    }

    bool m_isLearning = false;
};

static constexpr DrvUiHandler s_forward = DrvUiDo<&DrvUiColorCommands::Forward>;
static constexpr DrvUiCommand s_commands[] = {
    {"autocolorlearn", DrvUiTakeScanner<&DrvUiColorCommands::LearnContent>},
    {"ecdocustombegin", DrvUiTakeScanner<&DrvUiColorCommands::Begin>},
    {"ecdocustomdelete", s_forward},
    {"ecdocustomend", DrvUiDo<&DrvUiColorCommands::End>},
    {"ecdocustomexport", s_forward},
    {"ecdocustomimport", s_forward},
    {"ecdocustomlearnvariability", DrvUiTakeScanner<&DrvUiColorCommands::LearnVariability>},
    {"ecdocustomnew", s_forward},
    {"ecdocustomrename", s_forward},
    {"ecdocustomreset", s_forward},
    {"ecdocustomsave", s_forward},
    {"ecdocustomsettingsmultiple", s_forward},
    {"ecdocustomsettingssingle", s_forward},
    {"getecdo", s_forward},
    {"getecdocustom", s_forward},
};
constexpr DrvUiGroup g_drvUiColorCommands = DrvUiMakeGroup<DrvUiColorCommands, s_commands>();
